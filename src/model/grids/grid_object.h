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

// Notifications from grids to their dependants.
namespace hint {
// The values computed for the grid, chart or map are out of date.
inline constexpr DWORD gridValuesDiscarded = 2007;
}  // namespace hint

// The values of the row and column groups that contain a cell or header.
class GridCellValues {
public:
    // None if the value is null, or if the cell is a total over the group.
    virtual DSFieldDataValue* findValue(const RDGridGroup& group) const = 0;
    // Returns the value of the group with this field name, ignoring case. Searches the rows before the
    // columns.
    virtual DSFieldDataValue* findValue(TextView name) const = 0;

protected:
    ~GridCellValues() = default;
};

// The size of a grid follows from the sizes of its elements. Lengths are in twips.
class RDGridObject : public RDReportObject, public ReportGridHolder {
    VARNOCK_RUNTIME_CLASS(RDGridObject)

    // Creates an empty object for loading.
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
    // Returns the default font for one of the object kinds in `object_font`.
    LogicalFont* getDefaultFont(LONG objectKind) const;

    // --- Groups. An axis has an entry for each group. Getters return null past the end.
    // Whether entry 0 of each axis is the grand total, as in cross-tabs.
    virtual bool hasGrandTotalEntries() const { return false; }
    WORD getEntryCount(GridAxis axis) const noexcept {
        return static_cast<WORD>(definition_.groups(axis).size());
    }
    RDGridGroup* getEntry(GridAxis axis, std::size_t index) const noexcept;
    WORD getGroupCount(GridAxis axis) const;
    RDGridGroup* getGroup(GridAxis axis, WORD index) const;
    WORD getRowCount() const { return getGroupCount(GridAxis::rows); }
    WORD getColumnCount() const { return getGroupCount(GridAxis::columns); }
    // Fails with notSupported for a grand total, and past the end.
    virtual ErrorNumber removeEntry(GridAxis axis, WORD index);
    // The entries of an OLAP grid form several dimensions on each axis.
    virtual WORD getDimensionCount(GridAxis) const { return 1; }
    virtual WORD getFirstEntryOfDimension(GridAxis, WORD) const { return 0; }
    virtual WORD getEntryCountOfDimension(GridAxis axis, WORD) const { return getEntryCount(axis); }
    virtual WORD getDimensionOfEntry(GridAxis, WORD) const { return 0; }
    // Returns the first group with this field name, ignoring case. Searches the rows before the columns.
    RDGridGroup* findGroupByName(TextView name) const;
    // Returns the type of the group's values: text if the report's author has named the groups
    // (`specifiedOrder`). Returns false if there is no such group.
    bool findGroupValueType(TextView name, ValueType& type) const;
    // Swaps rows and columns.
    virtual ErrorNumber pivot();

    // --- Cells, by the indexes of their entries, and summaries.
    RDGridCell* getCell(WORD row, WORD column) const;
    WORD getSummaryFieldCount() const noexcept;
    RDFieldDefinition* getSummaryField(WORD index) const;
    void removeSummaryAt(WORD index);
    // Resets the format of the summary's objects to the usual one for numbers or, if `asPercentage`, for
    // percentages.
    void resetSummaryCellFormats(WORD index, bool asPercentage);
    bool getShowCellMargins() const;
    void setShowCellMargins(bool show);
    void setCellMargins(SIZE margins);

    // --- Measures.
    // Return how many columns have row headers, or how many rows have column headers. `getVisibleLabelCount`
    // ignores the names of summaries and an indented grand total.
    virtual WORD getVisibleLabelCount(GridAxis) const { return 0; }
    virtual bool hasSummaryLabels(GridAxis) const { return false; }
    WORD getHeaderLineCount(GridAxis axis, bool withSummaryLabels) const;
    // Return the width of the row headers and the height of the column headers, with their lines.
    // `getPrintedHeaderExtents` leaves out headers with suppressed labels.
    SIZE getHeaderExtents() const noexcept { return headerExtents_; }
    virtual SIZE getPrintedHeaderExtents() const { return {0, headerExtents_.cy}; }
    // Returns the offset of the headers from the object's corner. An OLAP grid has its labels in between.
    virtual POINT getBodyOffset() const { return {}; }
    // Returns the distance from the cells to the first row header of the last dimension.
    LONG getInnerRowHeaderExtent() const;
    // Returns the room that a line takes, by its number in `grid_line`.
    virtual LONG getGridLineWidth(WORD line) const;
    bool isGridLineShown(WORD line) const noexcept {
        return style_.gridLinesTakeSpace && style_.lines.isShown(line);
    }
    // Returns the smallest height of a row, except 0. The largest LONG if no row has a height.
    LONG getMinRowHeight() const;

    // --- Layout.
    // Measures the grid and places its elements.
    void computeLayout();
    // Moves the grid. Its size follows from its elements, whatever the rectangle says.
    void setRect(const RECT& rect) override;
    // Resizes the element, together with its row and column. Rounding may change the size slightly. Returns
    // false if the element isn't in the grid.
    bool resizeContainedObject(RDReportObject& element, const SIZE& size);
    // Enlarges the element by `width` and `height`. Returns the grid's new border rectangle.
    virtual RECT resizeElement(RDReportObject& element, LONG width, LONG height);
    virtual void layOutElements() { computeLayout(); }
    // Whether the grid itself is setting the sizes of its elements.
    bool isSizingElements() const noexcept { return sizingElements_; }
    // Returns the height of the tallest text line beside the element in its row. The largest LONG for
    // headers, so that they never shrink, and 0 if the element isn't in the grid.
    LONG getRequiredCellHeight(const RDReportObject& element) const;

    // --- Elements.
    virtual void forEachElement(const std::function<void(RDReportObject&)>& visit) const;
    bool containsObject(const RDReportObject& object) const override;
    // Sets the sub-indexes of the position: row entry, column entry, object in the cell, and object of the
    // group.
    bool locateObject(const RDReportObject& object, ObjectPosition& position) const override;
    RDReportObject* getObjectAt(const ObjectPosition& position) const override;
    // Called after the field of an element has changed its value type.
    virtual void elementTypeChanged(RDReportObject& element);
    // Removes highlighting rules about groups that no longer exist or have other values.
    void validateHighlightingGroupRefs();
    // Replaces the group's name in highlighting rules. Removes rules about the group from the headers of
    // outer groups, which have no value of this group.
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

    // --- For the report.
    // Whether the groups of any row or column are in an order specified by the report's author.
    bool demandsGroupOrder() const;
    // Whether everything that the grid needs can be computed while the records are read.
    virtual bool testDefinitionFields() const { return true; }
    virtual std::vector<RDGroupOptions*> groupOptions() { return {}; }
    // Prepares the groups, after loading and before saved data is read.
    virtual ErrorNumber initGroups();
    virtual ErrorNumber refresh() { return errors::none; }
    // Only OLAP grids override these functions: their conditions may name parameters, and their cubes can be
    // read again.
    virtual void renameParameter(const CString&, const CString&) {}
    virtual ErrorNumber readCubeDefinition() { return errors::none; }

    // --- These functions include the elements.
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
    // While an object of this class exists, the grid's elements can be resized without a new layout.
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

    // Registers the grid until it is deleted. `withNewId` assigns a free id, by which summaries, charts and
    // saved data find the grid. Otherwise, fails with invalidRecord if another grid has the stored id.
    ErrorNumber registerWithReport(bool withNewId);
    // Loads the formats like any object, but turns off `keepTogether`, because pages may always split a grid.
    ErrorNumber loadFormats(TslvStream& stream, RDSection& section);
    // Notifies dependants and unregisters the grid. The destructors of derived classes call this function
    // while the object is still whole.
    void leaveReport() noexcept;
    // Reads or writes the record with the fields that cross-tabs and OLAP grids have in common.
    void gridFields(RecordFields& record, StoredCounts& counts);
    // Reads the fields of `gridFields`, the groups and the cells from the oldest files.
    ErrorNumber loadGridArchive(CArchive& archive, const CRuntimeClass& groupClass);
    // Builds the grid from parts that were read. Fails with invalidRecord if they don't fit together, or if a
    // group isn't of `groupClass`.
    ErrorNumber assemble(PerAxis<RDGridObjectDefinition::Groups> groups,
                         std::vector<RDGridObjectDefinition::StoredCell> cells,
                         const CRuntimeClass& groupClass);
    // Sets the grid's size after the headers and cells were measured.
    virtual void setBodySize(const SIZE& size) { setSize(size); }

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
