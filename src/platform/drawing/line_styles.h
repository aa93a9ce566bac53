// What pens and hatched brushes look like, on bitmaps and pages alike.
#pragma once

#include <algorithm>

#include "platform/drawing/path.h"
#include "platform/drawing/pens.h"

namespace varnock {

// Returns the size of a screen's pixel in device units. Hatches and dashes are multiples of it, so that they
// look the same on all devices.
inline double screenPixelAt(LONG dotsPerInch) {
    return std::max(1.0, dotsPerInch / 96.0);
}

// How a path is drawn as a line. All lengths are in device units.
struct StrokeStyle {
    double width = 1;
    LineCap cap = LineCap::flat;
    LineJoin join = LineJoin::miter;
    std::array<double, 6> dashes{};
    int dashCount = 0;
    PathPoint shift;  // moves the path, so that lines of odd widths cover whole units
};

StrokeStyle strokeStyleOf(const Pen& pen, const Path& path, double screenPixel);

// Return the lines of a hatch that cover a box, and the style for drawing them.
Path hatchLines(Hatch hatch, PathPoint topLeft, PathPoint bottomRight, POINT origin, double screenPixel);
StrokeStyle hatchStyle(double screenPixel);

}  // namespace varnock
