// The ways to sum up many values in one.
#pragma once

#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

enum class SummaryOperation : LONG {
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

bool takesSecondField(SummaryOperation operation);
// The N of the n-th largest and its like, and the P of percentiles.
bool takesParameter(SummaryOperation operation);
bool needsNumbers(SummaryOperation operation);

// "Sum (" and "PercentOfSum (", as formulas begin the call; empty where there is none.
TextView summaryFunction(SummaryOperation operation);
TextView percentageFunction(SummaryOperation operation);

struct ValueShape {
    ValueType type;
    DWORD length;
};
// What summing up values of that shape yields.
ValueShape summaryResult(SummaryOperation operation, ValueShape summarized, bool isPercentage);

// "Sum of Orders.Amount"; empty for unknown operations.
CString summaryDisplayText(SummaryOperation operation, TextView name, TextView secondName, WORD parameter,
                           bool isPercentage);

}  // namespace varnock
