// A condition on one field, as the set of values that pass it. If conditions can't be combined exactly, the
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
    // Returns a bound that refers to another column. Empty unless that is a database field or SQL expression.
    static std::optional<BoundValue> referringTo(RDFieldDefinition& field, bool inclusive = true);

    ValueType type;
    ValueCopy value;  // for another column, its name
    bool inclusive;
    RDFieldDefinition* otherField = nullptr;

    // Constants count as less than other columns.
    bool isEqual(const BoundValue& other, TextOrder texts) const;
    bool isLessThan(const BoundValue& other, TextOrder texts) const;
};

// Empty for the open end of a range.
using RangeBound = std::optional<BoundValue>;

// Ranges are pairs of bounds, the lower one first. Patterns and prefixes are pairs of the same text.
enum class ConditionKind : LONG {
    none = 0,
    // Kinds with one bound.
    equal = 1,
    notEqual,
    less,
    greater,
    lessOrEqual,
    greaterOrEqual,
    // Kinds with one pair of bounds.
    inRange = 7,
    notInRange,
    // Kinds with any number of single bounds.
    inValues = 9,
    notInValues,
    // Kinds with any number of pairs of bounds.
    inRanges = 11,
    notInRanges,
    // Kinds without bounds.
    isTrue = 15,
    isFalse,
    // Kinds with one pair of bounds or, if they end in `Any` or `None`, any number of pairs.
    like = 17,
    notLike,
    likeAny,
    likeNone,
    startsWith = 21,
    notStartsWith,
    startsWithAny,
    startsWithNone,
    // Kinds without bounds.
    unrestricted = 25,
    isNull,
    isNotNull
};

// The values of one field that pass a condition. The report must not change while the object exists.
class FieldRangeSet {
public:
    // What happens to a set that can't be combined exactly with another one: it becomes unrestricted, or
    // stays unchanged.
    enum class OnFailure { widen, keep };

    FieldRangeSet() = default;
    // Texts are ordered as the field's report orders them.
    FieldRangeSet(RDFieldDefinition& field, ConditionKind kind, std::vector<RangeBound> bounds = {});
    // Returns a range for two bounds, a comparison for one, and `unrestricted` for none.
    static FieldRangeSet between(RDFieldDefinition& field, RangeBound lower, RangeBound upper,
                                 bool inRange = true);

    RDFieldDefinition* field() const noexcept { return field_; }
    ConditionKind kind() const noexcept { return kind_; }
    const std::vector<RangeBound>& bounds() const noexcept { return bounds_; }
    TextOrder textOrder() const noexcept { return texts_; }
    // Returns the bound at `index`, or empty past the end. The kinds `isTrue` and `isFalse` have their
    // boolean as a bound.
    RangeBound getBound(std::size_t index) const;

    // Whether the kind is one of those from `equal` to `notInRanges`.
    bool isRangeKind() const noexcept;
    bool isPositiveKind() const noexcept;
    bool hasFieldReference() const noexcept;

    // Whether the value passes. The set must not refer to other columns. A null passes only `isNull` and the
    // kinds without a condition (`none` and `unrestricted`).
    bool passes(const void* value) const;

    // Converts the condition to `inRange`, `notInRange`, `inRanges` or `notInRanges`. Returns false if
    // `isRangeKind` is false.
    bool normaliseCondition();
    void sortBounds();
    // Makes ranges of dates include their lower bound and exclude their upper one.
    void makeDateBoundsHalfOpen();

    // These combine the set with a condition on the same field, by AND and OR. They return true if this set
    // now represents both; `unite` also if it has made the set unrestricted. With `chooseMoreSelective`,
    // `intersect` may keep only the condition that promises fewer records.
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
