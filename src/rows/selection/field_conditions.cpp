// Turns comparisons with a formula's constants into conditions with values of the field's own type.
#include <algorithm>
#include <cmath>

#include "fields/definitions/field_definition.h"
#include "fields/manager/field_manager_base.h"
#include "formula/evaluator/comparison.h"
#include "formula/evaluator/stored_values.h"
#include "foundation/dates/day_numbers.h"
#include "platform/base/exact_number.h"
#include "rows/selection/condition_tree.h"
#include "rows/selection/intervals.h"
#include "rows/selection/symbolic_value.h"

namespace varnock {

namespace {

using Comparison = SymbolicValue::Comparison;
using ValueKind = SymbolicValue::Kind;

// Converts one comparison to intervals: values inside them pass or, if the comparison is negated, are
// rejected. A bound that can't be converted is left open. This may let more values pass, but must not reject
// more.
class LeafConverter {
public:
    explicit LeafConverter(const SymbolicValue& comparison)
        : field_(*comparison.operands[0].field),
          right_(comparison.operands[1]),
          comparison_(comparison.comparison),
          negated_(comparison.negated),
          isPrefix_(comparison.operands[0].kind == ValueKind::leadingCharacters),
          exact_(!isPrefix_) {}

    // Returns empty if the comparison can't be converted.
    std::optional<SelectionNode> convert() {
        const bool isOrder = comparison_ == Comparison::less || comparison_ == Comparison::greater;
        std::optional<FieldRangeSet> condition = isOrder ? convertOrder() : convertMatch();
        if (!condition || condition->kind() == ConditionKind::unrestricted) return std::nullopt;
        condition->sortBounds();
        SelectionNode node = SelectionNode::of(std::move(*condition), exact_);
        return negated_ || right_.kind != ValueKind::list ? std::move(node) : withoutNulls(std::move(node));
    }

private:
    bool isPattern() const {
        return comparison_ == Comparison::like || comparison_ == Comparison::startsWith;
    }
    // Adds the condition that the fields in a list aren't null: a null ends the formula, even if another
    // value of the list matches.
    SelectionNode withoutNulls(SelectionNode matches) const {
        SelectionNode guarded{SelectionNode::Kind::allOf, {}, {}};
        for (const SymbolicValue& element : right_.operands) {
            if (element.kind == ValueKind::field)
                guarded.children.push_back(SelectionNode::of({*element.field, ConditionKind::isNotNull}));
        }
        if (guarded.children.empty()) return matches;
        guarded.exact = matches.exact;
        guarded.children.push_back(std::move(matches));
        return guarded;
    }
    // Whether the field's values have a time. In the database, it may include fractions of a second, which
    // the report drops.
    bool hasSeconds() const {
        return field_.valueType() == ValueType::time || field_.valueType() == ValueType::dateTime;
    }

    RangeBound constantBound(FLValue value, bool inclusive) const {
        const ValueType type = field_.valueType();
        if (isNumericType(type) ? !value.isNumeric() : value.kind() != kindOfValues(type))
            return std::nullopt;
        // Converts only ASCII prefixes, because other texts may sort before their own beginning. A Thai
        // vowel, for example, sorts after the consonant that follows it.
        const auto isAscii = [](char16_t c) { return c < 0x80; };
        if (isPrefix_ && !std::ranges::all_of(value.text().view(), isAscii)) return std::nullopt;
        if (value.isNumeric()) {
            if (!std::isfinite(value.engineNumber())) return std::nullopt;
        } else if (type == ValueType::string && !isPattern()) {
            value.text().trimRight();
        } else if (isMissingMoment(value)) {
            return std::nullopt;
        }
        std::vector<BYTE> stored;
        if (storeValue(type, value, stored)) return std::nullopt;
        return BoundValue(type, stored.data(), inclusive);
    }

    static FLValueKind kindOfValues(ValueType type) {
        switch (type) {
            case ValueType::boolean:
                return FLValueKind::boolean;
            case ValueType::date:
                return FLValueKind::date;
            case ValueType::time:
                return FLValueKind::time;
            case ValueType::dateTime:
                return FLValueKind::dateTime;
            default:
                return FLValueKind::string;
        }
    }

    // Whether the date or time is missing or out of range, so that no database has a value for it.
    static bool isMissingMoment(const FLValue& value) {
        const bool hasDay = value.kind() == FLValueKind::date || value.kind() == FLValueKind::dateTime;
        const bool hasTime = value.kind() == FLValueKind::time || value.kind() == FLValueKind::dateTime;
        return (hasDay && value.day() < 0) ||
               (hasTime && (value.seconds() < 0 || value.seconds() >= secondsPerDay));
    }

    // Returns the bound for a column of whole numbers: the nearest whole number inside the range, or the
    // type's limit if the bound is beyond it.
    RangeBound integerBound(double engineNumber, bool isLower, bool inclusive) const {
        const ValueType type = field_.valueType();
        const bool isSigned =
            type == ValueType::int8s || type == ValueType::int16s || type == ValueType::int32s;
        const double count = std::ldexp(1, static_cast<int>(8 * storedLength(type)));
        const double least = isSigned ? -count / 2 : 0;
        const double greatest = least + count - 1;
        const double plain = comparedNumber(engineNumber / 100);
        double integer = isLower ? std::ceil(plain) : std::floor(plain);
        inclusive = inclusive || integer != plain;
        if (integer < least || integer > greatest) {
            inclusive = isLower == (integer < least);
            integer = std::clamp(integer, least, greatest);
        }
        return constantBound(FLValue::number(integer * 100), inclusive);
    }

    // Converts a constant to a bound. Bounds of times are whole seconds; a lower one is included, an upper
    // one excluded.
    RangeBound bound(const FLValue& value, bool isLower, bool inclusive) {
        const bool isInteger =
            isIntegerType(field_.valueType()) && value.isNumeric() && std::isfinite(value.engineNumber());
        RangeBound made = isInteger ? integerBound(value.engineNumber(), isLower, inclusive)
                                    : constantBound(value, inclusive);
        if (field_.valueType() == ValueType::date && value.kind() == FLValueKind::dateTime &&
            !isMissingMoment(value)) {
            // Uses the day of the date-time as the bound. The field's dates count as midnight, so if the
            // date-time is later, that day itself is below the bound.
            made = constantBound(FLValue::date(value.day()), value.seconds() > 0 ? !isLower : inclusive);
        }
        if (made && hasSeconds() && inclusive != isLower) {
            const LONG seconds = value.seconds() + 1;
            if (value.kind() == FLValueKind::time) {
                // Leaves the upper bound open, because no time is after the last second.
                if (seconds == secondsPerDay && !isLower) return std::nullopt;
                made = constantBound(FLValue::time(seconds), isLower);
            } else {
                const LONG day = static_cast<LONG>(std::int64_t{value.day()} + seconds / secondsPerDay);
                made = constantBound(FLValue::dateTime(day, seconds % secondsPerDay), isLower);
            }
        }
        if (!made) exact_ = false;
        return made;
    }

    RangeBound bound(const SymbolicValue& value, bool isLower, bool inclusive) {
        if (value.kind == ValueKind::constant) return bound(value.constant, isLower, inclusive);
        const bool isOtherField = value.kind == ValueKind::field && !value.negated && !isPrefix_ &&
                                  kindOfValues(value.field->valueType()) == kindOfValues(field_.valueType());
        // Drops the bound if it is another column of times and included in the range: times that are equal in
        // the report may differ by fractions of a second in the database.
        RangeBound made = isOtherField && !(hasSeconds() && inclusive)
                              ? BoundValue::referringTo(*value.field, inclusive)
                              : std::nullopt;
        if (!made || hasSeconds()) exact_ = false;
        return made;
    }

    // Returns the range with the lower bound first, because formulas accept both orders.
    FLRange ordered(FLRange range) const {
        const ReportInterface* report = field_.owner() ? field_.owner()->getReport() : nullptr;
        bool isReversed = false;
        if (!(range.flags & (rangeFlag::noLower | rangeFlag::noUpper)) && !range.ordered) {
            compareValues(range.lower, FLComparison::greater, range.upper, isReversed,
                          !report || !TextOrder(*report).ignoresCase());
        }
        if (!isReversed) return range;
        std::swap(range.lower, range.upper);
        const bool includesOne =
            (range.flags & rangeFlag::closed) != 0 && (range.flags & rangeFlag::closed) != rangeFlag::closed;
        if (includesOne) range.flags ^= rangeFlag::closed;
        return range;
    }

    ValueInterval intervalOf(const SymbolicValue& element) {
        if (!element.isConstant(FLValueKind::range))
            return {bound(element, true, true), bound(element, false, true)};
        const FLRange range = ordered(element.constant.asRange());
        ValueInterval interval;
        if (!(range.flags & rangeFlag::noLower))
            interval.lower = bound(range.lower, true, range.flags & rangeFlag::lowerIncluded);
        if (!(range.flags & rangeFlag::noUpper))
            interval.upper = bound(range.upper, false, range.flags & rangeFlag::upperIncluded);
        return interval;
    }

    std::optional<FieldRangeSet> convertOrder() {
        const bool isLess = comparison_ == Comparison::less;
        const bool isLower = isLess == negated_;
        // Doesn't convert "less" and "greater" for the first characters of a text, because they may end with
        // half an emoji: the half sorts after all letters, but the whole emoji before them.
        if (isPrefix_) return std::nullopt;
        RangeBound made;
        if (right_.isConstant(FLValueKind::range)) {
            const FLRange range = ordered(right_.constant.asRange());
            if (range.flags & (isLess ? rangeFlag::noLower : rangeFlag::noUpper)) return std::nullopt;
            const bool isInRange =
                range.flags & (isLess ? rangeFlag::lowerIncluded : rangeFlag::upperIncluded);
            made = bound(isLess ? range.lower : range.upper, isLower, isInRange == negated_);
        } else {
            made = bound(right_, isLower, negated_);
        }
        return FieldRangeSet::between(field_, isLower ? made : std::nullopt, isLower ? std::nullopt : made);
    }

    std::optional<FieldRangeSet> convertMatch() {
        const bool isList = right_.kind == ValueKind::list;
        ValueIntervals intervals;
        for (const SymbolicValue& element : isList ? std::span(right_.operands) : std::span(&right_, 1)) {
            if (isPattern() && !element.isConstant(FLValueKind::string)) return std::nullopt;
            ValueInterval interval = intervalOf(element);
            if (isPrefix_ && !interval.upper) return std::nullopt;
            // If the formula compares only the first characters of a text, keeps only the lower bound: "Tea"
            // begins with "Te" but sorts after it, and so may be above the upper bound.
            if (isPrefix_) interval.upper.reset();
            if (!interval.lower && !interval.upper) return std::nullopt;
            intervals.push_back(std::move(interval));
        }
        if (intervals.empty() || (negated_ && !exact_)) return std::nullopt;
        if (!isList && !isPattern())
            return FieldRangeSet::between(field_, intervals[0].lower, intervals[0].upper, !negated_);
        return FieldRangeSet(field_, kindOfMatch(isList), pairsOfIntervals(std::move(intervals)));
    }

    ConditionKind kindOfMatch(bool isList) const {
        using enum ConditionKind;
        if (comparison_ == Comparison::like)
            return isList ? (negated_ ? likeNone : likeAny) : (negated_ ? notLike : like);
        if (comparison_ == Comparison::equal) return negated_ ? notInRanges : inRanges;
        return isList ? (negated_ ? startsWithNone : startsWithAny) : (negated_ ? notStartsWith : startsWith);
    }

    RDFieldDefinition& field_;
    const SymbolicValue& right_;
    Comparison comparison_;
    bool negated_;
    bool isPrefix_;
    bool exact_;
};

std::optional<SelectionNode> convertLeaf(const SymbolicValue& value) {
    if (value.kind == ValueKind::comparison) return LeafConverter(value).convert();
    if (value.kind == ValueKind::isNull) {
        return SelectionNode::of(
            {*value.field, value.negated ? ConditionKind::isNotNull : ConditionKind::isNull});
    }
    if (value.kind == ValueKind::field && value.field->valueType() == ValueType::boolean) {
        const WORD truth = !value.negated;
        const BoundValue bound(ValueType::boolean, &truth);
        return SelectionNode::of(FieldRangeSet::between(*value.field, bound, bound));
    }
    if (!value.isConstant(FLValueKind::boolean)) return std::nullopt;
    return SelectionNode{
        value.constant.truth() ? SelectionNode::Kind::alwaysTrue : SelectionNode::Kind::alwaysFalse, {}, {}};
}

using Fields = std::vector<RDFieldDefinition*>;

// Returns the fields that a condition compares. If one of them is null, the condition is undecided.
Fields fieldsToCompare(const SelectionNode& node) {
    Fields fields;
    const ConditionKind kind = node.condition.kind();
    if (node.kind == SelectionNode::Kind::condition && kind != ConditionKind::isNull &&
        kind != ConditionKind::isNotNull) {
        fields.push_back(node.condition.field());
        for (const RangeBound& bound : node.condition.bounds()) {
            if (bound && bound->otherField) fields.push_back(bound->otherField);
        }
    }
    for (const SelectionNode& child : node.children)
        std::ranges::copy(fieldsToCompare(child), std::back_inserter(fields));
    return fields;
}

// Whether all records that pass have a value in the field.
bool needsValueOf(const SelectionNode& node, const RDFieldDefinition* field) {
    const auto childNeeds = [field](const SelectionNode& child) { return needsValueOf(child, field); };
    switch (node.kind) {
        case SelectionNode::Kind::allOf:
            return std::ranges::any_of(node.children, childNeeds);
        case SelectionNode::Kind::anyOf:
            return std::ranges::all_of(node.children, childNeeds);
        case SelectionNode::Kind::condition: {
            if (node.condition.kind() == ConditionKind::isNotNull) return node.condition.field() == field;
            const Fields compared = fieldsToCompare(node);
            return std::ranges::find(compared, field) != compared.end();
        }
        default:
            // The result for a dropped node doesn't matter, because the formula is evaluated for each record
            // anyway.
            return node.kind != SelectionNode::Kind::alwaysTrue;
    }
}

// Converts an OR. A null field ends the whole formula, but a database still tests the next parts of the OR.
// So that both agree, the next parts also require that the field isn't null.
SelectionNode anyOfConditions(const SymbolicValue& selection, bool& exact) {
    SelectionNode junction{SelectionNode::Kind::anyOf, {}, {}};
    Fields asked;
    Fields perhapsAsked;
    for (const SymbolicValue& operand : selection.operands) {
        SelectionNode node = conditionsOf(operand, exact);
        const auto isNeeded = [&](const RDFieldDefinition* field) { return needsValueOf(node, field); };
        if (!std::ranges::all_of(perhapsAsked, isNeeded)) exact = false;
        SelectionNode guarded{SelectionNode::Kind::allOf, {}, {}};
        for (RDFieldDefinition* field : asked) {
            if (!isNeeded(field))
                guarded.children.push_back(SelectionNode::of({*field, ConditionKind::isNotNull}));
        }
        // An AND or OR may be decided before all of its fields are read.
        const bool isJunction = operand.kind == ValueKind::anyOf || operand.kind == ValueKind::allOf;
        Fields& fields = isJunction ? perhapsAsked : asked;
        for (RDFieldDefinition* field : fieldsToCompare(node)) {
            if (std::ranges::find(fields, field) == fields.end()) fields.push_back(field);
        }
        guarded.children.push_back(std::move(node));
        junction.children.push_back(guarded.children.size() > 1 ? std::move(guarded)
                                                                : std::move(guarded.children.front()));
    }
    return junction;
}

}  // namespace

SelectionNode conditionsOf(const SymbolicValue& selection, bool& exact) {
    if (selection.kind == ValueKind::anyOf) return anyOfConditions(selection, exact);
    if (selection.kind == ValueKind::allOf) {
        SelectionNode junction{SelectionNode::Kind::allOf, {}, {}};
        for (const SymbolicValue& operand : selection.operands)
            junction.children.push_back(conditionsOf(operand, exact));
        return junction;
    }
    std::optional<SelectionNode> leaf = convertLeaf(selection);
    if (!leaf || !leaf->exact) exact = false;
    return leaf ? std::move(*leaf) : SelectionNode();
}

}  // namespace varnock
