// Paths made of lines and curves, in fractions of device units, and transforms from other units to these.
#pragma once

#include <vector>

#include "platform/base/types.h"

namespace varnock {

struct PathPoint {
    double x = 0;
    double y = 0;
    friend bool operator==(const PathPoint&, const PathPoint&) = default;
};

// x' = xx × x + xy × y + dx, y' = yx × x + yy × y + dy.
struct Transform {
    double xx = 1;
    double xy = 0;
    double yx = 0;
    double yy = 1;
    double dx = 0;
    double dy = 0;

    PathPoint apply(PathPoint p) const { return {xx * p.x + xy * p.y + dx, yx * p.x + yy * p.y + dy}; }
    // Returns a transform that applies this one first and then `next`.
    Transform then(const Transform& next) const;
    // Returns the identity if the transform has no inverse.
    Transform inverse() const;
    double widthScale() const;   // the length of a horizontal unit after the transform
    double heightScale() const;  // the length of a vertical unit after the transform
    // Returns a transform from positions in a line of text to the device. In the line, x runs along the text
    // and y down from it. The line starts at `origin` and rises by `tenthsOfDegree`.
    static Transform alongLine(PathPoint origin, double tenthsOfDegree);

    friend bool operator==(const Transform&, const Transform&) = default;
};

class Path {
public:
    enum class Step : BYTE { move, line, curve, close };  // a curve takes three points

    void moveTo(PathPoint point) { add(Step::move, point); }
    void lineTo(PathPoint point) { add(Step::line, point); }
    void curveTo(PathPoint first, PathPoint second, PathPoint end);
    void close() { steps_.push_back(Step::close); }
    void addRectangle(const RECT& box);
    // Adds a part of the ellipse in the box, counter-clockwise as seen, with angles in radians. If `joined`,
    // a line connects it to the path so far.
    void addArc(PathPoint topLeft, PathPoint bottomRight, double start, double end, bool joined);

    bool empty() const noexcept { return steps_.empty(); }
    void clear() noexcept {
        steps_.clear();
        points_.clear();
    }
    const std::vector<Step>& steps() const noexcept { return steps_; }
    const std::vector<PathPoint>& points() const noexcept { return points_; }
    void transform(const Transform& transform);
    void append(const Path& other);

private:
    void add(Step step, PathPoint point) {
        steps_.push_back(step);
        points_.push_back(point);
    }

    std::vector<Step> steps_;
    std::vector<PathPoint> points_;
};

}  // namespace varnock
