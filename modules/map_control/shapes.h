// Places and outlines in a plane, whatever its units.
#pragma once

#include <algorithm>
#include <limits>
#include <vector>

namespace varnock::map {

struct Point {
    double x = 0;
    double y = 0;
};

// Empty until it includes a point.
struct Box {
    Point low{std::numeric_limits<double>::max(), std::numeric_limits<double>::max()};
    Point high{std::numeric_limits<double>::lowest(), std::numeric_limits<double>::lowest()};

    bool isEmpty() const { return low.x > high.x; }
    double width() const { return isEmpty() ? 0 : high.x - low.x; }
    double height() const { return isEmpty() ? 0 : high.y - low.y; }
    Point centre() const { return isEmpty() ? Point{} : Point{(low.x + high.x) / 2, (low.y + high.y) / 2}; }
    bool overlaps(const Box& other) const {
        return low.x <= other.high.x && other.low.x <= high.x && low.y <= other.high.y &&
               other.low.y <= high.y;
    }
    void include(Point point) {
        low = {std::min(low.x, point.x), std::min(low.y, point.y)};
        high = {std::max(high.x, point.x), std::max(high.y, point.y)};
    }
    void include(const Box& other) {
        if (other.isEmpty()) return;
        include(other.low);
        include(other.high);
    }
};

// A mapping that scales, then moves.
struct Mapping {
    Point scale{1, 1};
    Point shift;

    Point operator()(Point point) const { return {point.x * scale.x + shift.x, point.y * scale.y + shift.y}; }
    Box operator()(const Box& box) const;
    Mapping inverse() const;
    Mapping then(const Mapping& next) const;
};

using Ring = std::vector<Point>;

// An area of outlines and holes, or a single place.
struct Shape {
    std::vector<Ring> rings;
    Box bounds;
    // The place for labels and symbols: on land, and near the middle of the shape.
    Point anchor;
    // The free width around the anchor.
    double room = 0;
    // The area of its largest part.
    double extent = 0;

    static Shape ofPlace(Point point);
    static Shape ofRings(std::vector<Ring> rings);
    bool isPlace() const { return rings.empty(); }
};

// Whether the point is inside, by the even-odd rule.
bool isInside(Point point, const std::vector<Ring>& rings);

}  // namespace varnock::map
