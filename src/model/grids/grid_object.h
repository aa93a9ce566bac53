// A table of totals: a cross-tab or an OLAP grid. Its elements are report objects that the grid places
// itself.
#pragma once

#include <functional>

#include "model/grids/grid_definition.h"
#include "model/grids/grid_style.h"
#include "model/objects/report_object.h"

namespace varnock {

class GridRegistry;
class LogicalFont;

// What grids tell their dependants.
namespace hint {
// Values that were computed for the grid, chart or map don't fit it any more.
inline constexpr DWORD gridValuesDiscarded = 2007;
}  // namespace hint

// The values of the row and column groups that a cell or header stands in.
class GridCellValues {
public:
    // None for null, and for a group that the cell is a total of.
    virtual DSFieldDataValue* findValue(const RDGridGroup& group) const = 0;
    // By the group's field name, whatever its case; rows come first.
    virtual DSFieldDataValue* findValue(TextView name) const = 0;

protected:
    ~GridCellValues() = default;
};

// A grid has no geometry of its own: its size follows from that of its elements. Lengths are twips.
class RDGridObject : public RDReportObject, public ReportGridHolder {
    VARNOCK_RUNTIME_CLASS(RDGridObject)

    // For reading.
    RDGridObject();
    explicit RDGridObject(RDSection* section);
    ~RDGridObject() override;

    bool isGridObject() const override { return true; }
    bool isCompoundObject() const override { return true; }
    virtual bool isOlapGrid() const = 0;
    // Unique among the report's grids of the same kind.
    BYTE gridId() const noexcept { return gridId_; }
    void setGridId(BYTE id) noexcept { gridId_ = id; }
    const RDGridObjectDefinition& definition() const noexcept { return definition_; }
    ReportGrid& reportGrid() override { return definition_; }
    RDGridStyle& style() noexcept { return style_; }
    const RDGridStyle& style() const noexcept { return style_; }
    // Of one of the kinds in object_font.
    LogicalFont* getDefaultFont(LONG objectKind) const;

    // --- Groups; none past the end. The entries of an axis are its groups, in a cross-tab behind an entry 0
    // for the grand total, so that the index of an entry is the level of a computed row or column.
    virtual bool hasGrandTotalEntries() const { return false; }
    WORD getEntryCount(GridAxis axis) const noexcept {
        return static_cast<WORD>(definition_.groups(axis).size());
    }
    RDGridGroup* getEntry(GridAxis axis, std::size_t index) const noexcept;
    WORD getGroupCount(GridAxis axis) const;
    RDGridGroup* getGroup(GridAxis axis, WORD index) const;
    WORD getRowCount() const { return getGroupCount(GridAxis::rows); }
    WORD getColumnCount() const { return getGroupCount(GridAxis::columns); }
    // notSupported for a grand total, and past the end.
    virtual ErrorNumber removeEntry(GridAxis axis, WORD index);
    // The entries of an OLAP grid form several dimensions on each axis.
    virtual WORD getDimensionCount(GridAxis) const { return 1; }
    virtual WORD getFirstEntryOfDimension(GridAxis, WORD) const { return 0; }
    virtual WORD getEntryCountOfDimension(GridAxis axis, WORD) const { return getEntryCount(axis); }
    virtual WORD getDimensionOfEntry(GridAxis, WORD) const { return 0; }
    // The first group with that field name, whatever its case; rows come first.
    RDGridGroup* findGroupByName(TextView name) const;
    // Groups in a specified order have texts for values.
    bool findGroupValueType(TextView name, ValueType& type) const;
    // Rows and columns change places.
    virtual ErrorNumber pivot();

    // --- Cells, by the indexes of their entries, and summaries.
    RDGridCell* getCell(WORD row, WORD column) const;
    WORD getSummaryFieldCount() const noexcept;
    RDFieldDefinition* getSummaryField(WORD index) const;
    void removeSummaryAt(WORD index);
    // Gives the summary's objects the usual format of numbers again, or that of percentages.
    void resetSummaryCellFormats(WORD index, bool asPercentage);
    bool getShowCellMargins() const;
    void setShowCellMargins(bool show);
    void setCellMargins(SIZE margins);

    // --- Measures.
    // How many columns hold the row headers, or rows the column headers. `getVisibleLabelCount` leaves out
    // those for the labels of summaries and for indented totals.
    virtual WORD getVisibleLabelCount(GridAxis) const { return 0; }
    virtual bool hasSummaryLabels(GridAxis) const { return false; }
    WORD getHeaderLineCount(GridAxis axis, bool withSummaryLabels) const;
    // The width of the row headers and the height of the column headers, with their lines: as designed, and
    // as they are printed, without those whose labels are suppressed.
    SIZE getHeaderExtents() const noexcept { return headerExtents_; }
    virtual SIZE getPrintedHeaderExtents() const { return {0, headerExtents_.cy}; }
    // From the object's corner to that of the headers; an OLAP grid has its labels in between.
    virtual POINT getBodyOffset() const { return {}; }
    // From the cells to the first row header of the last dimension.
    LONG getInnerRowHeaderExtent() const;
    // By the numbers in grid_line.
    virtual LONG getGridLineWidth(WORD line) const;
    bool isGridLineShown(WORD line) const noexcept {
        return style_.gridLinesTakeSpace && style_.lines.isShown(line);
    }
    // Of the rows that have a height; the largest number without any.
    LONG getMinRowHeight() const;

    // --- Layout.
    // Measures the grid and places its elements.
    void computeLayout();
    // The grid keeps the size that it needs.
    void setRect(const RECT& rect) override;
    // The element gets about that size, and its row and column follow. False when it isn't one of the grid's.
    bool resizeContainedObject(RDReportObject& element, const SIZE& size);
    // One element grows by so much; answers the grid's new border rectangle.
    virtual RECT resizeElement(RDReportObject& element, LONG width, LONG height);
    virtual void layOutElements() { computeLayout(); }
    // The grid itself is giving its elements their sizes.
    bool isSizingElements() const noexcept { return sizingElements_; }
    // The height that the objects beside it demand; the largest number for headers, 0 when it isn't here.
    LONG getRequiredCellHeight(const RDReportObject& element) const;

    // --- Elements.
    virtual void forEachElement(const std::function<void(RDReportObject&)>& visit) const;
    bool containsObject(const RDReportObject& object) const override;
    // The sub-indexes are row entry, column entry, object in the cell, and object of the group.
    bool locateObject(const RDReportObject& object, ObjectPosition& position) const override;
    RDReportObject* getObjectAt(const ObjectPosition& position) const override;
    // The field of an element has values of another type now.
    virtual void elementTypeChanged(RDReportObject& element);
    // Highlighting rules about groups that are gone, or have other values now, go.
    void validateHighlightingGroupRefs();
    // Rules follow a group's new name; those in headers outside the group go.
    void renameHighlightingGroupRefs(const CString& oldName, const CString& newName);

    // --- While a cell or header is formatted, formulas may ask for the values of its groups.
    class ShownCell {
    public:
        ShownCell(RDGridObject& grid, const GridCellValues& values)
            : grid_(grid), before_(std::exchange(grid.shownCell_, &values)) {}
        ~ShownCell() { grid_.shownCell_ = before_; }
        ShownCell(const ShownCell&) = delete;
        ShownCell& operator=(const ShownCell&) = delete;

    private:
        RDGridObject& grid_;
        const GridCellValues* before_;
    };
    const GridCellValues* shownCell() const noexcept { return shownCell_; }

    // --- What the report asks.
    // Some group has a specified order.
    bool demandsGroupOrder() const;
    // All that the grid needs is known while the records are read.
    virtual bool testDefinitionFields() const { return true; }
    virtual std::vector<RDGroupOptions*> groupOptions() { return {}; }
    // After loading, and before saved data is read.
    virtual ErrorNumber initGroups();
    virtual ErrorNumber refresh() { return errors::none; }
    // For OLAP grids: their conditions may name parameters, and their cubes can be read again.
    virtual void renameParameter(const CString&, const CString&) {}
    virtual ErrorNumber readCubeDefinition() { return errors::none; }

    // --- The elements take part in these.
    void setContainerOwner(RDSection* section) override;
    void collectFields(FieldCollector& collector) const override;
    void adaptToPrinter() override;
    ErrorNumber settle() override;
    void recompileLinkFormulas() override;
    ErrorNumber finishReading() override;
    ErrorNumber finishReadingArchive() override;
    void releaseResources() override;
    void releaseTemporaryState() override;
    bool hasTemporaryState() const noexcept override;

    ErrorNumber writeGeometry(TslvStream& stream) const override;

protected:
    // While one lives, elements take the sizes that they are given.
    class SizingElements {
    public:
        explicit SizingElements(RDGridObject& grid)
            : grid_(grid), before_(std::exchange(grid.sizingElements_, true)) {}
        ~SizingElements() { grid_.sizingElements_ = before_; }
        SizingElements(const SizingElements&) = delete;
        SizingElements& operator=(const SizingElements&) = delete;

    private:
        RDGridObject& grid_;
        bool before_;
    };
    struct StoredCounts {
        PerAxis<WORD> entries;
        WORD cells = 0;
    };

    // Until the grid ends or registers again. Numbers are unique, as summaries, charts and saved data find
    // their grid by them: `withNewId` gives it a free one, and a stored one that is taken makes an
    // invalidRecord.
    ErrorNumber registerWithReport(bool withNewId);
    // As for other objects, but a grid is never kept together.
    ErrorNumber loadFormats(TslvStream& stream, RDSection& section);
    // For the destructors of the kinds: dependants are told while the object is still whole.
    void leaveReport() noexcept;
    // The record that all grids have inside their own.
    void gridFields(RecordFields& record, StoredCounts& counts);
    // As `gridFields`, for the oldest files, with groups and cells.
    ErrorNumber loadGridArchive(CArchive& archive, const CRuntimeClass& groupClass);
    // Of parts that were read: invalidRecord unless they make a whole grid with groups of that class.
    ErrorNumber assemble(PerAxis<RDGridObjectDefinition::Groups> groups,
                         std::vector<RDGridObjectDefinition::StoredCell> cells,
                         const CRuntimeClass& groupClass);
    // Takes the measured size of headers and cells.
    virtual void takeBodySize(const SIZE& size) { setSize(size); }

    RDGridObjectDefinition definition_{*this};
    RDGridStyle style_;
    SIZE headerExtents_{};
    POINT placedOrigin_{};

private:
    friend class GridLayout;

    GridRegistry* registry_ = nullptr;
    const GridCellValues* shownCell_ = nullptr;
    BYTE gridId_ = 0;
    bool sizingElements_ = false;
};

}  // namespace varnock
