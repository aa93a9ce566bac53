// A line that an engine may draw over a series, such as a mean or a trend.
#pragma once

#include "platform/base/types.h"

namespace varnock {

// What the sixteen kinds and their settings mean is the engine's affair; ours keeps them and draws none. A
// series has at most one line of the kinds from 9 to 14.
struct ChartAnalysisLine {
    LONG kind = 0;
    short a = 1;    // of kind 4
    short b = 1;    // of kind 15
    short c = 100;  // of kind 3, and those from 5 on
    LONG d0 = 0;    // of the kinds from 5 on
    LONG d1 = 0;    // of the kinds from 5 on
    LONG d2 = 1;    // of all kinds
    LONG d3 = 1;    // of kind 4

    friend bool operator==(const ChartAnalysisLine&, const ChartAnalysisLine&) = default;
};

}  // namespace varnock
