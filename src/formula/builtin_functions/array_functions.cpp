// Functions for statistics of arrays, and for the bounds of ranges.
#include <algorithm>
#include <cmath>
#include <type_traits>

#include "formula/builtin_functions/function_table.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/evaluator/comparison.h"
#include "formula/evaluator/evaluator.h"
#include "platform/base/moments.h"

namespace varnock {

namespace {

enum class Statistic { sum, average, standardDeviation, variance };

// Reads the array once, with an accumulator chosen at compile time: a plain sum for sum and
// average, moments for the other two. The kind of the first element decides whether the result can
// be a currency.
template <Statistic statistic, bool ofPopulation = false>
bool compute(FLFunctionCall& call) {
    const std::vector<FLValue>& elements = call.argument(0).asArray().elements;
    const bool isCurrency = !elements.empty() && elements.front().kind() == FLValueKind::currency;
    const auto count = static_cast<double>(elements.size());
    constexpr bool isPlain = statistic == Statistic::sum || statistic == Statistic::average;
    std::conditional_t<isPlain, DecimalSum, MomentsSum> total;
    for (const FLValue& element : elements) {
        if (!element.isNumeric()) return call.fail(evaluationErrors::badCode);
        total.add(element.engineNumber());
    }
    // Remains the answer for an empty array and, for variance and deviation, for a single element,
    // which would otherwise divide by count - 1 = 0.
    double result = 0;
    if constexpr (isPlain) {
        result = total.value();
        if (statistic == Statistic::average && !elements.empty()) result /= count;
    } else if (count > 1) {
        const double variance = total.result().squaresX / (ofPopulation ? count : count - 1);
        // Elements are values times 100, so their variance is 10000 times too large for a value
        // and 100 times for an engine number. The values 1 and 3 come as 100 and 300: the sample
        // variance 20000 becomes 200, which stands for 2, and the root 141.4 already stands for
        // 1.414.
        result = statistic == Statistic::variance ? variance / 100 : std::sqrt(variance);
    }
    if (!std::isfinite(result)) return call.fail(evaluationErrors::numericOverflow);
    // A variance is in squared units, so it is a plain number even for currencies.
    const bool keepsKind = statistic != Statistic::variance;
    return call.result(isCurrency && keepsKind ? FLValue::currency(result) : FLValue::number(result));
}

// Returns the greatest or smallest element of an array, or the upper or lower bound of a range. An open side
// of a range has the default value of its type, such as 0.
template <bool greatest>
bool extreme(FLFunctionCall& call) {
    FLValue& collection = call.argument(0);
    // A range passed directly skips the search and goes straight to the bound below.
    const FLValue* found = &collection;
    if (collection.kind() == FLValueKind::array) {
        const std::vector<FLValue>& elements = collection.asArray().elements;
        if (elements.empty()) return call.fail(evaluationErrors::arraySize);
        found = &elements.front();
        for (const FLValue& element : elements) {
            bool isBetter = false;
            const FLComparison code = greatest ? FLComparison::greater : FLComparison::less;
            // The comparison is strict, so the earliest of equal elements is kept. Elements that
            // can't be compared make the whole call fail.
            if (!compareValues(element, code, *found, isBetter, call.evaluator().isCaseSensitive())) {
                return call.fail(evaluationErrors::badCode);
            }
            if (isBetter) found = &element;
        }
    }
    // Works on a copy, so that ordering the range leaves the argument as it was. An element found
    // in an array of ranges is also reduced to its bound here.
    FLValue value = *found;
    if (value.kind() == FLValueKind::range) {
        orderRange(value.asRange());
        // Taken out into a variable of its own first, because the bound is part of the range that
        // the assignment to `value` replaces.
        FLValue bound = greatest ? value.asRange().upper : value.asRange().lower;
        value = std::move(bound);
    }
    return call.result(std::move(value));
}

// Counts the days of a date range, or the seconds of a time range, which may pass midnight.
bool countRange(FLFunctionCall& call) {
    const FLRange& range = call.argument(0).asRange();
    const bool ofTimes = range.elementKind == FLValueKind::time;
    if (!ofTimes && range.elementKind != FLValueKind::date) return call.fail(evaluationErrors::badCode);
    // An open side leaves nothing to count to, so the answer is 0.
    if (range.flags & (rangeFlag::noLower | rangeFlag::noUpper)) return call.quantityResult(0);
    double count = ofTimes ? double(range.upper.seconds()) - range.lower.seconds()
                           : double(range.upper.day()) - range.lower.day();
    // From 23:00:00 to 01:00:00 the difference is 3600 - 82800 = -79200, and adding a day makes it
    // 7200.
    if (ofTimes && count < 0) count += 86400;
    // Counts both ends first, then takes off each one that is excluded. Days 10 to 12 give 3 with
    // both ends and 1 without. A single day with both ends excluded comes to -1, which the maximum
    // below raises to 0, as it does for dates in reverse order.
    ++count;
    if (!(range.flags & rangeFlag::lowerIncluded)) --count;
    if (!(range.flags & rangeFlag::upperIncluded)) --count;
    return call.quantityResult(std::max(count, 0.0));
}

bool countElements(FLFunctionCall& call) {
    if (call.argument(0).kind() == FLValueKind::range) return countRange(call);
    return call.quantityResult(static_cast<double>(call.argument(0).asArray().elements.size()));
}

bool countDistinct(FLFunctionCall& call) {
    if (call.argument(0).kind() == FLValueKind::range) return countRange(call);
    const bool caseSensitive = call.evaluator().isCaseSensitive();
    // Points into the argument's array, which must stay unchanged meanwhile. Each element is
    // compared with the distinct ones so far, so the time can grow with the square of the size.
    std::vector<const FLValue*> distinct;
    for (const FLValue& element : call.argument(0).asArray().elements) {
        const bool isKnown = std::ranges::any_of(distinct, [&](const FLValue* other) {
            bool isEqual = false;
            // A failed comparison counts as unequal, so elements that can't be compared are
            // counted separately instead of failing the call.
            return compareValues(element, FLComparison::equal, *other, isEqual, caseSensitive) && isEqual;
        });
        if (!isKnown) distinct.push_back(&element);
    }
    return call.quantityResult(static_cast<double>(distinct.size()));
}

bool upperBound(FLFunctionCall& call) {
    return call.quantityResult(static_cast<double>(call.argument(0).asArray().elements.size()));
}

// `missing` is the flag of an open side. In an array every range must have the bound, and an empty
// array gives true.
template <BYTE missing>
bool hasBound(FLFunctionCall& call) {
    const auto has = [](const FLValue& range) { return !(range.asRange().flags & missing); };
    const FLValue& argument = call.argument(0);
    if (argument.kind() != FLValueKind::array) return call.result(FLValue::boolean(has(argument)));
    return call.result(FLValue::boolean(std::ranges::all_of(argument.asArray().elements, has)));
}

// Whether a range includes its lower or upper bound. For an array, checks the range that begins first or ends
// last.
template <bool lower>
bool includesBound(FLFunctionCall& call) {
    const FLValue& argument = call.argument(0);
    const FLValue* range = &argument;
    if (argument.kind() == FLValueKind::array) {
        const std::vector<FLValue>& ranges = argument.asArray().elements;
        // There is no range to choose from, so an empty array gets a fixed answer rather than an
        // error.
        if (ranges.empty()) return call.result(FLValue::boolean(true));
        range = &ranges.front();
        for (const FLValue& other : ranges) {
            bool isFurther = false;
            const FLComparison code = lower ? FLComparison::less : FLComparison::greater;
            if (!compareValues(other, code, *range, isFurther, call.evaluator().isCaseSensitive())) {
                return call.fail(evaluationErrors::badCode);
            }
            if (isFurther) range = &other;
        }
    }
    // Ordered as a copy, because the bounds and their flags must be in order before the lower and
    // upper side are told apart, and the argument should stay as it is.
    FLRange ordered = range->asRange();
    orderRange(ordered);
    const BYTE missing = lower ? rangeFlag::noLower : rangeFlag::noUpper;
    const BYTE included = lower ? rangeFlag::lowerIncluded : rangeFlag::upperIncluded;
    // An open side has no bound to include, so its flag overrides the one for inclusion.
    return call.result(FLValue::boolean(!(ordered.flags & missing) && (ordered.flags & included)));
}

constexpr FunctionEntry arrayTable[] = {
#define FUNCTION_FAMILY ARRAY_FUNCTIONS
#include "formula/builtin_functions/family_bodies.inc"
};

}  // namespace

// The span may be kept for the whole run, because the table has static storage.
std::span<const FunctionEntry> arrayFunctions() {
    return arrayTable;
}

}  // namespace varnock
