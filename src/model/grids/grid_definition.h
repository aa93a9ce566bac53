// The row groups, the column groups and the cells of a grid.
#pragma once

#include "fields/report/report_interface.h"
#include "model/grids/grid_cell.h"
#include "model/grids/grid_group.h"

namespace varnock {

// There is one cell for each row and column that both take cells, and all cells show the same summaries.
// Fields know the grid by this class; they hear of its end.
class RDGridObjectDefinition : public ReportGrid {
public:
    using Groups = std::vector<std::unique_ptr<RDGridGroup>>;

    explicit RDGridObjectDefinition(RDGridObject& owner) : owner_(owner) {}
    ~RDGridObjectDefinition() override;

    RDGridObject& owner() const noexcept { return owner_; }
    // From the outermost on.
    const Groups& groups(GridAxis axis) const noexcept { return groups_[axis]; }
    // Row by row.
    const std::vector<std::unique_ptr<RDGridCell>>& cells() const noexcept { return cells_; }

    // With its cells and headers. After an error the grid is as it was.
    ErrorNumber insertGroup(WORD index, std::unique_ptr<RDGridGroup> group);
    void removeGroup(GridAxis axis, WORD index);
    ErrorNumber addSummaryToCells(RDFieldDefinition& field);
    void removeSummaryAt(WORD index);
    void pivot();
    // Gives each group its index and its place in the report.
    void attachGroups();

    // --- For readers, who then put the whole together.
    struct StoredCell {
        std::unique_ptr<RDGridCell> cell;
        PerAxis<WORD> place;  // among the groups that take cells
    };
    // invalidRecord unless the parts make a whole grid.
    ErrorNumber assemble(PerAxis<Groups> groups, std::vector<StoredCell> cells);
    PerAxis<WORD> getPlace(const RDGridCell& cell) const;

    // --- For fields.
    BYTE gridNumber() const override;
    LONG rowGroupCount() const override;
    LONG columnGroupCount() const override;
    RDFieldDefinition* rowGroupField(LONG index) const override;
    RDFieldDefinition* columnGroupField(LONG index) const override;
    const void* currentRowGroupValue(LONG index) const override;
    const void* currentColumnGroupValue(LONG index) const override;

private:
    ErrorNumber createCells(RDGridGroup& group);
    // Numbers the groups, puts the cells in order and tells each group its own.
    void linkCells();
    RDGridGroup* findGroup(GridAxis axis, LONG index) const;
    const void* currentValue(GridAxis axis, LONG index) const;

    RDGridObject& owner_;
    PerAxis<Groups> groups_;
    std::vector<std::unique_ptr<RDGridCell>> cells_;
};

}  // namespace varnock
