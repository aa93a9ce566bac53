// What pens and hatched brushes look like, on bitmaps and pages alike.
#pragma once

#include <algorithm>

#include "platform/drawing/path.h"
#include "platform/drawing/pens.h"

namespace varnock {

// Hatches and dashes look the same on all devices, so they grow with the dots an inch.
inline double screenPixelAt(LONG dotsPerInch) {
    return std::max(1.0, dotsPerInch / 96.0);
}

// In device units.
struct StrokeStyle {
    double width = 1;
    LineCap cap = LineCap::flat;
    LineJoin join = LineJoin::miter;
    std::array<double, 6> dashes{};
    int dashCount = 0;
    PathPoint shift;  // of the path, so that lines of odd widths cover whole units
};

StrokeStyle strokeStyleOf(const Pen& pen, const Path& path, double screenPixel);

// The lines of a hatch that cover a box, and how they are stroked.
Path hatchLines(Hatch hatch, PathPoint topLeft, PathPoint bottomRight, POINT origin, double screenPixel);
StrokeStyle hatchStyle(double screenPixel);

}  // namespace varnock
