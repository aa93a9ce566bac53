// What a summary remembers of its values, where one number isn't enough.
#pragma once

#include <memory>

#include "totals/summaries/summary_info.h"

namespace varnock {

// Numbers come and go as engine numbers, which are doubles times 100; other values in their own layout. Nulls
// are never added.
class DSSummary {
public:
    virtual ~DSSummary() = default;
    virtual std::unique_ptr<DSSummary> clone() const = 0;

    virtual void addValue(const DSSummaryInfo& info, const void* value, double secondValue) = 0;
    // `other` was made for a summary that computes the same, or shares its values with one.
    virtual void merge(const DSSummaryInfo& info, const DSSummary& other) = 0;
    // None where the result is undefined. `scratch` may hold it.
    virtual const void* getResult(const DSSummaryInfo& info, double& scratch) const = 0;
};

// Variances, deviations, covariance, correlation and the weighted average.
std::unique_ptr<DSSummary> makeStatisticsSummary(const DSSummaryInfo& info);
// The largest or smallest of values that are no numbers.
std::unique_ptr<DSSummary> makeExtremeSummary();
// Distinct count, median, percentile, mode and the three N-th values.
std::unique_ptr<DSSummary> makeValueListSummary(const DSSummaryInfo& info);

}  // namespace varnock
