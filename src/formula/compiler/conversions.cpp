/*
 * Changes the type of a value in the parse tree by putting conversion nodes above it, and picks
 * the error if that is impossible. The single conversions each change one aspect of a type: its
 * base, whether it is a range, or whether it is an array. `convertToType` chains them to reach an
 * exact type. `areRelated` and `unifiedType` work on type codes alone and leave the tree
 * untouched, so a common type can be worked out before any node is converted.
 */
#include "formula/compiler/conversions.h"

#include <algorithm>
#include <array>

#include "formula/compiler/compiler_errors.h"

namespace varnock {

namespace {

// Replaces the value by a new node that owns it. The positions are read first because `value` is
// empty after the move. The new node covers the same text as the old one, so later errors still
// point to the original value.
void wrap(FLParseNode::Ptr& value, FLNodeKind kind, FLType::Code type) {
    const LONG start = value->start;
    const LONG end = value->end;
    value = FLParseNode::operation(kind, std::move(value), nullptr, start, end);
    value->type = type;
}

}  // namespace

ErrorNumber requiredTypeError(FLType::Code type) noexcept {
    // Indexed by the type code, so the order must match `FLType::Code`: code 3 gives 29187. Codes
    // from 30 on have no entry and give `badTree`.
    static constexpr std::array<WORD, 30> numbers = {29238, 29185, 29186, 29187, 29188, 29244, 29245, 29189,
                                                     29238, 29191, 29192, 29193, 29246, 29247, 29249, 29194,
                                                     29195, 29196, 29197, 29250, 29251, 29198, 29194, 29195,
                                                     29197, 29250, 29251, 29198, 29199, 29199};
    const auto index = static_cast<std::size_t>(type);
    return index < numbers.size() ? ErrorNumber(numbers[index]) : compilerErrors::badTree;
}

// If a number is wanted, a `numberArray` gives `subscriptRequired`, since one element would fit. A
// `numberRangeArray` doesn't, because its elements are ranges, and gives the error for the wanted
// type.
ErrorNumber wrongTypeError(FLType::Code have, FLType::Code wanted) noexcept {
    const bool lacksSubscript = FLType::isScalar(wanted) && have == FLType::toArrayType(wanted);
    return lacksSubscript ? compilerErrors::subscriptRequired : requiredTypeError(wanted);
}

bool hasCurrencyBase(FLType::Code type) noexcept {
    return FLType::baseOf(type) == FLType::currency;
}

bool hasDateTimeBase(FLType::Code type) noexcept {
    return FLType::baseOf(type) == FLType::dateTime;
}

// Compares bases and ignores ranges and arrays, so `number` and `currencyArray` are related.
bool areRelated(FLType::Code a, FLType::Code b) noexcept {
    return FLType::baseOf(a) == FLType::baseOf(b) || (FLType::isNumeric(a) && FLType::isNumeric(b)) ||
           (FLType::isDateLike(a) && FLType::isDateLike(b));
}

// Widens the running type just as far as the next value demands. With `numberRange` running and
// `currencyArray` next, it becomes `numberRangeArray`, then `currencyRangeArray`. With `currency`
// running and `number` next, it stays `currency`. Unrelated bases aren't detected here, so
// `areRelated` has to be checked separately.
FLType::Code unifiedType(FLType::Code running, FLType::Code next) noexcept {
    if (FLType::isRangeType(next)) running = FLType::toRangeType(running);
    if (FLType::isArray(next)) running = FLType::toArrayType(running);
    const bool becomesCurrency = hasCurrencyBase(next) && FLType::baseOf(running) == FLType::number;
    const bool becomesDateTime = hasDateTimeBase(next) && FLType::baseOf(running) == FLType::date;
    if (!becomesCurrency && !becomesDateTime) return running;
    FLType::Code type = becomesCurrency ? FLType::currency : FLType::dateTime;
    // The new base starts as a scalar, so the range and array forms that `running` has gathered
    // are put back on.
    if (FLType::isRangeType(running)) type = FLType::toRangeType(type);
    return FLType::isArray(running) ? FLType::toArrayType(type) : type;
}

// Keeps the form of the value: each of the four number types has its own node kind and ends as the
// matching currency type. On failure the value is unchanged.
ErrorNumber convertToCurrency(FLParseNode::Ptr& value) {
    switch (value->type) {
        case FLType::currency:
        case FLType::currencyRange:
        case FLType::currencyArray:
        case FLType::currencyRangeArray:
            return errors::none;
        case FLType::number:
            wrap(value, FLNodeKind::toCurrency, FLType::currency);
            return errors::none;
        case FLType::numberRange:
            wrap(value, FLNodeKind::numberRangeToCurrency, FLType::currencyRange);
            return errors::none;
        case FLType::numberArray:
            wrap(value, FLNodeKind::numberArrayToCurrency, FLType::currencyArray);
            return errors::none;
        case FLType::numberRangeArray:
            wrap(value, FLNodeKind::numberRangeArrayToCurrency, FLType::currencyRangeArray);
            return errors::none;
        default:
            return compilerErrors::numberOrCurrencyRequired;
    }
}

// Works like `convertToCurrency`, with dates in place of numbers. A plain `time` has no date to
// start from and fails.
ErrorNumber convertToDateTime(FLParseNode::Ptr& value) {
    switch (value->type) {
        case FLType::dateTime:
        case FLType::dateTimeRange:
        case FLType::dateTimeArray:
        case FLType::dateTimeRangeArray:
            return errors::none;
        case FLType::date:
            wrap(value, FLNodeKind::dateToDateTimeStart, FLType::dateTime);
            return errors::none;
        case FLType::dateRange:
            wrap(value, FLNodeKind::dateRangeToDateTime, FLType::dateTimeRange);
            return errors::none;
        case FLType::dateArray:
            wrap(value, FLNodeKind::dateArrayToDateTime, FLType::dateTimeArray);
            return errors::none;
        case FLType::dateRangeArray:
            wrap(value, FLNodeKind::dateRangeArrayToDateTime, FLType::dateTimeRangeArray);
            return errors::none;
        default:
            return compilerErrors::dateTimeRequired;
    }
}

ErrorNumber convertToRange(FLParseNode::Ptr& value) {
    if (FLType::isRangeType(value->type)) return errors::none;
    const FLType::Code type = FLType::toRangeType(value->type);
    // `none` means that the type has no range form. The test comes before `wrap`, so the value
    // stays as it was.
    if (type == FLType::none) return compilerErrors::numberOrDateRequired;
    wrap(value, FLType::isArray(type) ? FLNodeKind::arrayToRangeArray : FLNodeKind::scalarToRange, type);
    return errors::none;
}

ErrorNumber convertToArray(FLParseNode::Ptr& value) {
    if (FLType::isArray(value->type)) return errors::none;
    if (!FLType::isScalar(value->type) && !FLType::isRangeType(value->type)) {
        return compilerErrors::scalarRequired;
    }
    // Serves ranges as well as scalars: a `numberRange` becomes a `numberRangeArray`.
    wrap(value, FLNodeKind::scalarToArray, FLType::toArrayType(value->type));
    return errors::none;
}

// Each step starts from the type that the previous one left. From `number` to
// `currencyRangeArray`, the value becomes `numberRange`, `currencyRange` and then
// `currencyRangeArray`. Number to currency and date to date-time work in this direction alone.
// After a failure the value may already have new nodes above it, so it can't be taken as
// unchanged.
ErrorNumber convertToType(FLParseNode::Ptr& value, FLType::Code type) {
    const bool isConvertible = FLType::baseOf(value->type) == FLType::baseOf(type) ||
                               (hasCurrencyBase(type) && FLType::isNumeric(value->type)) ||
                               (hasDateTimeBase(type) && FLType::isDateLike(value->type));
    if (isConvertible && value->type != type) {
        ErrorNumber error;
        if (FLType::isRangeType(type)) error = convertToRange(value);
        if (!error && hasCurrencyBase(type)) error = convertToCurrency(value);
        if (!error && hasDateTimeBase(type)) error = convertToDateTime(value);
        if (!error && FLType::isArray(type)) error = convertToArray(value);
        if (error) return error;
    }
    // Catches what no step can undo, such as an array where a scalar is wanted: a `numberArray`
    // for `number` passes through all the steps unchanged and gives `subscriptRequired`.
    return value->type == type ? errors::none : wrongTypeError(value->type, type);
}

}  // namespace varnock
