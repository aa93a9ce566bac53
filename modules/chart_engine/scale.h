// The axes of charts: the places of values, and which values have labels.
#pragma once

#include <limits>

#include "chart_data.h"

namespace varnock::chart {

struct Extent {
    double low = std::numeric_limits<double>::infinity();
    double high = -std::numeric_limits<double>::infinity();

    void add(std::optional<double> value) {
        if (value) low = std::min(low, *value), high = std::max(high, *value);
    }
    bool isEmpty() const { return low > high; }
};

struct Tick {
    double place;  // 0 to 1
    CString text;
    Element element;
};

struct Axis {
    double low = 0;
    double high = 1;
    std::vector<Tick> ticks;
    double named = 0;  // the value whose label is shown even if others have no room
    bool namesGroups = false;
    bool hasMajorGrid = false;
    bool hasMinorGrid = false;
    short font = object::groupLabel;
    short titleObject = object::groupsTitle;
    CString title;

    double placeOf(double value) const { return (value - low) / (high - low); }
    double clampedPlaceOf(double value) const { return std::clamp(placeOf(value), 0.0, 1.0); }
};

enum class Zero { always, whereNear, notNeeded };

struct ScaleWishes {
    Extent extent;
    Zero zero = Zero::always;
    AxisRange range{};
    int divisions = 0;  // 0: as many as are needed for round values
    NumberFormat format{};
    bool shortens = false;
    short labelObject = object::dataLabel;
};

// Returns what the graph's attributes request for its data axis.
ScaleWishes dataScaleWishes(const Graph& graph, Extent extent, Zero zero);

// Whether the axis will include zero if the graph doesn't set its range.
bool holdsZero(const ScaleWishes& wishes);
// Returns an axis with round ends, and with about as many steps as `length` has room for.
Axis numberAxis(Canvas& canvas, const ScaleWishes& wishes, short font, double length, bool isLevel);
// Returns the data axis of a flat chart, with its gridlines and title.
Axis dataAxis(Canvas& canvas, const ScaleWishes& wishes, double length, bool isLevel);
// Returns the axis at right angles to the data axis, for charts that have numbers on both, such as scatter
// charts.
Axis xAxis(Canvas& canvas, Extent extent, Zero zero, double length, bool isLevel);
// Returns an axis on which group n has the value n. With margins, each group is in the middle of its room;
// without them, the first and last group are at the ends of the axis.
Axis groupAxis(const Graph& graph, const ChartData& data, bool hasMargins = true);

}  // namespace varnock::chart
