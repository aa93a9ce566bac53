/*
 * Owns the groups of both axes and the cells where they cross, and keeps the two consistent
 * through every change. Cells point to their two groups, and groups list their cells without
 * owning them. `linkCells` rebuilds those lists and the group indexes, so it must run after each
 * change to groups or cells and before code that relies on them. Only groups that take cells have
 * any, and each pair of such groups has one cell. The last methods answer questions from fields
 * about groups and their current values.
 */
#include "model/grids/grid_definition.h"

#include "fields/definitions/summary_field.h"
#include "fields/values/data_value.h"
#include "model/grids/grid_object.h"
#include "model/objects/field_object.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

// Keeps the order of the groups. A position in this list can differ from the group's index: if
// group 1 of 0 to 2 takes no cells, group 2 is at position 1.
std::vector<RDGridGroup*> groupsWithCells(const RDGridObjectDefinition::Groups& groups) {
    std::vector<RDGridGroup*> found;
    for (const auto& group : groups) {
        if (group->takesCells()) found.push_back(group.get());
    }
    return found;
}

}  // namespace

RDGridObjectDefinition::~RDGridObjectDefinition() {
    // Deletes the objects of the cells first, because an object deletes the whole grid if its field is
    // deleted before it.
    cells_.clear();
    for (const GridAxis axis : gridAxes) {
        // These pointers lead to cells that have just been deleted, so they go before the groups'
        // own deletion can use them.
        for (const auto& group : groups_[axis]) group->cells_.clear();
        // Empties the list first, so that objects notified of a group's deletion find no groups here.
        const Groups ending = std::exchange(groups_[axis], {});
    }
    // Comes last, so dependants that look here find neither cells nor groups.
    notifyDependants(hint::deleted);
}

// Needs both groups of every cell to be set. Numbers the groups first, because the sort below
// compares their indexes. Writes `index_` directly and leaves the calls of `setIndex` to the
// callers.
void RDGridObjectDefinition::linkCells() {
    for (const GridAxis axis : gridAxes) {
        WORD index = 0;
        for (const auto& group : groups_[axis]) {
            group->index_ = index++;
            group->cells_.clear();
        }
    }
    // Sorts by row, then by column: (0,1), (1,0), (0,0) become (0,0), (0,1), (1,0). So each row
    // lists its cells by column, and each column lists its cells by row, which `getPlace` depends
    // on.
    std::ranges::sort(
        cells_, {}, [](const auto& cell) { return std::pair(cell->row().index(), cell->column().index()); });
    for (const auto& cell : cells_) {
        for (const GridAxis axis : gridAxes) cell->group(axis).cells_.push_back(cell.get());
    }
}

// Passes each group the number it already has from `linkCells`, which must therefore run first.
void RDGridObjectDefinition::attachGroups() {
    for (const GridAxis axis : gridAxes) {
        for (const auto& group : groups_[axis]) group->setIndex(group->index());
    }
}

// --- Groups

ErrorNumber RDGridObjectDefinition::createCells(RDGridGroup& group) {
    const GridAxis axis = group.axis();
    // Any cell can be the model, because all have the same summaries. The pointer stays valid
    // while `cells_` grows, since only the owning pointers move. Without a model, the new cells
    // have no objects.
    const RDGridCell* model = cells_.empty() ? nullptr : cells_.back().get();
    for (RDGridGroup* crossing : groupsWithCells(groups_[otherAxis(axis)])) {
        auto cell = std::make_unique<RDGridCell>();
        cell->groups_[axis] = &group;
        cell->groups_[otherAxis(axis)] = crossing;
        if (model) {
            cell->margins_ = model->margins_;
            if (ErrorNumber error = cell->objects_.setArrangement(model->getSummaryOrientation()))
                return error;
        }
        for (WORD i = 0; model && i < model->getObjectCount(); ++i) {
            const RDFieldObject& shown = *model->getObjectAt(i);
            RDFieldDefinition* summary = shown.getFieldDefinition();
            if (!summary) return setError(errors::notSupported);
            if (ErrorNumber error = cell->addSummaryObject(owner_, *summary, shown.getFieldFormat()))
                return error;
            // Gives the new object the height of its row or the width of its column, which may have been
            // resized.
            if (crossing->cells_.empty()) continue;
            // The new cell isn't in the crossing group's list until the next `linkCells`, so the
            // first cell there is an older one. For a new row, the crossing group is a column and
            // the width is taken over.
            const SIZE neighbour = crossing->cells_.front()->getObjectAt(i)->getSize();
            cell->setThickness(crossing->axis(), i, thicknessOf(crossing->axis(), neighbour));
        }
        // Appends the cell out of order, and the caller's `linkCells` sorts it in.
        cells_.push_back(std::move(cell));
    }
    return errors::none;
}

ErrorNumber RDGridObjectDefinition::insertGroup(WORD index, std::unique_ptr<RDGridGroup> group) {
    RDGridGroup& added = *group;
    Groups& groups = groups_[added.axis()];
    // Allows at most 256 groups, because group name fields store a group's number in one byte.
    if (index > groups.size() || groups.size() > 0xFF) return setError(errors::notSupported);
    groups.insert(groups.begin() + index, std::move(group));
    // Updates the indexes of the groups first, because the look of a new cell depends on them.
    linkCells();
    // Keeps the error instead of returning at once, because the group is already in the list and
    // has to be linked before `removeGroup` can take it out again.
    ErrorNumber error = added.takesCells() ? createCells(added) : errors::none;
    linkCells();
    // Begins with the last group, so that each takes a number that has just become free.
    for (std::size_t i = groups.size(); i-- > index;) groups[i]->setIndex(static_cast<WORD>(i));
    if (!error) error = added.createHeaderObjects();
    // Undoes everything, including the cells that were created before the failure.
    if (error) removeGroup(added.axis(), index);
    return error;
}

void RDGridObjectDefinition::removeGroup(GridAxis axis, WORD index) {
    Groups& groups = groups_[axis];
    // Keeps the group alive after it leaves the list, because the cells are compared with it and
    // deleted while they still point to it.
    std::unique_ptr<RDGridGroup> removed = std::move(groups[index]);
    groups.erase(groups.begin() + index);
    std::erase_if(cells_, [&](const auto& cell) { return &cell->group(axis) == removed.get(); });
    linkCells();
    for (WORD i = 0; i < owner_.getSummaryFieldCount(); ++i) {
        auto* summary = objectCast<RDSummaryFieldDefinition>(owner_.getSummaryField(i));
        // A summary of percentage kind 1 follows the row groups, any other the column groups, so
        // each hears only of removals on its own axis. Fields that aren't summaries give null and
        // are skipped.
        const bool isOfRows = summary && summary->crossTabPercentageKind() == 1;
        if (summary && isOfRows == (axis == GridAxis::rows)) summary->groupRemoved(index);
    }
    // Deletes the group before the rest are renumbered, so its number is free. After group 1 of 0
    // to 3 goes, group 2 becomes 1 and then group 3 becomes 2.
    removed.reset();
    attachGroups();
}

// Groups, cells and each group's own axis must all be switched before `linkCells`, which sorts the
// cells by their new rows and columns.
void RDGridObjectDefinition::pivot() {
    groups_.swapAxes();
    for (const auto& cell : cells_) cell->groups_.swapAxes();
    for (const GridAxis axis : gridAxes) {
        for (const auto& group : groups_[axis]) {
            group->axis_ = axis;
            group->labels_.clear();
        }
    }
    linkCells();
    attachGroups();
    // Makes cells in the same column equally wide, and cells in the same row equally high, because they were
    // in different columns and rows before.
    for (const GridAxis axis : gridAxes) {
        for (const auto& group : groups_[axis]) {
            group->resetHeaderSizes();
            for (WORD i = 0; i < owner_.getSummaryFieldCount(); ++i) {
                // Works on one summary at a time, across all cells of the group. If its objects
                // are 400 and 700 wide in the same new column, both become 700. A group without
                // cells is left alone.
                LONG thickest = 0;
                for (const RDGridCell* cell : group->cells_) {
                    thickest = std::max(thickest, thicknessOf(axis, cell->getObjectAt(i)->getSize()));
                }
                for (RDGridCell* cell : group->cells_) cell->setThickness(axis, i, thickest);
            }
        }
    }
}

// --- Summaries

ErrorNumber RDGridObjectDefinition::addSummaryToCells(RDFieldDefinition& field) {
    // The count before the addition is the new object's index in every cell, so it is also the
    // index to remove after a failure.
    const WORD index = owner_.getSummaryFieldCount();
    if (cells_.empty() || index == 0xFFFF) return setError(errors::notSupported);
    // Keeps the field during the loop, because a summary is deleted when nothing uses it.
    const FieldReference kept(&field, FieldClaim::hold);
    for (const auto& cell : cells_) {
        if (ErrorNumber error = cell->addSummaryObject(owner_, field)) {
            // Also reaches the cells that didn't get the object yet. Nothing happens there,
            // because the index is past their end.
            removeSummaryAt(index);
            return error;
        }
    }
    return errors::none;
}

void RDGridObjectDefinition::removeSummaryAt(WORD index) {
    for (const GridAxis axis : gridAxes) {
        for (const auto& group : groups_[axis]) {
            // A group may have no labels at all, so the index is checked for each group.
            if (index < group->labels_.size()) group->labels_.erase(group->labels_.begin() + index);
        }
    }
    // The removed entry is returned and dropped at once, which deletes the object.
    for (const auto& cell : cells_) cell->objects_.removeAtIndex(index);
}

// --- Reading

ErrorNumber RDGridObjectDefinition::assemble(PerAxis<Groups> groups, std::vector<StoredCell> cells) {
    // A cell's stored place counts only groups that take cells, so it is looked up in these
    // shorter lists.
    const PerAxis<std::vector<RDGridGroup*>> lines{groupsWithCells(groups.rows),
                                                   groupsWithCells(groups.columns)};
    // Together with the check for places taken twice, this makes sure that each crossing has
    // exactly one cell.
    if (cells.size() != lines.rows.size() * lines.columns.size()) return setError(errors::invalidRecord);
    const WORD summaryCount = cells.empty() ? 0 : cells.front().cell->getObjectCount();
    std::vector<bool> taken(cells.size());
    for (const auto& [cell, place] : cells) {
        // Also refuses a cell that no group listed in an archive, because its place is still
        // 0xFFFF. All cells must have as many objects as the first, since other methods use one
        // summary index for all of them.
        if (place.rows >= lines.rows.size() || place.columns >= lines.columns.size() ||
            cell->objects_.entryCount() != summaryCount) {
            return setError(errors::invalidRecord);
        }
        // Numbers the crossings row by row: with 3 columns, row 1 and column 2 give 1 * 3 + 2 = 5.
        const std::size_t slot = place.rows * lines.columns.size() + place.columns;
        if (taken[slot]) return setError(errors::invalidRecord);
        taken[slot] = true;
        cell->groups_ = {lines.rows[place.rows], lines.columns[place.columns]};
    }
    for (const GridAxis axis : gridAxes) {
        for (const auto& group : groups[axis]) {
            // A wrong number of labels isn't an error. The group just loses them, because they
            // couldn't be matched to the summaries by index.
            if (group->labels_.size() != summaryCount) group->labels_.clear();
        }
    }
    // Changes the definition only after all checks have passed. Moving the lists leaves the groups
    // where they are, so the pointers just stored in the cells stay valid.
    groups_ = std::move(groups);
    for (StoredCell& stored : cells) cells_.push_back(std::move(stored.cell));
    linkCells();
    return errors::none;
}

// The row is the cell's position within its column, and the column is its position within its row.
// In the third row that takes cells, two cells of the column come before it, so `rows` is 2. Needs
// lists that are up to date from `linkCells`.
PerAxis<WORD> RDGridObjectDefinition::getPlace(const RDGridCell& cell) const {
    const auto indexIn = [&](const RDGridGroup& line) {
        return static_cast<WORD>(std::ranges::find(line.cells(), &cell) - line.cells().begin());
    };
    return {indexIn(cell.column()), indexIn(cell.row())};
}

// --- For fields

BYTE RDGridObjectDefinition::gridNumber() const {
    return owner_.gridId();
}

LONG RDGridObjectDefinition::rowGroupCount() const {
    return owner_.getRowCount();
}

LONG RDGridObjectDefinition::columnGroupCount() const {
    return owner_.getColumnCount();
}

// Accepts any number, because fields pass a signed index: a negative one, or one past the last
// group, gives null.
RDGridGroup* RDGridObjectDefinition::findGroup(GridAxis axis, LONG index) const {
    return index >= 0 && index < owner_.getGroupCount(axis) ? owner_.getGroup(axis, static_cast<WORD>(index))
                                                            : nullptr;
}

RDFieldDefinition* RDGridObjectDefinition::rowGroupField(LONG index) const {
    const RDGridGroup* group = findGroup(GridAxis::rows, index);
    return group ? group->getConditionField() : nullptr;
}

RDFieldDefinition* RDGridObjectDefinition::columnGroupField(LONG index) const {
    const RDGridGroup* group = findGroup(GridAxis::columns, index);
    return group ? group->getConditionField() : nullptr;
}

const void* RDGridObjectDefinition::currentValue(GridAxis axis, LONG index) const {
    const RDGridGroup* group = findGroup(axis, index);
    const RDFieldDefinition* field = group ? group->getConditionField() : nullptr;
    // There is a value only while the grid has a shown cell, and only for a group with a condition
    // field. Otherwise the result is null.
    DSFieldDataValue* shown = field && owner_.shownCell() ? owner_.shownCell()->findValue(*group) : nullptr;
    const void* value = nullptr;
    // Returns null if `shown` isn't a value of the field's type, but a name that the report's author gave to
    // the group.
    if (!shown || shown->valueType() != field->valueType() || shown->getValue(value)) return nullptr;
    return value;
}

const void* RDGridObjectDefinition::currentRowGroupValue(LONG index) const {
    return currentValue(GridAxis::rows, index);
}

const void* RDGridObjectDefinition::currentColumnGroupValue(LONG index) const {
    return currentValue(GridAxis::columns, index);
}

}  // namespace varnock
