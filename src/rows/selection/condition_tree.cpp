/*
 * Keeps a record selection as a tree of AND and OR and fits it to what a database can do. New
 * conditions are joined to the root with AND; unwanted ones are marked as dropped or erased.
 * `simplify` then rebuilds the rest bottom-up: it removes constants, flattens nested junctions and
 * merges conditions on one field. As no junction is negated, replacing a part by true only lets
 * more records pass.
 */
#include "rows/selection/condition_tree.h"

#include <algorithm>
#include <iterator>

#include "fields/definitions/field_definition.h"
#include "fields/values/stored_parts.h"
#include "platform/base/exact_number.h"

namespace varnock {

namespace {

using NodeKind = SelectionNode::Kind;

bool isJunction(const SelectionNode& node) {
    return node.kind == NodeKind::allOf || node.kind == NodeKind::anyOf;
}

// Tests the node before its children, so `visit` may change the node's kind, but it must not add
// or remove nodes during the walk.
template <class Node, class Visit>
void forEachCondition(Node& node, Visit&& visit) {
    if (node.kind == NodeKind::condition) visit(node);
    for (auto& child : node.children) forEachCondition(child, visit);
}

bool namesLongKey(const FieldRangeSet& condition) {
    if (!condition.isRangeKind() || condition.field()->valueType() != ValueType::number) return false;
    // Bounds come in pairs, lower then upper. An open bound, or one that names another field,
    // counts as 0.
    const auto numberAt = [&](std::size_t index) {
        const RangeBound& bound = condition.bounds()[index];
        return bound && !bound->otherField && bound->value ? readStored<double>(bound->value.get()) : 0;
    };
    for (std::size_t i = 0; i + 1 < condition.bounds().size(); i += 2) {
        if (standsForSeveral(numberAt(i)) && numberAt(i) == numberAt(i + 1)) return true;
    }
    return false;
}

// Merges `added` into the junction's condition on the same field; false when that can't be done exactly.
bool mergeCondition(SelectionNode& junction, const SelectionNode& added) {
    // A failed merge has to leave `child` as it was, because it stays in the junction and the loop
    // goes on.
    constexpr auto keep = FieldRangeSet::OnFailure::keep;
    for (SelectionNode& child : junction.children) {
        if (child.kind != NodeKind::condition || child.condition.field() != added.condition.field()) continue;
        // In an AND, `Amount > 100` and `Amount < 500` can become one range.
        const bool isMerged = junction.kind == NodeKind::allOf
                                  ? child.condition.intersect(added.condition, false, keep)
                                  : child.condition.unite(added.condition, keep);
        if (!isMerged) continue;
        child.exact = child.exact && added.exact;
        return true;
    }
    return false;
}

void addSimpleChild(SelectionNode& junction, SelectionNode child) {
    // Dissolves an AND within an AND, or an OR within an OR, so that its parts can merge with the
    // conditions already here.
    if (child.kind == junction.kind) {
        for (SelectionNode& grandchild : child.children) addSimpleChild(junction, std::move(grandchild));
    } else if (child.kind != NodeKind::condition || !mergeCondition(junction, child)) {
        junction.children.push_back(std::move(child));
    }
}

// Splits a long AND or OR into halves that are simplified separately, because comparing each of thousands of
// conditions with all others is slow.
void halveLongJunction(SelectionNode& junction) {
    constexpr std::size_t longest = 32;
    if (junction.children.size() <= longest) return;
    const auto begin = std::make_move_iterator(junction.children.begin());
    const auto end = std::make_move_iterator(junction.children.end());
    const auto middle = begin + (end - begin) / 2;
    std::vector<SelectionNode> halves;
    // Both halves have the junction's kind, so `addSimpleChild` joins what is left of them again.
    // A list of 100 becomes 50 and 50, and the recursion splits these into 25 each.
    halves.push_back({junction.kind, {begin, middle}, {}});
    halves.push_back({junction.kind, {middle, end}, {}});
    junction.children = std::move(halves);
}

// Returns a constant, a condition, or a junction without constants.
SelectionNode simplified(SelectionNode node) {
    const auto constant = [](NodeKind kind) { return SelectionNode{kind, {}, {}}; };
    // Counting as true, a dropped part vanishes from an AND but makes a whole OR true.
    if (node.kind == NodeKind::dropped) return constant(NodeKind::alwaysTrue);
    if (node.kind == NodeKind::condition) {
        const ConditionKind kind = node.condition.kind();
        if (kind == ConditionKind::none || kind == ConditionKind::unrestricted)
            return constant(NodeKind::alwaysTrue);
    }
    if (!isJunction(node)) return node;
    halveLongJunction(node);

    // A neutral child is left out; a deciding one settles the junction, whatever the others are.
    const NodeKind neutral = node.kind == NodeKind::allOf ? NodeKind::alwaysTrue : NodeKind::alwaysFalse;
    const NodeKind deciding = node.kind == NodeKind::allOf ? NodeKind::alwaysFalse : NodeKind::alwaysTrue;
    // Empties `node.children` first, because `addSimpleChild` refills it while the loop walks the
    // old list.
    for (SelectionNode& given : std::exchange(node.children, {})) {
        SelectionNode child = simplified(std::move(given));
        if (child.kind == deciding) return child;
        if (child.kind != neutral) addSimpleChild(node, std::move(child));
    }
    if (node.children.empty()) return constant(neutral);
    if (node.children.size() == 1) return std::move(node.children.front());
    return node;
}

}  // namespace

SelectionNode SelectionNode::of(FieldRangeSet condition, bool exact) {
    return {Kind::condition, {}, std::move(condition), exact};
}

std::vector<RDFieldDefinition*> SelectionConditionTree::collectFields() const {
    std::vector<RDFieldDefinition*> fields;
    if (!root_) return fields;
    forEachCondition(*root_, [&](const SelectionNode& node) {
        // Looks only at the tested field, not at fields that a bound refers to.
        if (std::ranges::find(fields, node.condition.field()) == fields.end())
            fields.push_back(node.condition.field());
    });
    return fields;
}

void SelectionConditionTree::simplify() {
    if (root_) root_ = simplified(std::move(*root_));
    if (root_ && root_->kind == NodeKind::alwaysTrue) root_.reset();
}

void SelectionConditionTree::andCondition(SelectionNode node) {
    // Checks the new conditions before they are merged, because an intersection may change their
    // bounds. The field found last wins, and stays recorded even if its condition is dropped
    // later.
    forEachCondition(node, [this](const SelectionNode& one) {
        if (namesLongKey(one.condition)) fieldOfLongKey_ = one.condition.field();
    });
    SelectionNode both{NodeKind::allOf, {}, {}};
    if (root_) both.children.push_back(std::move(*root_));
    both.children.push_back(std::move(node));
    root_ = std::move(both);
    simplify();
}

bool SelectionConditionTree::dropConditions(const std::function<bool(const FieldRangeSet&)>& unwanted) {
    if (!root_) return false;
    bool weakened = false;
    forEachCondition(*root_, [&](SelectionNode& node) {
        if (!unwanted(node.condition)) return;
        // Only marks the node, since erasing it would disturb the walk. `simplify` then removes
        // it, together with an OR directly around it.
        node.kind = NodeKind::dropped;
        weakened = true;
    });
    if (weakened) simplify();
    return weakened;
}

bool SelectionConditionTree::dropOrParts() {
    if (!root_) return false;
    if (root_->kind == NodeKind::anyOf) {
        root_.reset();
        return true;
    }
    // Looking at the root's children is enough: in a simplified tree, an AND has no AND directly
    // below it, and an OR goes with all it contains.
    const bool weakened = std::erase_if(root_->children, [](const SelectionNode& child) {
                              return child.kind == NodeKind::anyOf;
                          }) > 0;
    if (weakened) simplify();
    return weakened;
}

bool SelectionConditionTree::adaptToDatabase(bool canDoOr, bool canTestNulls) {
    const bool lostNullTests = !canTestNulls && dropConditions([](const FieldRangeSet& condition) {
        return condition.kind() == ConditionKind::isNull || condition.kind() == ConditionKind::isNotNull;
    });
    // `dropOrParts` comes first, because `||` would skip the call if `lostNullTests` were tested
    // before it and true.
    return (!canDoOr && dropOrParts()) || lostNullTests;
}

bool SelectionConditionTree::adaptToNullConversion(NullConversion nulls) {
    const auto defaultOf = [nulls](const RDFieldDefinition& field) {
        return nulls.replacementInRecord(field.getKind(), field.valueType());
    };
    return dropConditions([&](const FieldRangeSet& condition) {
        // If the default is 0, `Amount < 100` is dropped, because the report accepts the null as
        // 0; `Amount > 100` stays, because both reject it.
        const void* replacement = defaultOf(*condition.field());
        if (condition.hasFieldReference()) {
            // With another field in a bound, the result for a default depends on the record, so a
            // default on either side is enough to drop the condition.
            return replacement || std::ranges::any_of(condition.bounds(), [&](const RangeBound& bound) {
                       return bound && bound->otherField && defaultOf(*bound->otherField);
                   });
        }
        // For a null, the database tests the null, but the report the default that replaces it. Drops
        // conditions that the default passes, because the database would reject the row, and `isNull`, which
        // is never true in the report.
        return replacement && (condition.kind() == ConditionKind::isNull || condition.passes(replacement));
    });
}

}  // namespace varnock
