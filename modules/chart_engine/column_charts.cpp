// Bars, lines and areas: a value for each series and group, over named groups or over numbers.
#include <cmath>
#include <numeric>

#include "data_marks.h"
#include "families.h"
#include "frame.h"

namespace varnock::chart {
namespace {

// The part of the data axis that a value covers.
struct Column {
    double from;
    double to;
    double value;
};

// Stacks the values of the series, one after the other.
class Stacks {
public:
    explicit Stacks(const ChartData& data) : data_(data), groups_(std::size_t(data.groupCount())) {
        if (data.stacking() != Stacking::percent) return;
        for (int group = 0; group < data.groupCount(); ++group) {
            double& total = groups_[std::size_t(group)].total = 0;
            for (int series = 0; series < data.seriesCount(); ++series)
                total += std::abs(data.value(series, group).value_or(0));
        }
    }

    std::optional<Column> next(int series, int group) {
        const auto value = data_.value(series, group);
        if (data_.stacking() == Stacking::sideBySide)
            return value ? std::optional(Column{0, *value, *value}) : std::nullopt;
        // Continues an area at a missing value, because a gap would also tear the areas above it.
        if (!value && (data_.family() != Family::areas || data_.seriesCount() == 1)) return std::nullopt;
        Pile& pile = groups_[std::size_t(group)];
        const double share = pile.total > 0 ? value.value_or(0) / pile.total : 0;
        double& end = share < 0 && data_.family() == Family::bars ? pile.below : pile.above;
        end += share;
        return Column{end - share, end, value.value_or(0)};
    }

private:
    struct Pile {
        double above = 0;
        double below = 0;
        double total = 1;
    };

    const ChartData& data_;
    std::vector<Pile> groups_;
};

class ColumnChart {
public:
    ColumnChart(Canvas& canvas, const ChartData& data, const Box& area)
        : canvas_(canvas), data_(data), graph_(canvas.graph()), labels_(canvas, data) {
        orderGroups();
        const bool isUpright = graph_.get(attribute::isUpright);
        const bool hasDepth = graph_.get(attribute::hasDepth) && data.family() != Family::lines;
        const double groupsLength = (isUpright ? area.width() : area.height()) * 0.85;
        Axis groups = groupsAxis(groupsLength, isUpright);
        const double valuesLength =
            isUpright ? area.height() * 0.85 : (area.width() - sideLabelsWidth(canvas, groups, area)) * 0.9;
        const double depth = std::clamp(groupsLength / data.groupCount() * 0.15, 20.0, 130.0);
        frame_.emplace(canvas, area, std::move(groups), valuesAxis(valuesLength, isUpright), isUpright,
                       hasDepth ? depth : 0);
    }

    void draw() {
        if (data_.family() == Family::lines) {
            frame_->drawBaseLine();
            labels_.noteLine(none, frame_->at(frame_->groups().low, 0), frame_->at(frame_->groups().high, 0));
        }
        Stacks stacks(data_);
        if (data_.family() == Family::bars) {
            drawBars(stacks);
        } else {
            for (int series = 0; series < data_.seriesCount(); ++series) drawRuns(stacks, series);
        }
        if (data_.family() != Family::lines) frame_->drawBaseLine();
        labels_.draw(frame_->plot());
    }

private:
    struct Stop {
        int group;
        Column column;
    };
    using Run = std::vector<Stop>;

    double placeOf(int group) const { return data_.hasPairs() ? *data_.x(group) : group; }

    void orderGroups() {
        for (int group = 0; group < data_.groupCount(); ++group) {
            if (!data_.hasPairs() || data_.x(group)) order_.push_back(group);
        }
        if (!data_.hasPairs()) return;
        std::ranges::stable_sort(order_, {}, [&](int group) { return placeOf(group); });
        Extent steps;
        for (std::size_t i = 1; i < order_.size(); ++i) {
            if (const double step = placeOf(order_[i]) - placeOf(order_[i - 1]); step > 0) steps.add(step);
        }
        if (!steps.isEmpty()) groupRoom_ = steps.low;
    }

    Axis groupsAxis(double length, bool isUpright) {
        if (!data_.hasPairs()) return groupAxis(graph_, data_, data_.family() != Family::areas);
        Extent extent;
        for (int group : order_) extent.add(placeOf(group));
        Axis axis = xAxis(canvas_, extent, Zero::notNeeded, length, isUpright);
        if (data_.family() != Family::bars || extent.isEmpty()) return axis;
        // Makes the axis longer, so that the outermost bars have room.
        const Axis plain = axis;
        axis.low = std::min(axis.low, extent.low - groupRoom_ / 2);
        axis.high = std::max(axis.high, extent.high + groupRoom_ / 2);
        for (Tick& tick : axis.ticks) tick.place = axis.placeOf(std::lerp(plain.low, plain.high, tick.place));
        return axis;
    }

    Axis valuesAxis(double length, bool isUpright) {
        Extent extent;
        Stacks stacks(data_);
        for (int series = 0; series < data_.seriesCount(); ++series) {
            for (int group : order_) {
                if (const auto column = stacks.next(series, group)) extent.add(column->to);
            }
        }
        const bool isPlain = data_.stacking() == Stacking::sideBySide;
        ScaleWishes wishes = dataScaleWishes(
            graph_, extent, isPlain && data_.family() == Family::lines ? Zero::whereNear : Zero::always);
        const bool hasZero = holdsZero(wishes);
        const bool labelsStandOut =
            isPlain || (data_.stacking() == Stacking::stacked && data_.family() != Family::bars);
        if (labelsStandOut && labels_.areShown() && !extent.isEmpty()) {
            const double need =
                isUpright ? labels_.height() * 1.5
                          : std::max(labels_.widthOf(extent.low), labels_.widthOf(extent.high)) + gap;
            const bool isBelow = !hasZero || extent.low < 0, isAbove = !hasZero || extent.high > 0;
            const int sides = isBelow && isAbove ? 2 : 1;
            if (hasZero) extent.add(0);
            const double air = (extent.high - extent.low) * need / std::max(length - sides * need, need);
            wishes.extent = {isBelow ? extent.low - air : extent.low,
                             isAbove ? extent.high + air : extent.high};
            // Prevents the axis from including zero only because of the room that was added for labels.
            if (!hasZero) wishes.zero = Zero::notNeeded;
        }
        if (data_.stacking() == Stacking::percent) {
            const bool isPercent = wishes.format.kind == FormatKind::percent;
            wishes.format = {.kind = FormatKind::percent, .decimals = isPercent ? wishes.format.decimals : 0};
        }
        return dataAxis(canvas_, wishes, length, !isUpright);
    }

    double toldBy(const Column& column) const {
        return labels_.tellShares() ? column.to - column.from : column.value;
    }

    // Returns the direction in which values with this sign grow.
    Point outwards(double value) const {
        return (frame_->isUpright() ? above : Point{1, 0}) * (value < 0 ? -1 : 1);
    }

    void drawBars(Stacks& stacks) {
        struct Bar {
            int series;
            int group;
            Box box;
        };
        const bool isPlain = data_.stacking() == Stacking::sideBySide;
        const double filled = 1 - std::clamp<int>(graph_.get(attribute::barGap), 0, 95) / 100.0;
        // Limits the width of bars, which would otherwise be as wide as walls if there are only one or two
        // groups.
        const double room = std::min(groupRoom_, (frame_->groups().high - frame_->groups().low) / 3 *
                                                     (isPlain ? data_.seriesCount() : 1));
        const double width = room * filled / (isPlain ? data_.seriesCount() : 1);

        const double distance = std::abs(frame_->at(groupRoom_, 0).x - frame_->at(0, 0).x);

        std::vector<Bar> bars;
        for (int series = 0; series < data_.seriesCount(); ++series) {
            for (int group : order_) {
                const auto column = stacks.next(series, group);
                if (!column) continue;
                const double start = placeOf(group) - room * filled / 2 + (isPlain ? series * width : 0);
                const Box box =
                    Box::around({frame_->at(start, column->from), frame_->at(start + width, column->to)});
                bars.push_back({series, group, box});
                labels_.noteMark(box);
                if (isPlain) {
                    const Point tip = frame_->at(start + width / 2, column->to);
                    const double back = column->value < 0 ? 0 : frame_->isUpright() ? 0.8 : 1;
                    labels_.add(series, group, column->value, tip + frame_->depth() * back,
                                outwards(column->value));
                } else if (box.height() >= labels_.height() * 0.9) {
                    labels_.addOn(box, series, group, toldBy(*column),
                                  frame_->isUpright() ? distance : box.width());
                }
            }
        }
        const Point depth = frame_->depth();
        if (depth.x > 0) {
            // Draws the bars from left to right and upwards, because each may hide the right side or the top
            // of the previous one.
            std::ranges::stable_sort(bars, {}, [&](const Bar& bar) {
                return frame_->isUpright() ? std::pair(bar.box.left, -bar.box.bottom)
                                           : std::pair(-bar.box.bottom, bar.box.left);
            });
        }
        for (const auto& [series, group, box] : bars) {
            const Element element = markOf(object::riser, series, group);
            const Paint paint = data_.paint(series, group);
            const Points corners = box.corners();
            if (depth.x > 0) {
                drawSide(element, corners[0], corners[1], paint.shaded(1.3));
                drawSide(element, corners[1], corners[2], paint.shaded(0.75));
            }
            canvas_.area(element, corners, paint);
        }
    }

    void drawSide(Element element, Point a, Point b, const Paint& paint) {
        canvas_.area(element, {a, a + frame_->depth(), b + frame_->depth(), b}, paint);
    }

    // Draws a series as lines or areas that end at missing values.
    void drawRuns(Stacks& stacks, int series) {
        Run run;
        const auto flush = [&] {
            if (!run.empty()) data_.family() == Family::lines ? drawLine(series, run) : drawArea(series, run);
            run.clear();
        };
        for (int group : order_) {
            const auto column = stacks.next(series, group);
            if (column)
                run.push_back({group, *column});
            else
                flush();
        }
        flush();
    }

    void drawLine(int series, const Run& run) {
        const Paint paint = data_.paint(series);
        const Element line = markOf(object::dataLine, series);
        const Axis& values = frame_->values();
        // Draws a thinner line if the points are crowded, so that it still looks like a line.
        const double room = frame_->groupsLength() / data_.groupCount();
        Pen pen = paint.linePen();
        pen.width = std::min<decltype(pen.width)>(pen.width, std::clamp(room * 0.6, 10.0, 100.0));
        // Cuts the line where it leaves the axis, whose range the host may have set.
        Points points;
        for (std::size_t i = 1; i < run.size(); ++i) {
            const double a = run[i - 1].column.to, b = run[i].column.to;
            const bool isAbove = a > values.high;
            if (!frame_->shows(a) && !frame_->shows(b) && isAbove == (b > values.high)) continue;
            const auto cut = [&](double value, double whole) {
                const double share =
                    frame_->shows(value) ? whole : (std::clamp(value, values.low, values.high) - a) / (b - a);
                return frame_->at(std::lerp(placeOf(run[i - 1].group), placeOf(run[i].group), share), value);
            };
            if (points.empty()) points.push_back(cut(a, 0));
            points.push_back(cut(b, 1));
            labels_.noteLine(series, points.end()[-2], points.back());
            if (!frame_->shows(b)) canvas_.line(line, std::exchange(points, {}), pen);
        }
        canvas_.line(line, std::move(points), pen);

        MarkerStyle marker = markerStyleOf(graph_, data_, series);
        marker.size = std::min(marker.size, std::max(room * 0.8, 30.0));
        for (const auto& [group, column] : run) {
            if (!frame_->shows(column.to)) continue;
            const Point at = frame_->at(placeOf(group), column.to);
            const Element element = markOf(object::marker, series, group);
            const double reach = std::min(room / 2, gap);
            canvas_.hitArea(element, Box::around({at}).inset(-reach, -gap).corners());
            if (marker.isShown || run.size() == 1)
                canvas_.marker(element, at, marker.shape, marker.size, paint);
            labels_.addAround(at, marker.size, series, group, toldBy(column), outwards(1));
        }
    }

    void drawArea(int series, const Run& run) {
        Points tops, feet;
        for (const auto& [group, column] : run) {
            // Draws a single value as a strip, because it would otherwise be invisible.
            for (double shift : run.size() > 1 ? std::vector{0.0} : std::vector{-0.25, 0.25}) {
                const double position = std::clamp(placeOf(group) + shift * groupRoom_, frame_->groups().low,
                                                   frame_->groups().high);
                tops.push_back(frame_->at(position, column.to));
                feet.push_back(frame_->at(position, column.from));
            }
        }
        const Paint paint = data_.paint(series);
        const Element element = markOf(object::riser, series);
        if (frame_->depth().x > 0) {
            const std::size_t end = frame_->isUpright() ? tops.size() - 1 : 0;
            for (std::size_t i = 1; i < tops.size(); ++i)
                drawSide(element, tops[i - 1], tops[i], paint.shaded(1.3));
            drawSide(element, tops[end], feet[end], paint.shaded(0.75));
        }
        Points outline = tops;
        outline.insert(outline.end(), feet.rbegin(), feet.rend());
        canvas_.area(element, std::move(outline), paint);

        for (std::size_t i = 0; i < run.size(); ++i) {
            const std::size_t before = i ? i - 1 : 0, after = std::min(i + 1, tops.size() - 1);
            const auto half = [&](const Points& edge, std::size_t other) {
                return (edge[i] + edge[other]) * 0.5;
            };
            canvas_.hitArea(markOf(object::riser, series, run[i].group),
                            {half(tops, before), tops[i], half(tops, after), half(feet, after), feet[i],
                             half(feet, before)});
            const auto& [group, column] = run[i];
            if (data_.value(series, group))
                labels_.add(series, group, toldBy(column), frame_->at(placeOf(group), column.to),
                            outwards(column.to));
        }
    }

    Canvas& canvas_;
    const ChartData& data_;
    const Graph& graph_;
    ValueLabels labels_;
    std::vector<int> order_;  // the groups that are drawn, in their order on the axis
    double groupRoom_ = 1;    // the least distance between two groups
    std::optional<Frame> frame_;
};

}  // namespace

void drawColumns(Canvas& canvas, const ChartData& data, const Box& area) {
    ColumnChart(canvas, data, area).draw();
}

}  // namespace varnock::chart
