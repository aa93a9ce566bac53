// A line that an engine may draw over a series, such as a mean or a trend.
#pragma once

#include "platform/base/types.h"

namespace varnock {

// A line that the chart engine computes from a series. The engine defines what the sixteen kinds and the
// settings `a` to `d3` mean; each kind has only some of the settings (see analysis_line.cpp). The library's
// own engine only stores the lines. A series has at most one line of the kinds 9 to 14.
struct ChartAnalysisLine {
    LONG kind = 0;
    short a = 1;
    short b = 1;
    short c = 100;
    LONG d0 = 0;
    LONG d1 = 0;
    LONG d2 = 1;
    LONG d3 = 1;

    friend bool operator==(const ChartAnalysisLine&, const ChartAnalysisLine&) = default;
};

}  // namespace varnock
