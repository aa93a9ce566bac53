// The state of a summary that needs more than a single number.
#pragma once

#include <memory>

#include "totals/summaries/summary_info.h"

namespace varnock {

// The state of one summary. Numbers are passed and returned as engine numbers, which are doubles multiplied
// by 100. Other values have their own layout. Nulls are never added.
class DSSummary {
public:
    virtual ~DSSummary() = default;
    virtual std::unique_ptr<DSSummary> clone() const = 0;

    virtual void addValue(const DSSummaryInfo& info, const void* value, double secondValue) = 0;
    // Adds the values of `other`. Both summaries must compute the same or, like a median and a distinct
    // count, need the same list of values.
    virtual void merge(const DSSummaryInfo& info, const DSSummary& other) = 0;
    // Returns null if the result is undefined. The result may be in `scratch`.
    virtual const void* getResult(const DSSummaryInfo& info, double& scratch) const = 0;
};

// Creates the state for variances, deviations, covariance, correlation and the weighted average.
std::unique_ptr<DSSummary> makeStatisticsSummary(const DSSummaryInfo& info);
// Creates the state for the largest or smallest of values that aren't numbers.
std::unique_ptr<DSSummary> makeExtremeSummary();
// Creates the state for distinct counts, medians, percentiles, modes, and the N-th largest, smallest or most
// frequent value.
std::unique_ptr<DSSummary> makeValueListSummary(const DSSummaryInfo& info);

}  // namespace varnock
