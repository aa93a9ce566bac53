// The row groups, the column groups and the cells of a grid.
#pragma once

#include "fields/report/report_interface.h"
#include "model/grids/grid_cell.h"
#include "model/grids/grid_group.h"

namespace varnock {

// The parts of a grid. A cell exists for each pair of a row group and a column group, unless one of the two
// takes no cells. All cells show the same summaries. Fields refer to the grid by this object, which notifies
// them of its deletion.
class RDGridObjectDefinition : public ReportGrid {
public:
    using Groups = std::vector<std::unique_ptr<RDGridGroup>>;

    explicit RDGridObjectDefinition(RDGridObject& owner) : owner_(owner) {}
    ~RDGridObjectDefinition() override;

    RDGridObject& owner() const noexcept { return owner_; }
    // The outermost group comes first.
    const Groups& groups(GridAxis axis) const noexcept { return groups_[axis]; }
    // Returns all cells, row by row.
    const std::vector<std::unique_ptr<RDGridCell>>& cells() const noexcept { return cells_; }

    // Inserts the group, and creates its cells and headers. An error leaves the grid unchanged.
    ErrorNumber insertGroup(WORD index, std::unique_ptr<RDGridGroup> group);
    void removeGroup(GridAxis axis, WORD index);
    ErrorNumber addSummaryToCells(RDFieldDefinition& field);
    void removeSummaryAt(WORD index);
    void pivot();
    // Updates the fields that depend on the groups' indexes.
    void attachGroups();

    // --- For loading, which builds the grid from its parts.
    struct StoredCell {
        std::unique_ptr<RDGridCell> cell;
        PerAxis<WORD> place;  // the cell's row and column, counting only groups that have cells
    };
    // Builds the grid from its parts. Fails with invalidRecord if they don't fit together.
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
    // Numbers the groups, sorts the cells, and lists them in their groups.
    void linkCells();
    RDGridGroup* findGroup(GridAxis axis, LONG index) const;
    const void* currentValue(GridAxis axis, LONG index) const;

    RDGridObject& owner_;
    PerAxis<Groups> groups_;
    std::vector<std::unique_ptr<RDGridCell>> cells_;
};

}  // namespace varnock
