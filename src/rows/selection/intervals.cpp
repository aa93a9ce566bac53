#include "rows/selection/intervals.h"

#include <algorithm>

namespace varnock {

ValueIntervals intervalsOfPairs(std::vector<RangeBound> bounds) {
    ValueIntervals intervals;
    for (std::size_t i = 0; i + 1 < bounds.size(); i += 2)
        intervals.push_back({std::move(bounds[i]), std::move(bounds[i + 1])});
    return intervals;
}

std::vector<RangeBound> pairsOfIntervals(ValueIntervals intervals) {
    std::vector<RangeBound> bounds;
    for (ValueInterval& interval : intervals) {
        bounds.push_back(std::move(interval.lower));
        bounds.push_back(std::move(interval.upper));
    }
    return bounds;
}

bool IntervalArithmetic::beginsBefore(const RangeBound& first, const RangeBound& second) const {
    if (!first || !second) return !first && second;
    if (first->isEqual(*second, texts_)) return first->inclusive && !second->inclusive;
    return first->isLessThan(*second, texts_);
}

bool IntervalArithmetic::endsAfter(const RangeBound& first, const RangeBound& second) const {
    if (!first || !second) return !first && second;
    if (first->isEqual(*second, texts_)) return first->inclusive && !second->inclusive;
    return second->isLessThan(*first, texts_);
}

bool IntervalArithmetic::hasValuesBetween(const RangeBound& lower, const RangeBound& upper) const {
    if (!lower || !upper) return true;
    if (lower->isEqual(*upper, texts_)) return lower->inclusive && upper->inclusive;
    return lower->isLessThan(*upper, texts_);
}

bool IntervalArithmetic::contains(const ValueInterval& interval, const BoundValue& value) const {
    return hasValuesBetween(interval.lower, value) && hasValuesBetween(value, interval.upper);
}

void IntervalArithmetic::sort(ValueIntervals& intervals) const {
    std::ranges::stable_sort(intervals, [this](const ValueInterval& a, const ValueInterval& b) {
        return beginsBefore(a.lower, b.lower);
    });
}

ValueIntervals IntervalArithmetic::merge(ValueIntervals intervals) const {
    sort(intervals);
    ValueIntervals merged;
    for (ValueInterval& next : intervals) {
        if (!hasValuesBetween(next.lower, next.upper)) continue;
        if (merged.empty() || !hasValuesBetween(next.lower, merged.back().upper)) {
            merged.push_back(std::move(next));
        } else if (endsAfter(next.upper, merged.back().upper)) {
            merged.back().upper = std::move(next.upper);
        }
    }
    return merged;
}

ValueIntervals IntervalArithmetic::intersect(const ValueIntervals& first,
                                             const ValueIntervals& second) const {
    ValueIntervals common;
    for (auto a = first.begin(), b = second.begin(); a != first.end() && b != second.end();) {
        const RangeBound& lower = beginsBefore(a->lower, b->lower) ? b->lower : a->lower;
        auto& shorter = endsAfter(a->upper, b->upper) ? b : a;
        if (hasValuesBetween(lower, shorter->upper)) common.push_back({lower, shorter->upper});
        ++shorter;
    }
    return common;
}

ValueIntervals IntervalArithmetic::complement(const ValueIntervals& intervals) const {
    const auto otherSideOf = [](BoundValue bound) {
        bound.inclusive = !bound.inclusive;
        return bound;
    };
    ValueIntervals gaps;
    RangeBound start;
    for (const ValueInterval& interval : intervals) {
        if (interval.lower) {
            ValueInterval gap{start, otherSideOf(*interval.lower)};
            if (hasValuesBetween(gap.lower, gap.upper)) gaps.push_back(std::move(gap));
        }
        if (!interval.upper) return gaps;
        start = otherSideOf(*interval.upper);
    }
    gaps.push_back({start, std::nullopt});
    return gaps;
}

}  // namespace varnock
