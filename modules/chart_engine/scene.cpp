#include "scene.h"

#include <cmath>
#include <map>

namespace varnock::chart {
namespace {

constexpr double hitTolerance = 45;

double distanceToSegment(Point at, Point a, Point b) {
    const Point along = b - a;
    const double squared = along.x * along.x + along.y * along.y;
    const double share = squared > 0 ? ((at.x - a.x) * along.x + (at.y - a.y) * along.y) / squared : 0;
    const Point off = at - (a + along * std::clamp(share, 0.0, 1.0));
    return std::hypot(off.x, off.y);
}

LONG wholeUnits(double length) {
    constexpr double far = 1e8;
    return std::isnan(length) ? 0 : LONG(std::lround(std::clamp(length, -far, far)));
}

POINT wholePoint(Point point) {
    return {wholeUnits(point.x), wholeUnits(point.y)};
}

// Lets the device align the text, because its widths differ a little from the measured ones.
void paintText(DeviceContext& context, const Shape& shape) {
    constexpr DWORD alignments[] = {textAlign::left, textAlign::centre, textAlign::right};
    const Point anchor = shape.points[0] + (shape.points[1] - shape.points[0]) * (int(shape.align) / 2.0);
    context.select(shape.font);
    context.setTextColour(shape.pen.colour);
    context.setTextAlignment(alignments[int(shape.align)] | textAlign::top);
    context.textOut(wholePoint(anchor), 0, nullptr, shape.characters);
}

}  // namespace

Box Box::around(const Points& points) {
    Box box{points[0].x, points[0].y, points[0].x, points[0].y};
    for (Point point : points) box = box.joined({point.x, point.y, point.x, point.y});
    return box;
}

bool Box::isCrossedBy(Point from, Point to) const {
    // Where the line enters and leaves the box, as shares of its length.
    double enters = 0, leaves = 1;
    const auto cut = [&](double start, double length, double low, double high) {
        if (length == 0) {
            if (start <= low || start >= high) leaves = 0;
            return;
        }
        const auto [first, last] = std::minmax({(low - start) / length, (high - start) / length});
        enters = std::max(enters, first);
        leaves = std::min(leaves, last);
    };
    cut(from.x, to.x - from.x, left, right);
    cut(from.y, to.y - from.y, top, bottom);
    return enters < leaves;
}

bool Shape::isHit(Point at) const {
    if (kind == line) {
        for (std::size_t i = 1; i < points.size(); ++i) {
            if (distanceToSegment(at, points[i - 1], points[i]) <= hitTolerance) return true;
        }
        return false;
    }
    bool isInside = false;
    Point a = points.back();
    for (Point b : points) {
        if ((a.y > at.y) != (b.y > at.y) && at.x < a.x + (at.y - a.y) / (b.y - a.y) * (b.x - a.x))
            isInside = !isInside;
        a = b;
    }
    return isInside;
}

void Scene::paint(DeviceContext& context, const RECT& destination) const {
    const Transform toDestination{.xx = double(destination.width()) / size.cx,
                                  .yy = double(destination.height()) / size.cy,
                                  .dx = double(destination.left),
                                  .dy = double(destination.top)};
    const int outside = context.save();
    context.intersectClip(destination);
    context.enterPicture(toDestination.then(context.deviceTransform()), {1440, 1440});

    std::vector<POINT> points;
    for (const Shape& shape : shapes) {
        // Hatches hide what is behind them; texts and dashed lines don't.
        context.setBackgroundMode(shape.brush.style == BrushStyle::hatched ? BackgroundMode::opaque
                                                                           : BackgroundMode::transparent);
        if (shape.kind == Shape::text) {
            paintText(context, shape);
        } else if (shape.brush.style != BrushStyle::none || shape.pen.style != PenStyle::none) {
            points.resize(shape.points.size());
            std::ranges::transform(shape.points, points.begin(), wholePoint);
            context.select(shape.pen);
            context.select(shape.brush);
            shape.kind == Shape::line ? context.polyline(points) : context.polygon(points);
        }
    }
    context.restore(outside);
}

const Shape* Scene::shapeAt(POINT virtualPoint) const {
    const Box box = fromVirtual({virtualPoint.x, virtualPoint.y, virtualPoint.x, virtualPoint.y});
    const auto found = std::find_if(shapes.rbegin(), shapes.rend(),
                                    [&](const Shape& shape) { return shape.isHit(box.centre()); });
    return found != shapes.rend() ? &*found : nullptr;
}

std::vector<Node> Scene::nodes() const {
    std::map<Element, Box> bounds;
    for (const Shape& shape : shapes) {
        const Box box = Box::around(shape.points);
        Box& all = bounds.try_emplace(shape.element, box).first->second;
        all = all.joined(box);
    }
    std::vector<Node> nodes;
    for (const auto& [element, box] : bounds) nodes.push_back({.element = element, .bounds = toVirtual(box)});
    return nodes;
}

std::optional<Node> Scene::nodeOf(Element element) const {
    std::optional<Box> all;
    for (const Shape& shape : shapes) {
        if (shape.element != element) continue;
        const Box box = Box::around(shape.points);
        all = all.value_or(box).joined(box);
    }
    if (!all) return std::nullopt;
    return Node{.element = element, .bounds = toVirtual(*all)};
}

RECT Scene::toVirtual(const Box& box) const {
    const double x = double(virtualExtent) / size.cx, y = double(virtualExtent) / size.cy;
    return {wholeUnits(box.left * x), wholeUnits(box.top * y), wholeUnits(box.right * x),
            wholeUnits(box.bottom * y)};
}

Box Scene::fromVirtual(const RECT& box) const {
    const double x = double(size.cx) / virtualExtent, y = double(size.cy) / virtualExtent;
    return {box.left * x, box.top * y, box.right * x, box.bottom * y};
}

}  // namespace varnock::chart
