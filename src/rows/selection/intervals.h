// Sets of values as lists of intervals, and their arithmetic.
#pragma once

#include "rows/selection/field_range_set.h"

namespace varnock {

struct ValueInterval {
    RangeBound lower;
    RangeBound upper;
};

using ValueIntervals = std::vector<ValueInterval>;

ValueIntervals intervalsOfPairs(std::vector<RangeBound> bounds);
std::vector<RangeBound> pairsOfIntervals(ValueIntervals intervals);

// Sorts and combines intervals, whose bounds must all be constants of one type.
class IntervalArithmetic {
public:
    explicit IntervalArithmetic(TextOrder texts) : texts_(texts) {}

    bool contains(const ValueInterval& interval, const BoundValue& value) const;
    // Sorts by lower bounds, the open ones first.
    void sort(ValueIntervals& intervals) const;
    // Sorts the intervals, drops empty ones, and joins those that share a value. Intervals that only touch
    // stay separate.
    ValueIntervals merge(ValueIntervals intervals) const;
    // `intersect` and `complement` expect lists that `merge` has returned, and return lists of this form.
    ValueIntervals intersect(const ValueIntervals& first, const ValueIntervals& second) const;
    ValueIntervals complement(const ValueIntervals& intervals) const;

private:
    // Whether `first`, as a lower bound, lets values pass that `second` excludes.
    bool beginsBefore(const RangeBound& first, const RangeBound& second) const;
    bool endsAfter(const RangeBound& first, const RangeBound& second) const;
    bool hasValuesBetween(const RangeBound& lower, const RangeBound& upper) const;

    TextOrder texts_;
};

}  // namespace varnock
