/*
 * Combines, normalises and evaluates conditions on a single field. A set is a kind plus a flat
 * list of bounds, and the kind decides whether those bounds are read singly or as lower and upper
 * pairs, so the two must change together. Comparisons with single bounds are rewritten as pairs
 * before a value is tested or intervals are intersected, while pattern and prefix kinds already
 * hold pairs. AND works mainly by intersecting intervals and OR by joining lists; a combination
 * with no exact form either widens the set or leaves its condition as it was.
 */
#include "rows/selection/field_range_set.h"

#include <algorithm>
#include <cassert>
#include <limits>

#include "fields/definitions/field_definition.h"
#include "fields/manager/field_manager_base.h"
#include "fields/values/stored_parts.h"
#include "foundation/text/text_compare.h"
#include "rows/selection/intervals.h"

namespace varnock {

namespace {

bool isOneOf(ConditionKind kind, std::initializer_list<ConditionKind> kinds) {
    return std::ranges::find(kinds, kind) != kinds.end();
}

// Returns a higher number for conditions that probably select fewer records; 0 if nothing is known.
int selectivityOf(ConditionKind kind) {
    using enum ConditionKind;
    if (kind == equal) return 5;
    if (kind == inValues) return 4;
    if (kind == inRange) return 3;
    if (kind == inRanges) return 2;
    return isOneOf(kind, {like, likeAny, startsWith, startsWithAny}) ? 1 : 0;
}

// Relies on the numeric order of the enum: the pattern and prefix kinds must stay contiguous from
// `like` to `startsWithNone`.
bool holdsPairs(ConditionKind kind) {
    using enum ConditionKind;
    return isOneOf(kind, {inRange, notInRange, inRanges, notInRanges}) ||
           (kind >= like && kind <= startsWithNone);
}

}  // namespace

std::optional<BoundValue> BoundValue::referringTo(RDFieldDefinition& field, bool inclusive) {
    if (field.getKind() != FieldKind::database && field.getKind() != FieldKind::sqlExpression)
        return std::nullopt;
    // The bound has type string whatever the column's own type is, because its value is the
    // column's name.
    BoundValue reference(ValueType::string, field.getName().c_str(), inclusive);
    reference.otherField = &field;
    return reference;
}

bool BoundValue::isEqual(const BoundValue& other, TextOrder texts) const {
    return otherField == other.otherField && type == other.type &&
           compareFieldValues(value.get(), other.value.get(), type, texts) == 0;
}

bool BoundValue::isLessThan(const BoundValue& other, TextOrder texts) const {
    // True if exactly one side refers to a column. Two references fall through and are ordered by
    // name.
    if (!otherField != !other.otherField) return !otherField;
    return type == other.type && compareFieldValues(value.get(), other.value.get(), type, texts) < 0;
}

FieldRangeSet::FieldRangeSet(RDFieldDefinition& field, ConditionKind kind, std::vector<RangeBound> bounds)
    : field_(&field), kind_(kind), bounds_(std::move(bounds)) {
    if (const ReportInterface* report = field.owner() ? field.owner()->getReport() : nullptr)
        texts_ = TextOrder(*report);
}

FieldRangeSet FieldRangeSet::between(RDFieldDefinition& field, RangeBound lower, RangeBound upper,
                                     bool isInside) {
    using enum ConditionKind;
    if (lower && upper) return {field, isInside ? inRange : notInRange, {std::move(lower), std::move(upper)}};
    if (!lower && !upper) return {field, unrestricted};
    // A lone bound becomes a comparison, and negation flips both its direction and its
    // inclusiveness. For example, a lower bound of 5, inclusive, with `isInside` false gives
    // `less` than 5.
    const bool keepsGreater = lower.has_value() == isInside;
    BoundValue bound = lower ? std::move(*lower) : std::move(*upper);
    if (!isInside) bound.inclusive = !bound.inclusive;
    const ConditionKind kind =
        keepsGreater ? (bound.inclusive ? greaterOrEqual : greater) : (bound.inclusive ? lessOrEqual : less);
    return {field, kind, {std::move(bound)}};
}

RangeBound FieldRangeSet::getBound(std::size_t index) const {
    if (kind_ == ConditionKind::isTrue || kind_ == ConditionKind::isFalse) {
        const WORD truth = kind_ == ConditionKind::isTrue;
        return BoundValue(ValueType::boolean, &truth);
    }
    return index < bounds_.size() ? bounds_[index] : std::nullopt;
}

bool FieldRangeSet::isRangeKind() const noexcept {
    return kind_ >= ConditionKind::equal && kind_ <= ConditionKind::notInRanges;
}

bool FieldRangeSet::isPositiveKind() const noexcept {
    using enum ConditionKind;
    // Kinds not listed count as positive, including `none`, `unrestricted`, `isNull` and
    // `isFalse`.
    return !isOneOf(kind_, {notEqual, notInRange, notInValues, notInRanges, notLike, likeNone, notStartsWith,
                            startsWithNone, isNotNull});
}

bool FieldRangeSet::hasFieldReference() const noexcept {
    return std::ranges::any_of(bounds_, [](const RangeBound& bound) { return bound && bound->otherField; });
}

bool FieldRangeSet::passes(const void* value) const {
    assert(!hasFieldReference());
    using enum ConditionKind;
    if (kind_ == none || kind_ == unrestricted) return true;
    // Settles every case that involves null: a null value passes `isNull` alone, and a value that
    // isn't null passes `isNotNull` but not `isNull`.
    if (!value || kind_ == isNull || kind_ == isNotNull) return (kind_ == isNull) == !value;
    if (kind_ == isTrue || kind_ == isFalse) return (readStored<WORD>(value) != 0) == (kind_ == isTrue);

    // Normalising rewrites kind and bounds, so it runs on a copy. The code below still reads the
    // original `kind_`.
    FieldRangeSet pairs = *this;
    const bool isRange = pairs.normaliseCondition();
    const auto matches = [&](const ValueInterval& pair) {
        if (isRange) return IntervalArithmetic(texts_).contains(pair, BoundValue(field_->valueType(), value));
        if (!pair.lower) return true;
        const TextView wanted = textOfValue(pair.lower->value.get());
        const DWORD flags = flagsOfValues(!texts_.ignoresCase());
        // Depends on the enum order again: kinds up to `likeNone` use wildcards, later ones
        // prefixes. The qualified name is needed because `using enum` makes the plain `startsWith`
        // an enumerator here.
        return kind_ <= likeNone ? matchWildcard(textOfValue(value), wanted, flags)
                                 : varnock::startsWith(textOfValue(value), wanted, flags);
    };
    // A positive kind needs a match and a negative one needs none. With `notInValues` 3 and 7, the
    // value 7 matches and fails, while 5 matches nothing and passes. With an empty list, a
    // positive kind rejects the value and a negative one accepts it.
    return std::ranges::any_of(intervalsOfPairs(std::move(pairs.bounds_)), matches) == isPositiveKind();
}

// --- Normalising

bool FieldRangeSet::normaliseCondition() {
    using enum ConditionKind;
    if (!isRangeKind()) return false;
    if (holdsPairs(kind_)) return true;
    ValueIntervals intervals;
    for (RangeBound& bound : bounds_) {
        // The kind overrides whatever flag the bound carried. So `equal` 5 becomes the pair 5 to
        // 5, both inclusive, and `less` 5 becomes an open lower end with 5 exclusive. `kind_` may
        // change only after this loop, which reads it for each bound.
        if (bound) bound->inclusive = kind_ != less && kind_ != greater;
        const bool isUpperOnly = kind_ == less || kind_ == lessOrEqual;
        const bool isLowerOnly = kind_ == greater || kind_ == greaterOrEqual;
        intervals.push_back({isUpperOnly ? std::nullopt : bound, isLowerOnly ? std::nullopt : bound});
    }
    bounds_ = pairsOfIntervals(std::move(intervals));
    kind_ = kind_ == inValues      ? inRanges
            : kind_ == notInValues ? notInRanges
            : kind_ == notEqual    ? notInRange
                                   : inRange;
    return true;
}

void FieldRangeSet::sortBounds() {
    if (kind_ == ConditionKind::inValues || kind_ == ConditionKind::notInValues) {
        std::ranges::stable_sort(bounds_, [this](const RangeBound& a, const RangeBound& b) {
            // Empty bounds come first, and bounds that don't compare as less either way keep their
            // order.
            return b && (!a || a->isLessThan(*b, texts_));
        });
    } else if (holdsPairs(kind_)) {
        // Pairs are sorted as whole intervals, since sorting single bounds would separate a lower
        // bound from its upper one.
        ValueIntervals intervals = intervalsOfPairs(std::move(bounds_));
        IntervalArithmetic(texts_).sort(intervals);
        bounds_ = pairsOfIntervals(std::move(intervals));
    }
}

void FieldRangeSet::makeDateBoundsHalfOpen() {
    if (!normaliseCondition()) return;
    for (std::size_t i = 0; i < bounds_.size(); ++i) {
        RangeBound& bound = bounds_[i];
        const bool isLower = i % 2 == 0;
        // Even positions are lower bounds and should be inclusive, odd ones upper bounds and
        // should be exclusive. References to columns are skipped too, as their type is string.
        if (!bound || bound->type != ValueType::date || !bound->value || bound->inclusive == isLower)
            continue;
        const auto day = readStored<LONG>(bound->value.get());
        // The last representable day has no successor, so its bound stays as it is.
        if (day == std::numeric_limits<LONG>::max()) continue;
        // Adding a day is right at both ends: days 10 to 12 inclusive become 10 inclusive to 13
        // exclusive, and an exclusive lower bound of 10 becomes an inclusive 11.
        const LONG next = day + 1;
        bound = BoundValue(ValueType::date, &next, isLower);
    }
}

// --- Combining conditions by AND and OR

bool FieldRangeSet::joinField(const FieldRangeSet& other) {
    if (!field_) {
        field_ = other.field_;
        texts_ = other.texts_;
    }
    return !other.field_ || other.field_ == field_;
}

void FieldRangeSet::append(ConditionKind kind, FieldRangeSet& other) {
    kind_ = kind;
    std::ranges::move(other.bounds_, std::back_inserter(bounds_));
}

void FieldRangeSet::widen() {
    kind_ = ConditionKind::unrestricted;
    bounds_.clear();
}

bool FieldRangeSet::intersect(FieldRangeSet other, bool chooseMoreSelective, OnFailure onFailure) {
    using enum ConditionKind;
    // A mismatch of fields returns false without widening, even with `OnFailure::widen`.
    if (!joinField(other)) return false;
    const bool isReplaced =
        kind_ == none || (chooseMoreSelective && selectivityOf(other.kind_) > selectivityOf(kind_));
    if (isReplaced) {
        bounds_.clear();
        append(other.kind_, other);
        return true;
    }
    // The other condition is no more selective at this point, so a set of known selectivity stays
    // as it is. If neither has a known selectivity, they are still combined below.
    if (other.kind_ == none || (chooseMoreSelective && selectivityOf(kind_) > 0)) return true;
    if (isOneOf(kind_, {notLike, likeNone}) && other.kind_ == notLike) {
        append(likeNone, other);
    } else if (isOneOf(kind_, {notStartsWith, startsWithNone}) && other.kind_ == notStartsWith) {
        append(startsWithNone, other);
    } else if (!intersectRanges(std::move(other))) {
        if (onFailure == OnFailure::widen) widen();
        return false;
    }
    return true;
}

bool FieldRangeSet::intersectRanges(FieldRangeSet other) {
    using enum ConditionKind;
    if (!field_ || field_->valueType() == ValueType::time || hasFieldReference() || other.hasFieldReference())
        return false;
    // Working on a copy keeps this set unchanged on every failing path, which `OnFailure::keep`
    // relies on.
    FieldRangeSet own = *this;
    if (!own.normaliseCondition() || !other.normaliseCondition()) return false;

    const IntervalArithmetic arithmetic(texts_);
    const auto valuesOf = [&](FieldRangeSet& set) {
        ValueIntervals named = arithmetic.merge(intervalsOfPairs(std::move(set.bounds_)));
        // Negative kinds name the excluded values, so their complement gives the values that pass.
        return set.isPositiveKind() ? named : arithmetic.complement(named);
    };
    const bool bothExclude = !own.isPositiveKind() && !other.isPositiveKind();
    ValueIntervals result = arithmetic.intersect(valuesOf(own), valuesOf(other));
    // Contradictory conditions, such as `equal` 3 and `equal` 5, also count as a failure, and the
    // caller then widens or keeps the set.
    if (result.empty()) return false;
    // Two exclusions are turned back into an exclusion. `notEqual` 3 and `notEqual` 7 leave three
    // intervals, whose complement is 3 to 3 and 7 to 7, stored as `notInRanges`.
    if (bothExclude) result = arithmetic.complement(result);
    if (result.empty()) return false;
    kind_ = bothExclude ? (result.size() > 1 ? notInRanges : notInRange)
                        : (result.size() > 1 ? inRanges : inRange);
    bounds_ = pairsOfIntervals(std::move(result));
    return true;
}

bool FieldRangeSet::unite(FieldRangeSet other, OnFailure onFailure) {
    if (!joinField(other)) return false;
    if (kind_ == ConditionKind::none) {
        append(other.kind_, other);
    } else if (other.kind_ != ConditionKind::none && !uniteLists(other) && !uniteHalfLines(other)) {
        if (onFailure == OnFailure::keep) return false;
        widen();
    }
    return true;
}

bool FieldRangeSet::uniteLists(FieldRangeSet& other) {
    using enum ConditionKind;
    const auto both = [&](std::initializer_list<ConditionKind> kinds) {
        return isOneOf(kind_, kinds) && isOneOf(other.kind_, kinds);
    };
    if (both({equal, inValues})) {
        append(inValues, other);
    } else if (both({equal, inValues, inRange, inRanges})) {
        // Both sides must hold pairs before their bounds are joined. `equal` 5 with the range 8 to
        // 9 gives 5, 5, 8, 9. Overlapping ranges aren't merged here.
        normaliseCondition();
        other.normaliseCondition();
        append(inRanges, other);
    } else if (isOneOf(kind_, {like, likeAny}) && other.kind_ == like) {
        append(likeAny, other);
    } else if (isOneOf(kind_, {startsWith, startsWithAny}) && other.kind_ == startsWith) {
        append(startsWithAny, other);
    } else {
        return false;
    }
    return true;
}

// Combines "below one value" and "above another" into "not between them".
bool FieldRangeSet::uniteHalfLines(const FieldRangeSet& other) {
    using enum ConditionKind;
    const bool isBelow = isOneOf(kind_, {less, lessOrEqual});
    const FieldRangeSet& below = isBelow ? *this : other;
    const FieldRangeSet& above = isBelow ? other : *this;
    if (!isOneOf(below.kind_, {less, lessOrEqual}) || !isOneOf(above.kind_, {greater, greaterOrEqual}))
        return false;
    // These are copies, because one of the two sources is this set, which is overwritten at the
    // end.
    RangeBound lower = below.getBound(0);
    RangeBound upper = above.getBound(0);
    if (!lower || !upper || lower->otherField || upper->otherField) return false;
    // The excluded range takes in an end exactly when the comparison left it out: `less` 3 or
    // `greaterOrEqual` 7 excludes 3 inclusive to 7 exclusive.
    lower->inclusive = below.kind_ == less;
    upper->inclusive = above.kind_ == greater;
    // `less` 5 or `greater` 5 leaves out just 5, so equal bounds are valid here. Otherwise the
    // lower must be below the upper: `less` 7 or `greater` 3 leaves no gap, so there is no range
    // to exclude.
    const bool leavesOneOut = lower->inclusive && upper->inclusive && lower->isEqual(*upper, texts_);
    if (!leavesOneOut && !lower->isLessThan(*upper, texts_)) return false;
    kind_ = notInRange;
    bounds_ = {std::move(lower), std::move(upper)};
    return true;
}

}  // namespace varnock
