// A condition on one field, as the values that pass it. Where conditions can't be combined exactly, the
// result lets more records pass, never fewer.
#pragma once

#include <optional>
#include <vector>

#include "fields/values/value_copy.h"
#include "rows/values/field_values.h"

namespace varnock {

class RDFieldDefinition;

// One bound: a constant of the field's type, or another column.
struct BoundValue {
    BoundValue(ValueType valueType, const void* raw, bool isInclusive = true)
        : type(valueType), value(valueType, raw), inclusive(isInclusive) {}
    // None unless the field is a database field or an SQL expression.
    static std::optional<BoundValue> referringTo(RDFieldDefinition& field, bool inclusive = true);

    ValueType type;
    ValueCopy value;  // for another column, its name
    bool inclusive;
    RDFieldDefinition* otherField = nullptr;

    // Constants are less than other columns.
    bool isEqual(const BoundValue& other, TextOrder texts) const;
    bool isLessThan(const BoundValue& other, TextOrder texts) const;
};

// Empty for the open end of a range.
using RangeBound = std::optional<BoundValue>;

// Ranges are pairs of bounds, the lower one first. So are patterns and prefixes, each standing there twice.
enum class ConditionKind : LONG {
    none = 0,
    // One bound.
    equal = 1,
    notEqual,
    less,
    greater,
    lessOrEqual,
    greaterOrEqual,
    // One pair.
    inRange = 7,
    notInRange,
    // Single bounds.
    inValues = 9,
    notInValues,
    // Pairs.
    inRanges = 11,
    notInRanges,
    // No bounds.
    isTrue = 15,
    isFalse,
    // One pair, or pairs.
    like = 17,
    notLike,
    likeAny,
    likeNone,
    startsWith = 21,
    notStartsWith,
    startsWithAny,
    startsWithNone,
    // No bounds.
    unrestricted = 25,
    isNull,
    isNotNull
};

// Lives for one analysis, during which the report doesn't change.
class FieldRangeSet {
public:
    // What becomes of a set that can't take another one in.
    enum class OnFailure { widen, keep };

    FieldRangeSet() = default;
    // Texts are ordered as the field's report orders them.
    FieldRangeSet(RDFieldDefinition& field, ConditionKind kind, std::vector<RangeBound> bounds = {});
    // A comparison for one bound, a range for two, unrestricted for none.
    static FieldRangeSet between(RDFieldDefinition& field, RangeBound lower, RangeBound upper,
                                 bool inRange = true);

    RDFieldDefinition* field() const noexcept { return field_; }
    ConditionKind kind() const noexcept { return kind_; }
    const std::vector<RangeBound>& bounds() const noexcept { return bounds_; }
    TextOrder textOrder() const noexcept { return texts_; }
    // One of `bounds()`, or the value that `isTrue` and `isFalse` stand for; empty beyond the end.
    RangeBound getBound(std::size_t index) const;

    // The kinds up to `notInRanges`.
    bool isRangeKind() const noexcept;
    bool isPositiveKind() const noexcept;
    bool hasFieldReference() const noexcept;

    // For a set without references to other columns; a null passes only `isNull`, `unrestricted` and `none`.
    bool passes(const void* value) const;

    // Into one of the four kinds of ranges; false for what is no range kind.
    bool normaliseCondition();
    void sortBounds();
    // Ranges of dates include their lower bound and exclude the upper one.
    void makeDateBoundsHalfOpen();

    // AND and OR with a condition on the same field; true when this set now stands for both. With
    // `chooseMoreSelective`, the one that promises fewer records may stand for both.
    bool intersect(FieldRangeSet other, bool chooseMoreSelective, OnFailure onFailure);
    bool unite(FieldRangeSet other, OnFailure onFailure);

private:
    bool joinField(const FieldRangeSet& other);
    bool intersectRanges(FieldRangeSet other);
    bool uniteHalfLines(const FieldRangeSet& other);
    bool uniteLists(FieldRangeSet& other);
    void append(ConditionKind kind, FieldRangeSet& other);
    void widen();

    RDFieldDefinition* field_ = nullptr;
    ConditionKind kind_ = ConditionKind::none;
    std::vector<RangeBound> bounds_;
    TextOrder texts_;
};

}  // namespace varnock
