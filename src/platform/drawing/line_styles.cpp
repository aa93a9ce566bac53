#include "platform/drawing/line_styles.h"

#include <cmath>
#include <numeric>

namespace varnock {

namespace {

double lengthOf(const Path& path) {
    double length = 0;
    for (std::size_t i = 1; i < path.points().size(); ++i) {
        const PathPoint& from = path.points()[i - 1];
        const PathPoint& to = path.points()[i];
        length += std::hypot(to.x - from.x, to.y - from.y);
    }
    return length;
}

bool isUprightLine(const Path& path) {
    const std::vector<PathPoint>& points = path.points();
    return std::ranges::equal(path.steps(), std::array{Path::Step::move, Path::Step::line}) &&
           (points[0].x == points[1].x || points[0].y == points[1].y);
}

void setDashes(StrokeStyle& style, const Pen& pen, const Path& path, double screenPixel) {
    // The lengths of dashes and gaps: in screen pixels for thin pens, in pen widths for thick ones.
    static constexpr struct {
        int count;
        double thin[6];
        double thick[6];
    } patterns[] = {
        {0, {}, {}},
        {2, {18, 6}, {3, 1}},
        {2, {3, 3}, {1, 1}},
        {4, {9, 6, 3, 6}, {3, 1, 1, 1}},
        {6, {9, 3, 3, 3, 3, 3}, {3, 1, 1, 1, 1, 1}},
    };
    const auto number = static_cast<std::size_t>(pen.style);
    const auto& pattern = patterns[number < std::size(patterns) ? number : 0];
    for (int i = 0; i < pattern.count; ++i) {
        style.dashes[i] =
            pen.width > screenPixel ? pattern.thick[i] * pen.width : pattern.thin[i] * screenPixel;
    }
    // A line that runs far beyond every page is drawn solid: cutting it into dashes would take for ever.
    constexpr double maxDashes = 100'000;
    const double period = std::accumulate(style.dashes.begin(), style.dashes.end(), 0.0);
    if (period > 0 && lengthOf(path) / period <= maxDashes) style.dashCount = pattern.count;
}

}  // namespace

StrokeStyle strokeStyleOf(const Pen& pen, const Path& path, double screenPixel) {
    StrokeStyle style;
    style.width = pen.width;
    setDashes(style, pen, path, screenPixel);
    const double middle = pen.width % 2 ? 0.5 : 0;
    if (pen.width == 1 && isUprightLine(path)) {
        // Shifts a horizontal or vertical line only across its direction: it then fills one row or column of
        // device units, and its ends stay at whole units.
        const bool level = path.points()[0].y == path.points()[1].y;
        style.shift = {level ? 0 : middle, level ? middle : 0};
        return style;
    }
    const bool thin = pen.width <= 1;
    style.shift = {middle, middle};
    if (pen.style == PenStyle::solid) style.cap = thin ? LineCap::square : pen.cap;
    if (!thin) style.join = pen.join;
    return style;
}

Path hatchLines(Hatch hatch, PathPoint topLeft, PathPoint bottomRight, POINT origin, double screenPixel) {
    const auto [left, top] = topLeft;
    const auto [right, bottom] = bottomRight;
    const double step = 8 * screenPixel;
    const double middle = std::floor(screenPixel) / 2;
    const double height = bottom - top;
    Path path;
    const auto each = [&](double from, double to, double start, auto&& ends) {
        for (double at = start + std::floor((from - start) / step) * step; at <= to; at += step) {
            const std::array<PathPoint, 2> line = ends(at + middle);
            path.moveTo(line[0]);
            path.lineTo(line[1]);
        }
    };
    const auto level = [&](double y) {
        return std::array{PathPoint{topLeft.x, y}, PathPoint{bottomRight.x, y}};
    };
    const auto downwards = [&](double slope) {
        return [=](double x) {
            return std::array{PathPoint{x, topLeft.y}, PathPoint{x + slope * height, bottomRight.y}};
        };
    };
    if (hatch == Hatch::horizontal || hatch == Hatch::cross) each(top, bottom, origin.y, level);
    if (hatch == Hatch::vertical || hatch == Hatch::cross) each(left, right, origin.x, downwards(0));
    if (hatch == Hatch::forwardDiagonal || hatch == Hatch::diagonalCross) {
        each(left - height, right, origin.x + std::fmod(top - origin.y, step), downwards(1));
    }
    if (hatch == Hatch::backwardDiagonal || hatch == Hatch::diagonalCross) {
        each(left, right + height, origin.x - std::fmod(top - origin.y, step), downwards(-1));
    }
    return path;
}

StrokeStyle hatchStyle(double screenPixel) {
    StrokeStyle style;
    style.width = std::floor(screenPixel);
    return style;
}

}  // namespace varnock
