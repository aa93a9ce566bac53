/*
 * Answers every question about a summary operation from one constant table: its formula functions,
 * its extra argument, and the type of its result. The public functions pass the operation to
 * `find`, which uses its number as the row index, and then read that row. If there is no row, they
 * fall back to a neutral answer: false, an empty text or the unchanged input shape. Apart from the
 * table there is no shared state, so the functions can be called in any order.
 */
#include "fields/definitions/summary_operations.h"

#include <iterator>

#include "foundation/text/message_texts.h"

namespace varnock {

namespace {

// The messages follow the order of `QVSummaryType`. The last operation, 18, uses 22155 + 18 =
// 22173, directly below `percentageMessage`, so a further operation at the end would run into that
// id.
constexpr LONG firstDisplayMessage = 22155;
constexpr LONG percentageMessage = 22174;

enum class Result : BYTE {
    number,
    amount,  // currency if the field has that type, else a number
    value,   // as `amount`, but values other than numbers keep their type
    count
};
enum class Needs : BYTE { nothing, secondField, parameter };

// The texts are the beginnings of calls, including the open parenthesis. An empty `percentage`
// means that there is no such function.
struct Operation {
    TextView function;
    TextView percentage;
    Result result;
    Needs needs = Needs::nothing;
};

// Row n describes the operation with number n, so the rows must stay in the order of
// `QVSummaryType`; a row inserted in the middle would shift the meaning of all later operations.
constexpr Operation operations[]{
    {u"Sum (", u"PercentOfSum (", Result::amount},
    {u"Average (", u"PercentOfAverage (", Result::amount},
    {u"Variance (", u"", Result::number},
    {u"StdDev (", u"", Result::amount},
    {u"Maximum (", u"PercentOfMaximum (", Result::value},
    {u"Minimum (", u"PercentOfMinimum (", Result::value},
    {u"Count (", u"PercentOfCount (", Result::count},
    {u"PopulationVariance (", u"", Result::number},
    {u"PopulationStdDev (", u"", Result::amount},
    {u"DistinctCount (", u"PercentOfDistinctCount (", Result::count},
    {u"Correlation (", u"", Result::number, Needs::secondField},
    {u"Covariance (", u"", Result::number, Needs::secondField},
    {u"WeightedAverage (", u"", Result::amount, Needs::secondField},
    {u"Median (", u"", Result::amount},
    {u"PthPercentile (", u"", Result::amount, Needs::parameter},
    {u"NthLargest (", u"", Result::value, Needs::parameter},
    {u"NthSmallest (", u"", Result::value, Needs::parameter},
    {u"Mode (", u"", Result::value},
    {u"NthMostFrequent (", u"", Result::value, Needs::parameter},
};

// Returns null for an invalid operation from a damaged file.
const Operation* find(QVSummaryType operation) {
    // A negative number becomes a huge unsigned index, so the one comparison below rejects it as
    // well as numbers past the end.
    const auto index = static_cast<std::size_t>(operation);
    return index < std::size(operations) ? &operations[index] : nullptr;
}

}  // namespace

bool takesSecondField(QVSummaryType operation) {
    const Operation* known = find(operation);
    return known && known->needs == Needs::secondField;
}

bool takesParameter(QVSummaryType operation) {
    const Operation* known = find(operation);
    return known && known->needs == Needs::parameter;
}

// False for counts, for operations that pick a value, such as the maximum, and for unknown
// operations.
bool needsNumbers(QVSummaryType operation) {
    const Operation* known = find(operation);
    return known && (known->result == Result::number || known->result == Result::amount);
}

bool isCount(QVSummaryType operation) {
    const Operation* known = find(operation);
    return known && known->result == Result::count;
}

bool picksValue(QVSummaryType operation) {
    const Operation* known = find(operation);
    return known && known->result == Result::value;
}

TextView summaryFunction(QVSummaryType operation) {
    const Operation* known = find(operation);
    return known ? known->function : TextView();
}

TextView percentageFunction(QVSummaryType operation) {
    const Operation* known = find(operation);
    return known ? known->percentage : TextView();
}

// For example, a currency sum keeps the currency type and its length, the maximum of a string
// stays a string of the same length, and a distinct count gives `int32s` whatever it counts.
ValueShape summaryResult(QVSummaryType operation, ValueShape summarized, bool isPercentage) {
    constexpr ValueShape number{ValueType::number, storedLength(ValueType::number)};
    const Operation* known = find(operation);
    if (!known) return summarized;
    // This precedes the switch so that the percentage of a count is a number, not `int32s`. An
    // operation without a percentage function, such as the median, ignores the flag and gets its
    // ordinary result.
    if (isPercentage && !known->percentage.empty()) return number;
    const bool isCurrency = summarized.type == ValueType::currency;
    switch (known->result) {
        case Result::count:
            return {ValueType::int32s, storedLength(ValueType::int32s)};
        case Result::amount:
            return isCurrency ? summarized : number;
        case Result::value:
            return isCurrency || !isNumericType(summarized.type) ? summarized : number;
        default:
            return number;
    }
}

CString summaryDisplayText(QVSummaryType operation, TextView name, TextView secondName, WORD parameter,
                           bool isPercentage) {
    const Operation* known = find(operation);
    if (!known) return {};
    // For example, `average` is 1 and gets message 22156.
    const LONG message = firstDisplayMessage + static_cast<LONG>(operation);
    CString text;
    // These messages take the parameter before the field name, and `secondName` is not used.
    if (known->needs == Needs::parameter) {
        loadFormattedMessage(text, message, parameter, name);
    } else {
        // Operations with a single field also come here and pass `secondName` along.
        loadFormattedMessage(text, message, name, secondName);
    }
    if (!isPercentage) return text;
    CString percentage;
    // The finished text of the operation becomes the argument of the percentage message, which
    // wraps it.
    loadFormattedMessage(percentage, percentageMessage, text);
    return percentage;
}

}  // namespace varnock
