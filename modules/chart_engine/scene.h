// A graph that is laid out, as shapes in twips, from the back to the front. They are used for drawing and for
// hit tests.
#pragma once

#include <algorithm>
#include <vector>

#include "charts/engine/engine_types.h"
#include "platform/drawing/device_context.h"

namespace varnock::chart {

struct Point {
    double x = 0;
    double y = 0;

    friend Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y}; }
    friend Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y}; }
    friend Point operator*(Point a, double factor) { return {a.x * factor, a.y * factor}; }
};
using Points = std::vector<Point>;

struct Box {
    double left = 0;
    double top = 0;
    double right = 0;
    double bottom = 0;

    static Box around(const Points& points);
    double width() const { return right - left; }
    double height() const { return bottom - top; }
    Point centre() const { return {(left + right) / 2, (top + bottom) / 2}; }
    Points corners() const { return {{left, top}, {right, top}, {right, bottom}, {left, bottom}}; }
    Box inset(double x, double y) const { return {left + x, top + y, right - x, bottom - y}; }
    Box joined(const Box& other) const {
        return {std::min(left, other.left), std::min(top, other.top), std::max(right, other.right),
                std::max(bottom, other.bottom)};
    }
    bool overlaps(const Box& other) const {
        return left < other.right && other.left < right && top < other.bottom && other.top < bottom;
    }
    bool isCrossedBy(Point from, Point to) const;
};

enum class Align { left, centre, right };

inline constexpr Pen noPen{PenStyle::none};

struct Shape {
    enum Kind { area, line, text };

    Element element;
    Kind kind = area;
    // For a text, the corners of its cell, clockwise from where it begins.
    Points points;
    Brush brush = Brush::none();
    Pen pen = noPen;  // for a text, only its colour is used
    CString characters{};
    DeviceFontPtr font{};
    Align align = Align::left;

    bool isHit(Point at) const;
};

struct Scene {
    SIZE size;
    std::vector<Shape> shapes;

    // Draws nothing outside the destination, and restores the context's state.
    void paint(DeviceContext& context, const RECT& destination) const;

    const Shape* shapeAt(POINT virtualPoint) const;
    // Returns each element once, with the bounds of all its shapes.
    std::vector<Node> nodes() const;
    std::optional<Node> nodeOf(Element element) const;

    RECT toVirtual(const Box& box) const;
    Box fromVirtual(const RECT& box) const;
};

}  // namespace varnock::chart
