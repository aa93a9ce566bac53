// The ways to sum up many values in one.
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

// Which values a summary sums up and how, wherever it stands and whether or not it shows a share of them.
struct SummaryComputation {
    const RDFieldDefinition* field = nullptr;
    const RDFieldDefinition* secondField = nullptr;
    QVSummaryType operation = QVSummaryType::sum;
    WORD parameter = 0;

    friend bool operator==(const SummaryComputation&, const SummaryComputation&) = default;
};

bool takesSecondField(QVSummaryType operation);
// The N of the n-th largest and its like, and the P of percentiles.
bool takesParameter(QVSummaryType operation);
bool needsNumbers(QVSummaryType operation);
// Counts all values, or the distinct ones.
bool isCount(QVSummaryType operation);
// The result is one of the values, whatever their type.
bool picksValue(QVSummaryType operation);

// "Sum (" and "PercentOfSum (", as formulas begin the call; empty where there is none.
TextView summaryFunction(QVSummaryType operation);
TextView percentageFunction(QVSummaryType operation);

struct ValueShape {
    ValueType type = ValueType::none;
    DWORD length = 0;

    friend bool operator==(const ValueShape&, const ValueShape&) = default;
};
// What summing up values of that shape yields.
ValueShape summaryResult(QVSummaryType operation, ValueShape summarized, bool isPercentage);

// "Sum of Orders.Amount"; empty for unknown operations.
CString summaryDisplayText(QVSummaryType operation, TextView name, TextView secondName, WORD parameter,
                           bool isPercentage);

}  // namespace varnock
