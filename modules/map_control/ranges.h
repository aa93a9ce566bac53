// Divides the values of a theme into ranges.
#pragma once

#include "map_state.h"

namespace varnock::map {

struct Range {
    // As the legend names them: the limits, or the least and the greatest value in it.
    double low = 0;
    double high = 0;
    std::size_t count = 0;
    COLORREF colour = white;
};

class Ranges {
public:
    explicit Ranges(const Theme& theme);

    // From the lowest up.
    const std::vector<Range>& all() const { return ranges_; }
    // Of one of the theme's values.
    COLORREF colourOf(double value) const;

private:
    std::vector<Range> ranges_;
    // Where each range but the first begins.
    std::vector<double> starts_;
};

// `share` from 0 to 1.
COLORREF blend(COLORREF from, COLORREF to, double share);
// The least of 1, 2, 5, 10, 20... that is not below the positive value.
double roundUpward(double value);

}  // namespace varnock::map
