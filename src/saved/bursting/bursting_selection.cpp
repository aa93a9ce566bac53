/*
 * Works out from the field indexes which records can meet a selection, as one bit per record in a
 * row of fixed size for each batch. Each condition becomes a list of value positions, whose index
 * entries are merged into masks, and the nodes above combine these masks with `and` or `or`. Unset
 * masks mean that the indexes can't tell, which is different from masks without any bits. `build`
 * must run first: it stores the masks and how far they can be relied on, and `getBatchRecordMask`
 * then returns the row of one batch.
 */
#include "saved/bursting/bursting_selection.h"

#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "rows/selection/condition_tree.h"
#include "saved/bursting/field_index.h"
#include "saved/bursting/index_set.h"
#include "saved/saved_records/saved_records.h"

namespace varnock {

namespace {

// For more values than this, evaluating the records is faster.
constexpr std::size_t maxLookedUpValues = 500;

using ValuePositions = std::optional<std::vector<DWORD>>;

// Finds the position of a range's first value or, for an upper bound, the position after its last value.
ErrorNumber findBoundPosition(const SRFieldBurstingIndex& index, const BoundValue& bound, bool isLower,
                              DWORD& position) {
    bool found = false;
    if (ErrorNumber error = index.findValuePosition(bound.value.get(), position, found)) return error;
    // Moves past the value for an exclusive lower or an inclusive upper bound, because the end
    // position is exclusive. If 10, 20 and 30 have the positions 1 to 3, `> 20` starts at 3 and
    // `>= 20` at 2, while `<= 20` ends at 3 and `< 20` at 2.
    if (found && bound.inclusive != isLower) ++position;
    return errors::none;
}

// Finds the positions of the values in the ranges. Leaves `positions` unset if the index can't tell or if
// there are too many values.
ErrorNumber findPositionsInRanges(const SRFieldBurstingIndex& index, const FieldRangeSet& ranges,
                                  ValuePositions& positions) {
    const std::vector<RangeBound>& bounds = ranges.bounds();
    const auto isConstant = [&](const RangeBound& bound) {
        return !bound || (!bound->otherField && bound->value && bound->type == index.valueType());
    };
    // Bounds come in pairs, and an unset bound is an open end. A bound that depends on another
    // field or has another type than the index can't be looked up.
    if (bounds.size() % 2 != 0 || !std::ranges::all_of(bounds, isConstant)) return errors::none;

    std::vector<DWORD> inside;
    for (std::size_t pair = 0; pair < bounds.size(); pair += 2) {
        const RangeBound& lower = bounds[pair];
        const RangeBound& upper = bounds[pair + 1];
        // Gives up on a reversed range, such as a range of times that includes midnight.
        if (lower && upper && upper->isLessThan(*lower, ranges.textOrder())) return errors::none;
        // Null has position 0 if it occurs, and no range may include it, not even one with an open
        // lower end.
        DWORD first = index.hasNull() ? 1 : 0;
        DWORD end = index.getDistinctValueCount();
        if (ErrorNumber error = lower ? findBoundPosition(index, *lower, true, first) : errors::none)
            return error;
        if (ErrorNumber error = upper ? findBoundPosition(index, *upper, false, end) : errors::none)
            return error;
        // Tests `first < end` before subtracting, because the unsigned difference of an empty
        // range would wrap around. The limit applies to all ranges together: 300 values in one and
        // 201 in the next are too many.
        if (first < end && inside.size() + (end - first) > maxLookedUpValues) return errors::none;
        for (; first < end; ++first) inside.push_back(first);
    }
    positions = std::move(inside);
    return errors::none;
}

bool hasAlternatives(const SelectionNode& node) {
    return node.kind == SelectionNode::Kind::anyOf || std::ranges::any_of(node.children, hasAlternatives);
}

}  // namespace

BatchBits SRBurstingSelectionTree::emptyMasks() const {
    return BatchBits(std::size_t{records_.getBatchCount()} * burstingMaskBytes);
}

bool SRBurstingSelectionTree::convertsNulls(const RDFieldDefinition& field) const {
    const FieldSlot* slot = records_.layout().find(field);
    return slot && slot->nullValue;
}

bool SRBurstingSelectionTree::mayMeetNull(const SelectionConditionTree& conditions) const {
    return std::ranges::any_of(conditions.collectFields(), [this](const RDFieldDefinition* field) {
        const SRFieldBurstingIndex* index = records_.burstingIndexes().findIndex(*field);
        // Without an index, nothing rules out nulls, so the answer is yes unless the field
        // converts them.
        return !convertsNulls(*field) && (!index || index->hasNull());
    });
}

ErrorNumber SRBurstingSelectionTree::resolveCondition(const SelectionNode& node, Masks& masks) const {
    // Normalises a copy, so that the condition in the tree stays as it is.
    FieldRangeSet condition = node.condition;
    const SRFieldBurstingIndex* index = records_.burstingIndexes().findIndex(*condition.field());
    // Also gives up if the field converts nulls that the index contains, because the lookup below
    // treats null as separate from all values.
    if (!node.exact || !index || (index->hasNull() && convertsNulls(*condition.field()))) return errors::none;

    ValuePositions positions;
    const bool testsNull =
        condition.kind() == ConditionKind::isNull || condition.kind() == ConditionKind::isNotNull;
    if (testsNull) {
        // The list is set but empty, which means a known answer. Only the position of null may be
        // added below.
        positions.emplace();
    } else if (condition.normaliseCondition()) {
        if (ErrorNumber error = findPositionsInRanges(*index, condition, positions)) return error;
    }
    if (!positions) return errors::none;
    // Adds null to the values that a negated condition excludes, because a comparison with null is never
    // true, whether negated or not.
    const bool isNegated = !condition.isPositiveKind();
    // The inversion below then removes the nulls as well. For `<> 5` and the records 5, null and
    // 7, the first two get bits, and inverting leaves only the third. In the same way, `isNotNull`
    // collects the nulls and inverts them.
    if (index->hasNull() && (testsNull || isNegated)) positions->push_back(0);

    BatchBits bits = emptyMasks();
    const auto addEntry = [&](const SRBatchBurstingIndex& entry) {
        if (entry.batch() >= records_.getBatchCount()) return;
        BYTE* row = &bits[std::size_t{entry.batch()} * burstingMaskBytes];
        // Merges with `or`, because a batch can have entries for several of the values, and a
        // position that overlapping ranges list twice does no harm.
        std::transform(row, row + burstingMaskBytes, entry.mask().begin(), row, std::bit_or<BYTE>());
    };
    for (const DWORD position : *positions) {
        if (ErrorNumber error = index->forEachEntry(position, addEntry)) return error;
    }
    // Inverts whole rows, including the bits after a batch's last record. `getBatchRecordMask`
    // clears those later.
    if (isNegated) std::ranges::transform(bits, bits.begin(), std::bit_not<BYTE>());
    masks = std::move(bits);
    return errors::none;
}

// `reduced` is passed only for the root. There, children that the indexes can't resolve are left
// out and reported. Deeper down, one such child makes the whole node unknown, because an
// incomplete `and` selects too many records and an incomplete `or` too few, and a mixture of both
// would prove nothing.
ErrorNumber SRBurstingSelectionTree::resolveChildren(const SelectionNode& node, Masks& masks,
                                                     bool* reduced) const {
    const bool needsAll = node.kind == SelectionNode::Kind::allOf;
    for (const SelectionNode& child : node.children) {
        Masks childMasks;
        if (ErrorNumber error = resolveConditions(child, childMasks)) return error;
        if (!childMasks && !reduced) {
            masks.reset();
            break;
        }
        if (!childMasks) {
            *reduced = true;
        } else if (!masks) {
            masks = std::move(childMasks);
        } else {
            std::ranges::transform(*masks, *childMasks, masks->begin(), [needsAll](BYTE first, BYTE second) {
                return static_cast<BYTE>(needsAll ? first & second : first | second);
            });
        }
    }
    return errors::none;
}

ErrorNumber SRBurstingSelectionTree::resolveConditions(const SelectionNode& node, Masks& masks) const {
    // Such a node has a known answer, no records. Without children, `resolveChildren` leaves these
    // masks unchanged.
    if (node.kind == SelectionNode::Kind::alwaysFalse) masks = emptyMasks();
    if (node.kind == SelectionNode::Kind::condition) return resolveCondition(node, masks);
    return resolveChildren(node, masks, nullptr);
}

ErrorNumber SRBurstingSelectionTree::build(const SelectionConditionTree& conditions, bool complete) {
    masks_.reset();
    // Stays like this if an error ends the function early, so that masks from a failed attempt are
    // never returned.
    result_ = BurstingResult::nothing;
    const SelectionNode* root = conditions.root();
    if (!root) {
        // Without conditions, every record is selected. The masks remain unset, and
        // `getBatchRecordMask` sets all bits instead.
        if (complete) result_ = BurstingResult::exact;
        return errors::none;
    }
    bool reduced = false;
    if (ErrorNumber error = root->children.empty() ? resolveConditions(*root, masks_)
                                                   : resolveChildren(*root, masks_, &reduced))
        return error;
    if (!masks_) return errors::none;

    // Doesn't rely on the indexes alone if a formula with `or` may read a null: the null ends the formula and
    // rejects the record, even if a later operand of `or` is true.
    const bool saysAll = complete && !(hasAlternatives(*root) && mayMeetNull(conditions));
    // With an unresolved operand `x`, the mask for `a = 1 or x` finds records that surely match
    // but misses others. The mask for `a = 1 and x` contains all matches but perhaps more, so it
    // is only necessary. If the tree doesn't say everything, a partial `or` is of no use in either
    // direction.
    if (reduced && root->kind == SelectionNode::Kind::anyOf) {
        result_ = saysAll ? BurstingResult::sufficient : BurstingResult::nothing;
    } else {
        result_ = saysAll && !reduced ? BurstingResult::exact : BurstingResult::necessary;
    }
    return errors::none;
}

ErrorNumber SRBurstingSelectionTree::getBatchRecordMask(WORD batch, DWORD recordCount,
                                                        std::span<BYTE> mask) const {
    const std::size_t size = bytesForBits(recordCount);
    // A batch with more records than a row has bits can't be answered from the masks.
    if (result_ == BurstingResult::nothing || batch >= records_.getBatchCount() ||
        size > std::min<std::size_t>(mask.size(), burstingMaskBytes))
        return setError(batchErrors::outOfRange);
    if (masks_) {
        std::copy_n(&(*masks_)[std::size_t{batch} * burstingMaskBytes], size, mask.begin());
    } else {
        std::fill_n(mask.begin(), size, BYTE{0xFF});
    }
    // Clears the rest of the last byte, which an inversion or the fill above may have set. For 13
    // records, these are the bits 13 to 15; for 16, there are none. Bytes of `mask` after `size`
    // aren't touched.
    for (DWORD index = recordCount; index % 8 != 0; ++index) clearBatchBit(mask, index);
    return errors::none;
}

}  // namespace varnock
