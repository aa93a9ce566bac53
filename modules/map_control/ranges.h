// Divides the values of a theme into ranges.
#pragma once

#include "map_state.h"

namespace varnock::map {

struct Range {
    // The numbers that the legend shows: the limits of the range or, for equal counts and natural breaks, the
    // least and the greatest value in it.
    double low = 0;
    double high = 0;
    std::size_t count = 0;
    COLORREF colour = white;
};

class Ranges {
public:
    explicit Ranges(const Theme& theme);

    // Returns the ranges, the lowest first.
    const std::vector<Range>& all() const { return ranges_; }
    // Returns the colour for one of the theme's values.
    COLORREF colourOf(double value) const;

private:
    std::vector<Range> ranges_;
    // Where each range except the first begins.
    std::vector<double> starts_;
};

// Mixes two colours. A `share` of 0 returns `from`, and 1 returns `to`.
COLORREF blend(COLORREF from, COLORREF to, double share);
// Returns the smallest of 1, 2, 5, 10, 20... that isn't less than `value`, which must be positive.
double roundUpward(double value);

}  // namespace varnock::map
