// The operations of summaries, such as sums and averages.
#pragma once

#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

enum class QVSummaryType : LONG {
    sum = 0,
    average,
    sampleVariance,
    sampleStandardDeviation,
    maximum,
    minimum,
    count,
    populationVariance,
    populationStandardDeviation,
    distinctCount,
    correlation,
    covariance,
    weightedAverage,
    median,
    percentile,
    nthLargest,
    nthSmallest,
    mode,
    nthMostFrequent
};

class RDFieldDefinition;

// What a summary computes, regardless of its place and of whether it is shown as a percentage.
struct SummaryComputation {
    const RDFieldDefinition* field = nullptr;
    const RDFieldDefinition* secondField = nullptr;
    QVSummaryType operation = QVSummaryType::sum;
    WORD parameter = 0;

    friend bool operator==(const SummaryComputation&, const SummaryComputation&) = default;
};

bool takesSecondField(QVSummaryType operation);
// Whether the operation needs a number, such as the N of the n-th largest value or the P of percentiles.
bool takesParameter(QVSummaryType operation);
bool needsNumbers(QVSummaryType operation);
// Whether the operation counts values, either all or only distinct ones.
bool isCount(QVSummaryType operation);
// Whether the result is one of the summarized values, of any type.
bool picksValue(QVSummaryType operation);

// Return the beginning of the call in formulas, such as "Sum (" and "PercentOfSum ("; empty if there is no
// such function.
TextView summaryFunction(QVSummaryType operation);
TextView percentageFunction(QVSummaryType operation);

struct ValueShape {
    ValueType type = ValueType::none;
    DWORD length = 0;

    friend bool operator==(const ValueShape&, const ValueShape&) = default;
};
// Returns the type and length of the result for summarized values of this type and length.
ValueShape summaryResult(QVSummaryType operation, ValueShape summarized, bool isPercentage);

// Returns a text such as "Sum of Orders.Amount"; empty for unknown operations.
CString summaryDisplayText(QVSummaryType operation, TextView name, TextView secondName, WORD parameter,
                           bool isPercentage);

}  // namespace varnock
