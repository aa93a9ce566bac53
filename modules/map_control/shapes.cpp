/*
 * Measures outlines and finds where their labels go, and maps points and boxes between planes.
 * `ofRings` averages the centres of the rings by area, then cuts the shape horizontally at that
 * height and puts the anchor in one of the stretches between crossings. `isInside` counts the same
 * crossings, so both follow the even-odd rule.
 */
#include "shapes.h"

#include <cmath>

namespace varnock::map {
namespace {

// Calls `visit` with the x of each point where an edge crosses the height `level`.
void forEachCrossing(const std::vector<Ring>& rings, double level, auto visit) {
    for (const Ring& ring : rings) {
        // `before` starts at the last point, which closes the ring even if its first point isn't
        // repeated.
        for (std::size_t i = 0, before = ring.size() - 1; i < ring.size(); before = i++) {
            const Point a = ring[before], b = ring[i];
            // A point exactly at `level` counts as below it, so a corner there isn't counted once
            // too often. Level edges are skipped, which also keeps the divisor from being zero.
            if ((a.y > level) != (b.y > level)) visit(a.x + (level - a.y) / (b.y - a.y) * (b.x - a.x));
        }
    }
}

struct RingMeasure {
    double area = 0;
    Point centre;
};

RingMeasure measureRing(const Ring& ring) {
    // Splits the ring into triangles that share its first point, so it must have one. Coordinates
    // relative to that point lose less precision.
    const Point origin = ring.front();
    double twice = 0;
    Point sum;
    for (std::size_t i = 1; i + 1 < ring.size(); ++i) {
        const Point a{ring[i].x - origin.x, ring[i].y - origin.y};
        const Point b{ring[i + 1].x - origin.x, ring[i + 1].y - origin.y};
        const double cross = a.x * b.y - b.x * a.y;
        twice += cross;
        sum = {sum.x + (a.x + b.x) * cross, sum.y + (a.y + b.y) * cross};
    }
    // A ring without area, such as one of two points, would divide by zero below.
    if (twice == 0) return {0, origin};
    return {std::abs(twice) / 2, {origin.x + sum.x / (3 * twice), origin.y + sum.y / (3 * twice)}};
}

}  // namespace

Box Mapping::operator()(const Box& box) const {
    Box mapped;
    // Mapping the extreme limits of an empty box would make it look filled.
    if (box.isEmpty()) return mapped;
    // Including both corners sorts them again, since a negative scale swaps low and high.
    mapped.include((*this)(box.low));
    mapped.include((*this)(box.high));
    return mapped;
}

Mapping Mapping::inverse() const {
    return {{1 / scale.x, 1 / scale.y}, {-shift.x / scale.x, -shift.y / scale.y}};
}

Mapping Mapping::then(const Mapping& next) const {
    // The first shift passes through `next` as well: scale 2, shift 3, followed by scale 10, shift
    // 1, gives scale 20, shift 31.
    return {{scale.x * next.scale.x, scale.y * next.scale.y}, next(shift)};
}

Shape Shape::ofPlace(Point point) {
    return {{}, {point, point}, point};
}

Shape Shape::ofRings(std::vector<Ring> rings) {
    Shape shape{std::move(rings), {}, {}};
    // Starts below zero so that even a ring without area replaces it.
    RingMeasure largest{-1, {}}, all;
    for (const Ring& ring : shape.rings) {
        for (const Point point : ring) shape.bounds.include(point);
        const RingMeasure part = measureRing(ring);
        if (part.area > largest.area) largest = part;
        all.area += part.area;
        // Keeps a running average weighted by area: after an area of 3, one of 1 moves the centre
        // a quarter of the way.
        const double share = all.area > 0 ? part.area / all.area : 1;
        all.centre = {std::lerp(all.centre.x, part.centre.x, share),
                      std::lerp(all.centre.y, part.centre.y, share)};
    }
    shape.extent = largest.area;
    const Point centre = isInside(all.centre, shape.rings) ? all.centre : largest.centre;

    // Puts the anchor in the middle of a stretch of land at this height, because the centre of gravity may be
    // outside the shape, as with a crescent. Prefers wide stretches near the centre.
    std::vector<double> crossings;
    forEachCrossing(shape.rings, centre.y, [&](double x) { crossings.push_back(x); });
    std::ranges::sort(crossings);
    // Narrower gaps are bridged, so that parts that nearly touch count as one stretch.
    const double touching = shape.bounds.width() / 1000;
    double best = std::numeric_limits<double>::lowest();
    shape.anchor = centre;
    // Sorted crossings alternate between entering and leaving the shape, hence the steps of two.
    // Without crossings, the anchor stays at the centre and `room` at 0.
    for (std::size_t end = 1; end < crossings.size(); end += 2) {
        const double left = crossings[end - 1];
        while (end + 2 < crossings.size() && crossings[end + 1] - crossings[end] < touching) end += 2;
        const double middle = (left + crossings[end]) / 2, width = crossings[end] - left;
        // A stretch 10 wide whose middle is 2 away scores 8, and beats one 4 wide right at the
        // centre.
        const double merit = width - std::abs(middle - centre.x);
        if (merit <= best) continue;
        best = merit;
        shape.anchor.x = middle;
        shape.room = width;
    }
    return shape;
}

bool isInside(Point point, const std::vector<Ring>& rings) {
    bool inside = false;
    // Each crossing to the right flips the result, so an odd number means inside.
    forEachCrossing(rings, point.y, [&](double x) { inside ^= x > point.x; });
    return inside;
}

}  // namespace varnock::map
