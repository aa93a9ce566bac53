// Charts in which several values make one mark: scatter, bubbles, stock, and spans of time.
#include <cmath>

#include "data_marks.h"
#include "families.h"
#include "frame.h"

namespace varnock::chart {
namespace {

// `series` and `group` stay with the point, so that colours, hit areas and labels remain right
// after the points are sorted.
struct DataPoint {
    int series;
    int group;  // the group of its first value
    double x;
    double y;
    double size;
};

// Returns the points. The values of each point follow one another in its series.
std::vector<DataPoint> pointsOf(const ChartData& data) {
    const bool hasSize = data.family() == Family::bubble;
    const int valuesPerPoint = hasSize ? 3 : 2;
    std::vector<DataPoint> points;
    for (int series = 0; series < data.seriesCount(); ++series) {
        // Values left over at the end make no point. With 8 groups, a bubble series has points at
        // groups 0 and 3, and groups 6 and 7 are ignored.
        for (int group = 0; group + valuesPerPoint <= data.groupCount(); group += valuesPerPoint) {
            const auto x = data.value(series, group), y = data.value(series, group + 1);
            // Without sizes, a constant 1 stands in, so that the test below depends on x and y
            // alone. A point that lacks one of its values is left out.
            const auto size = hasSize ? data.value(series, group + 2) : 1;
            if (x && y && size) points.push_back({series, group, *x, *y, *size});
        }
    }
    return points;
}

// Adds a margin, so that marks aren't on the frame. The margin alone doesn't make the axis cross zero.
Extent withMargin(Extent extent, double share) {
    if (extent.isEmpty()) return extent;
    const double margin = (extent.high - extent.low) * share;
    // For an extent from 2 to 102 and a share of 0.03, the margin is 3. The low end would be -1
    // and is held at 0, and the high end becomes 105. An extent that already begins below zero is
    // widened at both ends.
    return {extent.low >= 0 ? std::max(0.0, extent.low - margin) : extent.low - margin, extent.high + margin};
}

// Looks only at the first `count` series, so that further series, which aren't drawn, don't
// stretch the axis. `count` may be larger than the number of series.
Extent extentOfSeries(const ChartData& data, int count) {
    Extent extent;
    for (int series = 0; series < std::min(count, data.seriesCount()); ++series) {
        for (int group = 0; group < data.groupCount(); ++group) extent.add(data.value(series, group));
    }
    return extent;
}

}  // namespace

void drawPoints(Canvas& canvas, const ChartData& data, const Box& area) {
    const Graph& graph = canvas.graph();
    const bool hasSize = data.family() == Family::bubble;
    std::vector<DataPoint> points = pointsOf(data);
    Extent xs, ys;
    double largest = 0;
    for (const DataPoint& point : points) {
        xs.add(point.x);
        ys.add(point.y);
        largest = std::max(largest, std::abs(point.size));
    }
    // Bubbles reach up to 11% of the shorter side beyond their centre, so they need a wider margin
    // than markers.
    const double margin = hasSize ? 0.15 : 0.03;
    // The axes must exist before the frame that lays them out, so their lengths are estimated as
    // 85% of the area. The estimate only decides how many steps they have.
    Frame frame(canvas, area,
                xAxis(canvas, withMargin(xs, margin), Zero::whereNear, area.width() * 0.85, true),
                dataAxis(canvas, dataScaleWishes(graph, withMargin(ys, margin), Zero::whereNear),
                         area.height() * 0.85, false),
                true);
    frame.drawBaseLine();

    // Draws small bubbles over large ones. The areas of bubbles are proportional to their sizes.
    std::ranges::stable_sort(points, {}, [](const DataPoint& point) { return -std::abs(point.size); });
    ValueLabels labels(canvas, data);
    for (const auto& [series, group, x, y, size] : points) {
        // Only y is tested, because the range set in the graph applies to the data axis. The x
        // axis is built from the points themselves.
        if (!frame.shows(y)) continue;
        const Point at = frame.at(x, y);
        const Element element = markOf(object::marker, series, group);
        const Paint paint = data.paint(series);
        if (hasSize) {
            // With a largest size of 100, a size of 25 gets half the largest radius, 5.5% of the
            // shorter side. The minimum of 20 keeps tiny bubbles visible and also serves if all
            // sizes are zero.
            const double radius = std::max(
                20.0, frame.shorterSide() * 0.11 * std::sqrt(largest > 0 ? std::abs(size) / largest : 0));
            const Points circle = arcOf(at, {radius, radius}, 0, 360);
            // A negative size is drawn by its magnitude, so only the empty circle tells it from a
            // positive one.
            if (size < 0)
                canvas.area(element, circle, Brush::none(), paint.linePen());
            else
                canvas.area(element, circle, paint.brush(), paint.edge({PenStyle::solid, 10, white}));
            // The label of a bubble shows its size, while that of a marker shows y. Both are
            // anchored at the upper edge of the mark.
            labels.add(series, group, size, at + above * radius, above);
        } else {
            const MarkerStyle marker = markerStyleOf(graph, data, series);
            canvas.marker(element, at, marker.shape, marker.size, paint);
            labels.add(series, group, y, at + above * (marker.size / 2), above);
        }
    }
    // Labels are collected in the loop and drawn last, so that later marks don't cover them.
    labels.draw(frame.plot());
}

// The series are high and low and, if there are four, open and close.
void drawStock(Canvas& canvas, const ChartData& data, const Box& area) {
    const Graph& graph = canvas.graph();
    // At least two and at most four series are used. With three, the third one can lengthen the
    // line of a group, but there is no bar.
    const int count = std::clamp(graph.get(attribute::extraValuesOfPoint) + 1, 2, 4);
    const ScaleWishes wishes =
        dataScaleWishes(graph, withMargin(extentOfSeries(data, count), 0.03), Zero::notNeeded);
    Frame frame(canvas, area, groupAxis(graph, data), dataAxis(canvas, wishes, area.height() * 0.85, false),
                true);
    frame.drawBaseLine();

    const Paint paint = data.paint(0);
    const double room = frame.groupsLength() / data.groupCount();
    // The bar takes up to 60% of the room of a group. In charts with few groups the fixed limits
    // keep it from growing too wide, and the cross strokes without a bar are half as long.
    const Point half{std::min(room * 0.3, count == 4 ? 110.0 : 55.0), 0};
    const Pen pen{PenStyle::solid, LONG(std::clamp(room / 4, 5.0, 20.0)), paint.colour, LineCap::flat};
    ValueLabels labels(canvas, data);
    for (int group = 0; group < data.groupCount(); ++group) {
        // The line runs from the smallest to the largest value of the group, whichever series they
        // come from. Series in another order, or an opening value above the high one, still give a
        // line that covers them all.
        Extent range;
        for (int series = 0; series < count; ++series) range.add(data.value(series, group));
        if (range.isEmpty()) continue;
        const Element element = markOf(object::riser, 0, group);
        const Point top = frame.at(group, range.high), foot = frame.at(group, range.low);
        canvas.line(element, {top, foot}, pen);
        const auto open = data.value(2, group), close = data.value(3, group);
        // The bar follows the line, so that its fill hides the part of the line inside it. If one
        // of the two values is missing, the group falls back to strokes at both ends.
        if (count == 4 && open && close) {
            // The bar is hollow if the value has risen on that day.
            canvas.area(
                element,
                Box::around({frame.at(group, *open) - half, frame.at(group, *close) + half}).corners(),
                Brush::solid(*close > *open ? white : paint.colour), pen);
        } else {
            for (Point end : {top, foot}) canvas.line(element, {end - half, end + half}, pen);
        }
        labels.add(0, group, range.high, top, above);
    }
    labels.draw(frame.plot());
}

// Draws a horizontal bar for each group, from the date in the first series to that in the second.
void drawSpans(Canvas& canvas, const ChartData& data, const Box& area) {
    const Graph& graph = canvas.graph();
    const ScaleWishes wishes = dataScaleWishes(graph, extentOfSeries(data, 2), Zero::notNeeded);
    Axis groups = groupAxis(graph, data);
    // The labels must be measured here, because the next statement moves `groups` into the frame.
    const double length = (area.width() - sideLabelsWidth(canvas, groups, area)) * 0.9;
    Frame frame(canvas, area, std::move(groups), dataAxis(canvas, wishes, length, true), false);
    frame.drawBaseLine();

    // Half the thickness in units of groups, where 1 is the distance from one group to the next.
    // With 4 groups on a length of 4000, the second term gives 0.16, so a bar is 320 thick. In
    // denser charts 0.32 applies, which leaves about a third of the distance free.
    const double half = std::min(0.32, 160 * data.groupCount() / frame.groupsLength());
    ValueLabels labels(canvas, data);
    for (int group = 0; group < data.groupCount(); ++group) {
        const auto start = data.value(0, group), end = data.value(1, group);
        if (!start || !end) continue;
        // The two points are opposite corners, so a span whose end lies before its start has a bar
        // too. Its label then shows a negative difference.
        Box box = Box::around({frame.at(group - half, *start), frame.at(group + half, *end)});
        // A span that starts and ends on the same date would have no width. It is extended to the
        // right, so its left edge stays at the date.
        box.right = std::max(box.right, box.left + 15);
        canvas.area(markOf(object::riser, 0, group), box.corners(), data.paint(0, group));
        labels.add(0, group, *end - *start, {box.right, box.centre().y}, {1, 0});
    }
    labels.draw(frame.plot());
}

}  // namespace varnock::chart
