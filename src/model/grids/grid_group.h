// The design of one level of rows or columns in a grid: the header, the header of the total, and the cells.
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

// Lengths are in twips. Dependants are notified of the group's deletion.
class RDGridGroup : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(RDGridGroup)

    static constexpr COLORREF noBackColor = 0xFFFFFFFF;

    explicit RDGridGroup(GridAxis axis, RDGridObject* grid = nullptr);
    ~RDGridGroup() override;
    // Deletes the header objects before the condition, whose fields they show.
    static void operator delete(RDGridGroup* group, std::destroying_delete_t) noexcept;
    // The ordinary operators, which a class with a destroying `delete` must declare too.
    static void* operator new(std::size_t size) { return CZObjectWithDependencies::operator new(size); }
    static void operator delete(void* block) noexcept { CZObjectWithDependencies::operator delete(block); }

    GridAxis axis() const noexcept { return axis_; }
    bool isRow() const noexcept { return axis_ == GridAxis::rows; }
    RDGridObject& grid() const noexcept { return *grid_; }
    // The index among the groups of its axis. In a cross-tab, this is the group's level, and 0 is the grand
    // total.
    WORD index() const noexcept { return index_; }
    RDGridGroup* getNextGroup() const;

    // --- Its condition.
    virtual RDFieldDefinition* getConditionField() const { return nullptr; }
    virtual RDFieldDefinition* getHeaderField() const { return nullptr; }
    virtual bool isSubtotalSuppressed() const { return false; }
    virtual bool isLabelSuppressed() const { return false; }
    virtual bool isSpecifiedOrder() const { return false; }
    // Whether there is a row or column for the total of the groups inside this one.
    virtual bool hasTotal() const = 0;
    // The name by which formulas and highlighting rules refer to the group's value.
    const CString& fieldName() const noexcept { return fieldName_; }

    COLORREF backColor() const noexcept { return backColor_; }
    void setBackColor(COLORREF colour) noexcept { backColor_ = colour; }

    // --- Headers, labels and cells. Headers may be missing.
    RDFieldObject* headerObject() const noexcept { return header_.get(); }
    RDTextObject* totalHeaderObject() const noexcept { return totalHeader_.get(); }
    // The names of the summaries; empty if this axis doesn't show them.
    const std::vector<std::unique_ptr<RDTextObject>>& summaryLabels() const noexcept { return labels_; }
    bool takesCells() const noexcept { return takesCells_; }
    // In the order of the other axis's groups.
    const std::vector<RDGridCell*>& cells() const noexcept { return cells_; }
    RDGridCell* findCellOf(const RDGridGroup& crossing) const;
    // Returns the kind of the object in this group: 0 for the total header, 1 for the header, then the
    // labels.
    std::optional<WORD> locateObject(const RDReportObject& object) const;
    RDReportObject* getObjectAt(WORD kind) const;

    // --- Measures, as the grid has laid them out.
    POINT position() const noexcept { return position_; }
    // The size of the group's row or column of cells.
    SIZE lineSize() const noexcept { return lineSize_; }
    // Return the margins and paddings of the group's cells. A group without cells uses those of the next
    // group that has some. `getInsets` returns the sum of both, which is the space on each side of a header.
    SIZE getCellMargins() const;
    SIZE getCellPaddings() const;
    SIZE getInsets() const;
    // Returns the size of a header or label with the insets, or 0 by 0 for null.
    SIZE getOuterSize(const RDReportObject* object) const;
    // Return the width of a row's header or label, or the height of a column's, including the space around
    // it; 0 if it is missing.
    LONG getHeaderExtent() const;
    LONG getTotalHeaderExtent() const;
    LONG getLabelExtent(WORD label) const;
    // Returns the distance from the cells to the group's header.
    LONG getExtent() const;
    // Returns the gap between the labels of a column, in addition to the padding.
    LONG getLabelSpacing() const;

protected:
    // Prepares the fields that depend on the group's index.
    virtual void attach() {}
    void groupFields(RecordFields& record, bool& hasHeader, bool& hasTotalHeader);
    void objectFields(RecordFields& record, bool hasHeader, bool hasTotalHeader, WORD labelCount);
    // Reads the group from an archive, and `condition`, which is stored between the group's two headers.
    // `hasExtents` is true for OLAP grids, which also store `extents_`.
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
    // the distance from the cells to the header, without the insets: `cx` for a row, `cy` for a column
    SIZE extents_{};
};

// A group of a cross-tab. The grand total is a group without a field.
class RDCrossTabGroup : public RDGridGroup {
    VARNOCK_RUNTIME_CLASS(RDCrossTabGroup)

    explicit RDCrossTabGroup(GridAxis axis, RDGridObject* grid = nullptr, RDFieldDefinition* field = nullptr);

    const RDGroupOptions& groupOptions() const noexcept { return options_; }
    // Replaces the options, updates the header, and removes highlighting rules that no longer fit.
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
