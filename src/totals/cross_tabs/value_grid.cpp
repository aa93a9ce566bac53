/*
 * Links the headers of a grid into trees, makes the texts they show, and leads from a cell to its
 * value. `rebuildTree` derives positions, parents, children and the order with totals first from
 * the levels of the headers in stored order. Its links point into `headers_`, so it must run again
 * after headers are added or moved. `getHeader` turns a shown index into a stored one, while cells
 * pass on stored positions.
 */
#include "totals/cross_tabs/value_grid.h"

#include "model/grids/grid_object.h"
#include "rows/buffers/group_names.h"
#include "rows/values/data_values.h"

namespace varnock {

// --- Headers

const DSGridHeaderNode* DSGridHeaderNode::findNodeWithLevel(WORD wanted) const noexcept {
    // Levels fall on the way up, so the walk stops at the first node that isn't deeper than
    // `wanted`. From level 1, asking for 2 gives null. Level 0 is found only on the starting node,
    // because `rebuildTree` sets no parent of level 0.
    const DSGridHeaderNode* node = this;
    while (node && node->level > wanted) node = node->parent;
    return node && node->level == wanted ? node : nullptr;
}

RDGridGroup* DSGridHeaderNode::getGroup(const RDGridObject& grid) const {
    return grid.getEntry(axis, level);
}

ErrorNumber DSGridHeaderNode::makeShownValue(const RDGridObject& grid, const RDFieldFormat* format,
                                             CountedPtr<DSFieldDataValue>& value) const {
    value.reset();
    // The member's text remains the result if the group isn't an `RDCrossTabGroup` or has no
    // condition field.
    if (grid.isOlapGrid()) value = groupValue;
    const auto* group = objectCast<RDCrossTabGroup>(getGroup(grid));
    if (!group || !group->getConditionField()) return errors::none;
    // Ignores a value of the wrong type, which was computed before the group's field or order was changed.
    const auto rawValue = [](const CountedPtr<DSFieldDataValue>& kept, ValueType type) {
        const void* raw = nullptr;
        return kept && kept->valueType() == type && !kept->getValue(raw) ? raw : nullptr;
    };
    const bool isSpecified = group->isSpecifiedOrder();
    // "Others" comes first because its header has no values from which to read a code.
    const LONG code = isOthersGroup ? groupCode::topNOthers
                      : isSpecified ? groupCodeOf(rawValue(groupValue, ValueType::number))
                                    : groupCode::ownGroup;
    const void* condition =
        rawValue(isSpecified ? secondValue : groupValue, group->getConditionField()->recordValueType());
    const void* name = rawValue(nameValue, ValueType::string);
    CString text;
    if (ErrorNumber error = formatGroupNameText(code, condition, name ? textOfValue(name) : TextView(),
                                                group->groupOptions(), text, format)) {
        return error;
    }
    value = DSCachedDataValue::create(group->getHeaderField(), ValueType::string, text.c_str());
    return errors::none;
}

// --- Cells

bool DSGridCell::isEmpty() const {
    return !grid->hasCell(row->position, column->position);
}

const void* DSGridCell::getValueSlot(const RDFieldDefinition& summaryField) const {
    return grid->getValueSlot(row->position, column->position, summaryField);
}

// --- Grids

DSValueGrid::DSValueGrid(RDGridObject& gridObject) : gridObject_(&gridObject) {}

DSValueGrid::~DSValueGrid() = default;

RDGridObject* DSValueGrid::gridObject() const noexcept {
    return gridObject_.get();
}

const DSGridHeaderNode& DSValueGrid::getHeader(GridAxis axis, WORD index, bool asShown) const {
    // Stored order also applies until `rebuildTree` has run, and once the grid object is gone, as
    // its style can't be asked then.
    const bool inTreeOrder =
        asShown && !treeOrder_[axis].empty() && gridObject_ && gridObject_->style().totalsFirst[axis];
    return headers_[axis][inTreeOrder ? treeOrder_[axis][index] : index];
}

void DSValueGrid::rebuildTree() {
    for (const GridAxis axis : gridAxes) {
        std::vector<DSGridHeaderNode>& headers = headers_[axis];
        // The headers so far that have no parent yet. A total comes after the headers that it sums up, so it
        // becomes the parent of those in this list that are on deeper levels.
        std::vector<WORD> waiting;
        for (WORD position = 0; position < headers.size(); ++position) {
            DSGridHeaderNode& header = headers[position];
            header.axis = axis;
            header.position = position;
            header.parent = nullptr;
            header.children.clear();
            // With the levels 2, 2, 1, 2, 1, 0, header 2 takes 1 and 0, header 4 takes 3, and
            // header 5 takes 4 and 2. The last child comes off first, hence the `reverse` below.
            for (; !waiting.empty() && headers[waiting.back()].level > header.level; waiting.pop_back()) {
                DSGridHeaderNode& child = headers[waiting.back()];
                if (header.level > 0) child.parent = &header;
                header.children.push_back(&child);
            }
            std::ranges::reverse(header.children);
            waiting.push_back(position);
        }

        std::vector<WORD>& order = treeOrder_[axis];
        order.clear();
        std::ranges::reverse(waiting);
        // Goes through the tree depth first, with `waiting` as the stack. Children are pushed in
        // reverse so that the first is taken next. The levels in the example above give the order
        // 5, 2, 0, 1, 4, 3.
        while (!waiting.empty()) {
            const std::vector<const DSGridHeaderNode*>& children =
                headers[order.emplace_back(waiting.back())].children;
            waiting.pop_back();
            for (auto child = children.rbegin(); child != children.rend(); ++child)
                waiting.push_back((*child)->position);
        }
    }
}

}  // namespace varnock
