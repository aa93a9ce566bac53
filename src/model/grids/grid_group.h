// The design of the rows or columns of one level of a grid: their header, the header of their total, their
// cells.
#pragma once

#include <memory>
#include <new>
#include <vector>

#include "model/grids/grid_axis.h"
#include "model/groups/group_options.h"

namespace varnock {

class ArchiveFields;
class RDFieldObject;
class RDGridCell;
class RDGridObject;
class RDReportObject;
class RDTextObject;

// Lengths are twips. Dependants hear of its end.
class RDGridGroup : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(RDGridGroup)

    static constexpr COLORREF noBackColor = 0xFFFFFFFF;

    explicit RDGridGroup(GridAxis axis, RDGridObject* grid = nullptr);
    ~RDGridGroup() override;
    // The objects end before the condition, whose fields they show.
    static void operator delete(RDGridGroup* group, std::destroying_delete_t) noexcept;
    // The ordinary operators: a class with a destroying `delete` must have these two beside it.
    static void* operator new(std::size_t size) { return CZObjectWithDependencies::operator new(size); }
    static void operator delete(void* block) noexcept { CZObjectWithDependencies::operator delete(block); }

    GridAxis axis() const noexcept { return axis_; }
    bool isRow() const noexcept { return axis_ == GridAxis::rows; }
    RDGridObject& grid() const noexcept { return *grid_; }
    // In the list of its axis; in a cross-tab that is its level, with 0 for the grand total.
    WORD index() const noexcept { return index_; }
    RDGridGroup* getNextGroup() const;

    // --- Its condition.
    virtual RDFieldDefinition* getConditionField() const { return nullptr; }
    // What the header shows.
    virtual RDFieldDefinition* getHeaderField() const { return nullptr; }
    virtual bool isSubtotalSuppressed() const { return false; }
    virtual bool isLabelSuppressed() const { return false; }
    virtual bool isSpecifiedOrder() const { return false; }
    // Whether there is a line for the total of what lies below the group.
    virtual bool hasTotal() const = 0;
    // By which formulas and highlighting rules ask for the group's value.
    const CString& fieldName() const noexcept { return fieldName_; }

    COLORREF backColor() const noexcept { return backColor_; }
    void setBackColor(COLORREF colour) noexcept { backColor_ = colour; }

    // --- What it holds; headers may be missing.
    RDFieldObject* headerObject() const noexcept { return header_.get(); }
    RDTextObject* totalHeaderObject() const noexcept { return totalHeader_.get(); }
    // One for each summary while this axis shows their names.
    const std::vector<std::unique_ptr<RDTextObject>>& summaryLabels() const noexcept { return labels_; }
    bool takesCells() const noexcept { return takesCells_; }
    // In the order of the other axis.
    const std::vector<RDGridCell*>& cells() const noexcept { return cells_; }
    RDGridCell* findCellOf(const RDGridGroup& crossing) const;
    // The total header is 0, the header 1, and the labels follow.
    std::optional<WORD> locateObject(const RDReportObject& object) const;
    RDReportObject* getObjectAt(WORD kind) const;

    // --- Measures, as the grid has laid them out.
    POINT position() const noexcept { return position_; }
    // Of its line of cells.
    SIZE lineSize() const noexcept { return lineSize_; }
    // Those of its first cell or, without cells, those of the next group that has some. `getInsets`: both
    // together, on each side of a header.
    SIZE getCellMargins() const;
    SIZE getCellPaddings() const;
    SIZE getInsets() const;
    // Of a header or label with the insets; 0 by 0 for null.
    SIZE getOuterSize(const RDReportObject* object) const;
    // Widths for rows and heights for columns, with the insets; 0 for an object that is missing.
    LONG getHeaderExtent() const;
    LONG getTotalHeaderExtent() const;
    LONG getLabelExtent(WORD label) const;
    // From the cells to the header.
    LONG getExtent() const;
    // Between the labels of a column, beyond the padding.
    LONG getLabelSpacing() const;

protected:
    // Prepares the fields that depend on the group's index.
    virtual void attach() {}
    void groupFields(RecordFields& record, bool& hasHeader, bool& hasTotalHeader);
    void objectFields(RecordFields& record, bool hasHeader, bool hasTotalHeader, WORD labelCount);
    // `condition` reads what stands between the two headers. Cross-tabs have no extents there.
    void archiveFields(ArchiveFields& fields, CZObject& condition, bool hasExtents = false);

    CString fieldName_;
    bool takesCells_ = true;

private:
    friend class GridLayout;
    friend class RDCrossTabObject;
    friend class RDGridObject;
    friend class RDGridObjectDefinition;
    friend class RDOlapGridObject;

    void setIndex(WORD index);
    ErrorNumber createHeaderObjects();
    ErrorNumber createSummaryLabels();
    void resetHeaderSizes();
    void setExtent(GridLength extent);
    const RDGridCell* findMeasuringCell() const;

    GridAxis axis_;
    RDGridObject* grid_;
    WORD index_ = 0;
    COLORREF backColor_ = noBackColor;
    std::vector<RDGridCell*> cells_;
    std::unique_ptr<RDFieldObject> header_;
    std::unique_ptr<RDTextObject> totalHeader_;
    std::vector<std::unique_ptr<RDTextObject>> labels_;
    POINT position_{};
    SIZE lineSize_{};
    SIZE extents_{};  // as a row and as a column, without the insets
};

// A group of a cross-tab; the grand total is one without a field.
class RDCrossTabGroup : public RDGridGroup {
    VARNOCK_RUNTIME_CLASS(RDCrossTabGroup)

    explicit RDCrossTabGroup(GridAxis axis, RDGridObject* grid = nullptr, RDFieldDefinition* field = nullptr);

    const RDGroupOptions& groupOptions() const noexcept { return options_; }
    // The header follows, and highlighting rules that no longer fit go.
    void setGroupOptions(const RDGroupOptions& options);

    RDFieldDefinition* getConditionField() const override { return options_.conditionField(); }
    RDFieldDefinition* getHeaderField() const override { return options_.groupNameField(); }
    bool isSubtotalSuppressed() const override { return options_.suppressSubtotal; }
    bool isLabelSuppressed() const override { return options_.suppressLabel; }
    bool isSpecifiedOrder() const override {
        return options_.sortDirection() == QVSortDirection::specifiedOrder;
    }
    bool hasTotal() const override;

    // Deletes the cross-tab when the group's field is deleted.
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    void fields(RecordFields& record);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    friend class RDCrossTabObject;

    void attach() override;

    RDGroupOptions options_;
    FieldReference watchedField_{FieldClaim::observe, this};
};

}  // namespace varnock
