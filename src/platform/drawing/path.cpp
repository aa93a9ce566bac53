#include "platform/drawing/path.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace varnock {

Transform Transform::then(const Transform& next) const {
    const PathPoint origin = next.apply({dx, dy});
    return {next.xx * xx + next.xy * yx,
            next.xx * xy + next.xy * yy,
            next.yx * xx + next.yy * yx,
            next.yx * xy + next.yy * yy,
            origin.x,
            origin.y};
}

Transform Transform::inverse() const {
    const double area = xx * yy - xy * yx;
    if (area == 0 || !std::isfinite(area)) return {};
    Transform result{yy / area, -xy / area, -yx / area, xx / area, 0, 0};
    const PathPoint origin = result.apply({dx, dy});
    result.dx = -origin.x;
    result.dy = -origin.y;
    return result;
}

Transform Transform::alongLine(PathPoint origin, double tenthsOfDegree) {
    if (tenthsOfDegree == 0) return {1, 0, 0, 1, origin.x, origin.y};
    const double angle = tenthsOfDegree * std::numbers::pi / 1800;
    const double c = std::cos(angle);
    const double s = std::sin(angle);
    return {c, s, -s, c, origin.x, origin.y};
}

double Transform::widthScale() const {
    return yx == 0 ? std::abs(xx) : std::hypot(xx, yx);
}

double Transform::heightScale() const {
    return xy == 0 ? std::abs(yy) : std::hypot(xy, yy);
}

void Path::curveTo(PathPoint first, PathPoint second, PathPoint end) {
    steps_.push_back(Step::curve);
    points_.insert(points_.end(), {first, second, end});
}

void Path::addRectangle(const RECT& box) {
    moveTo({static_cast<double>(box.left), static_cast<double>(box.top)});
    lineTo({static_cast<double>(box.right), static_cast<double>(box.top)});
    lineTo({static_cast<double>(box.right), static_cast<double>(box.bottom)});
    lineTo({static_cast<double>(box.left), static_cast<double>(box.bottom)});
    close();
}

void Path::addArc(PathPoint topLeft, PathPoint bottomRight, double start, double end, bool joined) {
    const PathPoint centre{(topLeft.x + bottomRight.x) / 2, (topLeft.y + bottomRight.y) / 2};
    const PathPoint radius{(bottomRight.x - topLeft.x) / 2, (bottomRight.y - topLeft.y) / 2};
    const auto at = [&](double angle, double along) -> PathPoint {
        const double c = std::cos(angle) - along * std::sin(angle);
        const double s = std::sin(angle) + along * std::cos(angle);
        return {centre.x + radius.x * c, centre.y - radius.y * s};
    };
    if (joined) {
        lineTo(at(start, 0));
    } else {
        moveTo(at(start, 0));
    }
    const int pieces =
        std::max(1, static_cast<int>(std::ceil(std::abs(end - start) / (std::numbers::pi / 2) - 1e-9)));
    const double step = (end - start) / pieces;
    const double handle = 4.0 / 3.0 * std::tan(step / 4);
    for (int i = 0; i < pieces; ++i, start += step) {
        curveTo(at(start, handle), at(start + step, -handle), at(start + step, 0));
    }
}

void Path::transform(const Transform& transform) {
    for (PathPoint& point : points_) point = transform.apply(point);
}

void Path::append(const Path& other) {
    steps_.insert(steps_.end(), other.steps_.begin(), other.steps_.end());
    points_.insert(points_.end(), other.points_.begin(), other.points_.end());
}

}  // namespace varnock
