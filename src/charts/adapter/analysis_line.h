// A line that an engine may draw over a series, such as a mean or a trend.
#pragma once

#include "platform/base/types.h"

namespace varnock {

// The chart engine defines what the sixteen kinds and the settings `a` to `d3` mean. The library's own engine
// only stores the lines. A series has at most one line of the kinds 9 to 14.
struct ChartAnalysisLine {
    LONG kind = 0;
    short a = 1;    // for kind 4
    short b = 1;    // for kind 15
    short c = 100;  // for the kinds 3 and 5 to 15
    LONG d0 = 0;    // for the kinds 5 to 15
    LONG d1 = 0;    // for the kinds 5 to 15
    LONG d2 = 1;    // for all kinds
    LONG d3 = 1;    // for kind 4

    friend bool operator==(const ChartAnalysisLine&, const ChartAnalysisLine&) = default;
};

}  // namespace varnock
