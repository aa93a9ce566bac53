// Charts with a scale around a centre: radar and dials.
#include <cmath>

#include "data_marks.h"
#include "families.h"
#include "frame.h"

namespace varnock::chart {
namespace {

// Draws a label outside a circle, at this angle.
void labelAround(Canvas& canvas, const Tick& tick, const Font& font, Point centre, double radius,
                 double angle, const Box& area) {
    // A vector of length 1 from the centre towards the label. Its y shifts the text by up to half
    // a line, so that labels above and below the circle clear it, while those at the sides stay
    // level with their angle.
    const Point outwards = onEllipse({}, {1, 1}, angle);
    const Point at = centre + outwards * (radius + gap) + Point{0, outwards.y * font.height / 2};
    // Within about 11 degrees of the vertical, the text is centred. Elsewhere it starts or ends at
    // the anchor and runs away from the circle.
    const Align align = outwards.x > 0.2 ? Align::left : outwards.x < -0.2 ? Align::right : Align::centre;
    const double room = align == Align::left    ? area.right - at.x
                        : align == Align::right ? at.x - area.left
                                                : area.width() / 2;
    // Shortens only names, because a shortened number would be wrong.
    const bool isNumber = tick.element.object == object::dataLabel;
    // A label gives way to one that is already there, so the order of the calls decides which
    // labels survive. A number that is too wide is left out.
    if (canvas.hasLabelAt(at) || (isNumber && canvas.widthOf(tick.text, font) > room + gap / 2)) return;
    canvas.label(tick.element, isNumber ? tick.text : canvas.fitted(tick.text, font, room), font,
                 {at, align});
}

// Finds the room that labels need beside a circle, at most a quarter of the width. `stride` must
// be at least 1, or the loop wouldn't end.
double widthAround(Canvas& canvas, const std::vector<Tick>& ticks, int stride, const Font& font,
                   const Box& area) {
    double widest = 0;
    for (std::size_t i = 0; i < ticks.size(); i += std::size_t(stride))
        widest = std::max(widest, canvas.widthOf(ticks[i].text, font));
    return std::min(widest + gap, area.width() * 0.25);
}

}  // namespace

void drawRadar(Canvas& canvas, const ChartData& data, const Box& area) {
    const Graph& graph = canvas.graph();
    const int groups = data.groupCount();
    // The running sum of each group, used if the series are stacked.
    std::vector<double> piles;
    const auto heightOf = [&](int series, int group) -> std::optional<double> {
        // heightOf() has a state: it clears the sums at the first value of the first series and
        // adds to them on each call. A pass must therefore begin there, go through the series in
        // order and ask for each value once. Both passes below do so. Values 3 and 4 in one group
        // give the heights 3 and 7, and a missing value leaves the sum as it is.
        if (series == 0 && group == 0) piles.assign(std::size_t(groups), 0);
        const auto value = data.value(series, group);
        return value && data.stacking() == Stacking::stacked ? piles[std::size_t(group)] += *value : value;
    };
    Extent extent;
    // The first pass finds the extent of the heights, not of the single values, because the axis
    // must hold the stacked sums.
    for (int series = 0; series < data.seriesCount(); ++series) {
        for (int group = 0; group < groups; ++group) extent.add(heightOf(series, group));
    }

    canvas.hitArea({object::frame}, area.corners());
    const Font &nameFont = canvas.fontOf(object::groupLabel), &valueFont = canvas.fontOf(object::dataLabel);
    const std::vector<Tick> names = groupAxis(graph, data).ticks;
    const int stride = strideFor(groups, 24.5);
    const Box room = area.inset(widthAround(canvas, names, stride, nameFont, area), nameFont.height + gap);
    const double radius = std::max(1.0, std::min(room.width(), room.height()) / 2);
    const Point centre = area.centre();
    const Axis axis = numberAxis(canvas, dataScaleWishes(graph, extent, Zero::always), object::dataLabel,
                                 radius * 1.2, false);
    // Position 0 is the centre and 1 the rim. Group 0 points up and the others follow clockwise:
    // of 12 groups, group 3 is at 90 degrees, on the right. Passing `groups` as the group leads
    // back to the start.
    const auto at = [&](int group, double position) {
        return onEllipse(centre, Point{radius, radius} * position, 360.0 * group / groups);
    };

    for (const Tick& tick : axis.ticks) {
        Points ring = arcOf(centre, Point{radius, radius} * tick.place, 0, 360);
        // The grid is made of polygons if each group has its own spoke. Otherwise, corners would
        // fall between the spokes, and one or two groups make no polygon, so circles are used.
        if (groups >= 3 && stride == 1) {
            ring.clear();
            // Runs one step too far on purpose: the last point repeats the first and closes the
            // ring.
            for (int group = 0; group <= groups; ++group) ring.push_back(at(group, tick.place));
        }
        canvas.line({object::frame}, std::move(ring), gridPen);
    }
    canvas.line({object::frame}, {centre, at(0, 1)}, axisPen);
    // Begins with the name of the largest group, because some names may have no room beside others.
    const int largest = data.largestGroup(), first = largest % stride;
    const int shown = (groups - first + stride - 1) / stride;
    for (int n = 0; n < shown; ++n) {
        // Starts at the largest group and wraps around. In the example above, `largest / stride`
        // is 2, so the order is 7, 1, 4.
        const int group = first + (largest / stride + n) % shown * stride;
        // The spoke of group 0 is the axis, which has been drawn with its own pen.
        if (group > 0) canvas.line({object::frame}, {centre, at(group, 1)}, gridPen);
        labelAround(canvas, names[std::size_t(group)], nameFont, centre, radius, 360.0 * group / groups,
                    area);
    }
    for (const Tick& tick : axis.ticks)
        canvas.label(tick.element, tick.text, valueFont,
                     {.anchor = at(0, tick.place) + Point{-gap * 0.8, valueFont.height * 0.35},
                      .align = Align::right,
                      .hasPlate = true});

    ValueLabels labels(canvas, data);
    // The second pass through heightOf(), again from the first value of the first series.
    for (int series = 0; series < data.seriesCount(); ++series) {
        const Paint paint = data.paint(series);
        const MarkerStyle marker = markerStyleOf(graph, data, series);
        std::vector<std::optional<Point>> corners;
        for (int group = 0; group < groups; ++group) {
            const auto height = heightOf(series, group);
            // A height beyond a range set in the graph is drawn at the end of the axis, not
            // outside the circle. A missing one keeps an empty place, so that the index still
            // equals the group.
            corners.push_back(height ? std::optional(at(group, axis.clampedPlaceOf(*height))) : std::nullopt);
        }
        // Wraps around at both ends: -1 is the last group, and `groups` is the first.
        const auto cornerAt = [&](int group) { return corners[std::size_t((group + groups) % groups)]; };
        // Draws each side by itself, so that a missing value leaves a gap instead of a line across
        // it. The last side joins the last group to the first.
        for (int group = 0; group < groups; ++group) {
            const auto corner = cornerAt(group), next = cornerAt(group + 1);
            if (corner && next)
                canvas.line(markOf(object::dataLine, series), {*corner, *next}, paint.linePen());
        }
        for (int group = 0; group < groups; ++group) {
            const auto corner = cornerAt(group);
            if (!corner) continue;
            const Element element = markOf(object::marker, series, group);
            // The area reacts even if no marker is drawn below.
            canvas.hitArea(element, Box::around({*corner}).inset(-gap, -gap).corners());
            // A corner without neighbours has no line to show it, so it gets a marker whatever the
            // style says.
            const bool isOnLine = groups > 1 && (cornerAt(group - 1) || cornerAt(group + 1));
            if ((marker.isShown && stride == 1) || !isOnLine)
                canvas.marker(element, *corner, marker.shape, marker.size * 0.8, paint);
            // Shows the value itself, not the stacked height. It is read from the data because
            // another call of heightOf() would add it to the sum twice. It exists, since a corner
            // is only set for a value that does.
            labels.add(series, group, *data.value(series, group), *corner, above);
        }
    }
    labels.draw();
}

// If colours tell groups apart, draws a dial for each series, with a needle for each group. Otherwise, draws
// a dial for each group, with a needle for each series.
void drawDials(Canvas& canvas, const ChartData& data, const Box& area) {
    constexpr double sweep = 220;
    const bool byGroup = data.coloursByGroup();
    const int dials = byGroup ? data.seriesCount() : data.groupCount();
    const int needles = byGroup ? data.groupCount() : data.seriesCount();
    // All dials share one extent and one axis, so that equal angles mean equal values on each of
    // them.
    Extent extent;
    for (int series = 0; series < data.seriesCount(); ++series) {
        for (int group = 0; group < data.groupCount(); ++group) extent.add(data.value(series, group));
    }

    canvas.hitArea({object::frame}, area.corners());
    const Font &font = canvas.fontOf(object::dataLabel), &nameFont = canvas.fontOf(object::pieName);
    const std::vector<Box> cells = cellsOf(area, dials, 1.4);
    const Axis axis = numberAxis(canvas, dataScaleWishes(canvas.graph(), extent, Zero::always),
                                 object::dataLabel, std::min(cells[0].width(), cells[0].height()), false);
    // Small dials have neither numbers nor names, and the room for them goes to the dial.
    const bool hasTexts = cells[0].height() > 5 * font.height;
    const double labelWidth = hasTexts ? widthAround(canvas, axis.ticks, 1, font, cells[0]) : 0;
    // The scale is centred on the top: position 0 is at -110 degrees, 0.5 at 0 and 1 at 110.
    const auto angleOf = [&](double position) { return (position - 0.5) * sweep; };

    ValueLabels labels(canvas, data);
    for (int dial = 0; dial < dials; ++dial) {
        const Box& cell = cells[std::size_t(dial)];
        const Box room = cell.inset(labelWidth + gap, hasTexts ? font.height + gap : 0);
        // The arc reaches one radius above the centre, and its ends lie about 0.34 below it, since
        // cos 110° is about -0.34. The height needed is thus about 1.34 times the radius, and 1.4
        // leaves a little to spare.
        const double radius = std::max(1.0, std::min(room.width() / 2, room.height() / 1.4));
        // The dial is higher above its centre than below it, so the centre is moved down. The arc
        // then runs from 0.7 of the radius above the middle of the room to about 0.64 below it.
        const Point centre = room.centre() + Point{0, radius * 0.3}, radii{radius, radius};
        canvas.area({object::frame}, ringSector(centre, radii, 0.82, angleOf(0), angleOf(1)),
                    Brush::solid(gridPen.colour));
        for (const Tick& tick : axis.ticks) {
            const double angle = angleOf(tick.place);
            canvas.line({object::frame},
                        {onEllipse(centre, radii * 0.82, angle), onEllipse(centre, radii, angle)}, axisPen);
            if (hasTexts) labelAround(canvas, tick, font, centre, radius, angle, cell);
        }
        for (int needle = 0; needle < needles; ++needle) {
            const int series = byGroup ? dial : needle, group = byGroup ? needle : dial;
            const auto value = data.value(series, group);
            if (!value) continue;
            // A value beyond the ends of the scale has its needle at the end.
            const double angle = angleOf(axis.clampedPlaceOf(*value));
            // The needle is a thin triangle: two points beside the centre, at right angles to its
            // direction, and a tip that reaches into the ring.
            canvas.area(markOf(object::riser, series, group),
                        {onEllipse(centre, radii * 0.05, angle - 90), onEllipse(centre, radii * 0.92, angle),
                         onEllipse(centre, radii * 0.05, angle + 90)},
                        data.paint(needle));
            labels.add(series, group, *value, onEllipse(centre, radii * 0.55, angle), above);
        }
        // Must follow the needles: the disc is slightly larger than their base, 0.07 against 0.05
        // of the radius, and covers the place where they meet.
        canvas.area({object::frame}, arcOf(centre, radii * 0.07, 0, 360), Brush::solid(axisPen.colour));
        // The name stands in the opening below the centre, where no part of the scale is. A single
        // dial needs no name to tell it from others.
        if (hasTexts && dials > 1)
            canvas.text(byGroup ? markOf(object::pieName, dial) : markOf(object::pieName, none, dial),
                        canvas.fitted(byGroup ? data.seriesLabel(dial) : data.groupLabel(dial), nameFont,
                                      cell.width() - gap),
                        nameFont, {centre + Point{0, radius * 0.4 + nameFont.height * 0.8}, Align::centre});
    }
    labels.draw();
}

}  // namespace varnock::chart
