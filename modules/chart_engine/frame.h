// The two axes of a flat chart with their labels, titles and gridlines, and the room that they leave for the
// data.
#pragma once

#include "scale.h"

namespace varnock::chart {

class Frame {
public:
    // Draws all that lies behind the data. The groups of a lying chart run from the top down. With `depth`
    // the back wall stands that far to the right and up.
    Frame(Canvas& canvas, const Box& area, Axis groups, Axis values, bool isUpright, double depth = 0);

    const Axis& groups() const { return groups_; }
    const Axis& values() const { return values_; }
    const Box& plot() const { return plot_; }
    bool isUpright() const { return isUpright_; }
    // From the front to the back wall.
    Point depth() const { return {depth_, -depth_}; }
    // In twips: the length of the axis of groups, and the shorter side.
    double groupsLength() const { return isUpright_ ? plot_.width() : plot_.height(); }
    double shorterSide() const { return std::min(plot_.width(), plot_.height()); }

    // Values beyond the axis stand at its end.
    Point at(double group, double value) const {
        return atPlaces(groups_.placeOf(group), values_.clampedPlaceOf(value));
    }
    bool shows(double value) const { return std::abs(values_.placeOf(value) - 0.5) <= 0.5 + 1e-9; }
    // The line from which bars rise; it goes over them.
    void drawBaseLine();

private:
    struct LevelLabels;

    Point atPlaces(double group, double value) const;
    void placeAxes(Box area);
    LevelLabels planLevelLabels(const Axis& axis, double length, double mostHeight);
    void drawLevelLabels(const Axis& axis, const LevelLabels& plan, const Box& area);
    void drawGrid();

    Canvas& canvas_;
    Axis groups_;
    Axis values_;
    bool isUpright_;
    double depth_;
    Box plot_;
};

// What the labels of an axis at the left side take of the area's width; 0 for numbers that have no room.
double sideLabelsWidth(Canvas& canvas, const Axis& axis, const Box& area);
// Every how many labels one is shown, when each needs `need` and has `room`.
int strideFor(double need, double room);

}  // namespace varnock::chart
