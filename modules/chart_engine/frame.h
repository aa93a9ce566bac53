// The two axes of a flat chart with their labels, titles and gridlines, and the room that they leave for the
// data.
#pragma once

#include "scale.h"

namespace varnock::chart {

class Frame {
public:
    // Draws everything behind the data. If the chart isn't upright, its groups run from the top down. With a
    // `depth`, the back wall is that far to the right and up.
    Frame(Canvas& canvas, const Box& area, Axis groups, Axis values, bool isUpright, double depth = 0);

    const Axis& groups() const { return groups_; }
    const Axis& values() const { return values_; }
    const Box& plot() const { return plot_; }
    bool isUpright() const { return isUpright_; }
    // Returns the offset from the front to the back wall.
    Point depth() const { return {depth_, -depth_}; }
    // Return lengths in twips: that of the groups' axis, and the shorter side of the plot.
    double groupsLength() const { return isUpright_ ? plot_.width() : plot_.height(); }
    double shorterSide() const { return std::min(plot_.width(), plot_.height()); }

    // Returns the place of a value. Values outside the axis's range are placed at its end.
    Point at(double group, double value) const {
        return atPlaces(groups_.placeOf(group), values_.clampedPlaceOf(value));
    }
    bool shows(double value) const { return std::abs(values_.placeOf(value) - 0.5) <= 0.5 + 1e-9; }
    // Draws the line from which bars rise, over everything that is already drawn.
    void drawBaseLine();

private:
    struct LevelLabels;

    Point atPlaces(double group, double value) const;
    void placeAxes(Box area);
    LevelLabels planLevelLabels(const Axis& axis, double length, double maxHeight);
    void drawLevelLabels(const Axis& axis, const LevelLabels& plan, const Box& area);
    void drawGrid();

    Canvas& canvas_;
    Axis groups_;
    Axis values_;
    bool isUpright_;
    double depth_;
    Box plot_;
};

// Returns the width of the labels of an axis at the left side; 0 for numbers that have no room in the area.
double sideLabelsWidth(Canvas& canvas, const Axis& axis, const Box& area);
// Returns 1 if all labels have room, 2 if only every second label has, and so on. Each label needs `need` and
// has `room`.
int strideFor(double need, double room);

}  // namespace varnock::chart
