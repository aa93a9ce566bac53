/*
 * Turns the extent of some values, with the settings of the graph, into an axis with two ends and
 * labelled ticks. dataAxis() and xAxis() gather the wishes for an axis and pass them to
 * numberAxis(), which widens the extent, chooses a step by the room that labels need, lists the
 * round values and writes their texts. The ends normally come from that list, so the step must be
 * settled before them, and the texts come last because their decimals depend on the step.
 * groupAxis() takes another path, since groups simply stand at whole numbers.
 */
#include "scale.h"

#include <cmath>

#include "number_text.h"
#include "platform/base/date_fields.h"

namespace varnock::chart {
namespace {

// The most divisions that a graph can ask for. Twice as many limit roundValues().
constexpr int maxDivisions = 100;

// Returns the smallest step that isn't below `least`. Steps are 1, 2 or 5 times a power of ten. Steps such as
// 25 are only used if they are multiples of `unit`.
double roundStep(double least, double unit) {
    // `least` must be above zero, or the logarithm has no usable result. For 23 the power is 10,
    // so the candidates are 10, 20, 25 and 50. With a unit of 1 the result is 25, and with a unit
    // of 10 it is 50, because 25 isn't a multiple of 10.
    const double power = std::pow(10, std::floor(std::log10(least)));
    for (double factor : {1.0, 2.0, 2.5, 5.0}) {
        const double step = factor * power, units = step / unit;
        // The small tolerance accepts a step that equals `least` except for rounding. With the
        // tiny unit of general formats, `units` may overflow to infinity, which equals its own
        // floor, so 25 is still accepted.
        if (step >= least * (1 - 1e-9) && (factor != 2.5 || (power >= 10 && units == std::floor(units))))
            return step;
    }
    // Reached if `least` is above five times the power: 60 gives 100.
    return 10 * power;
}

// Returns the smallest difference that a format shows. A finer step would repeat its labels.
double unitOf(const NumberFormat& format) {
    // These formats choose their own decimals, so they set no limit. The result must still be
    // above zero, because roundStep() divides by it and numberAxis() relies on it as the lowest
    // step.
    if (format.kind < FormatKind::number) return std::numeric_limits<double>::min();
    if (format.kind == FormatKind::date) return 1;
    const int decimals = format.kind == FormatKind::currency ? format.currencyDecimals : format.decimals;
    // A percent format shows a hundred times the value, so its unit is two decimals finer: with
    // one decimal it is 0.001, shown as 0.1%. A divisor has the opposite effect: two decimals in
    // thousands give a unit of 10.
    return std::pow(10, -std::clamp(decimals, 0, 15) - (format.kind == FormatKind::percent ? 2 : 0)) *
           (format.scaleDivisor >= 1 && format.scaleDivisor <= 1e100 ? format.scaleDivisor : 1);
}

// Returns the fewest decimals at which rounding moves the value by less than 1/200 of a step. For
// 2.5 with a step of 0.5, no decimals would move it by 0.5, while one decimal is exact, so the
// result is 1. It stops at 15, about the precision of a double.
int decimalsFor(double value, double step) {
    int decimals = 0;
    const auto isShown = [&](double scale) {
        return std::abs(value * scale - std::round(value * scale)) < step * scale / 200;
    };
    while (decimals < 15 && !isShown(std::pow(10, decimals))) ++decimals;
    return decimals;
}

// Returns the values for the labels: the first is at or below `low`, and the last at or above `high`.
std::vector<double> roundValues(double low, double high, double step) {
    std::vector<double> values;
    // The tolerance keeps rounding errors from adding a step: 0.3 / 0.1 is slightly below 3 in
    // binary and would otherwise be rounded down to 2.
    const double first = std::floor(low / step + 1e-9), last = std::ceil(high / step - 1e-9);
    // Multiplies instead of adding up steps, so that errors don't grow along the axis. The second
    // condition bounds the list if the step is tiny compared with the extent.
    for (int i = 0; i <= last - first && i <= 2 * maxDivisions; ++i) values.push_back((first + i) * step);
    return values;
}

// Returns days or weeks or, for longer steps, the first days of months. Empty for dates beyond the calendar.
std::vector<double> roundDates(double low, double high, int steps) {
    const double days = (high - low) / steps;
    for (double step : {1, 2, 7, 14}) {
        if (days <= step) return roundValues(low, high, step);
    }
    // An empty result isn't an error: numberAxis() then falls back to evenly spaced values.
    const auto start = fieldsFromDate(low);
    if (!start) return {};
    // Begins with whole years, rounded like other steps, and then takes the shortest number of
    // months that is long enough. For 80 days, 6 and 3 months fit but 2 don't, so the step is 3
    // months.
    int months = 12 * int(roundStep(std::clamp(days / 365, 1.0, 1e4), 1));
    for (int step : {6, 3, 2, 1}) months = days <= step * 31 ? step : months;

    std::vector<double> values;
    // Counts months from year 0 and rounds down to a multiple of the step, so that quarters begin
    // in January, April, July and October. For May 2023 and a step of 3, the count 24280 becomes
    // 24279, which is April 2023.
    for (int month = (start->year * 12 + start->month - 1) / months * months;
         values.empty() || values.back() < high; month += months) {
        const auto date = dateFromFields({.year = month / 12, .month = month % 12 + 1, .day = 1});
        if (!date) return {};
        values.push_back(*date);
    }
    return values;
}

Extent widened(const ScaleWishes& wishes) {
    auto [low, high] = wishes.extent.isEmpty() ? Extent{0, 1} : wishes.extent;
    const bool isDate = wishes.format.kind == FormatKind::date;
    if (holdsZero(wishes)) low = std::min(low, 0.0), high = std::max(high, 0.0);
    // Both limits matter: a span that is tiny in itself or beside its values would vanish in
    // rounding, and the positions on the axis would be useless.
    if (high - low > std::max(1e-12, std::abs(low) * 1e-9)) return {low, high};
    if (std::abs(low) < 1e-12) return {0, 1};
    // All values are practically equal here, so room is made on both sides: at least a day for
    // dates, and a tenth for numbers, so that 50 gives 45 to 55.
    const double margin = isDate ? std::max(1.0, std::abs(low) * 1e-9) : std::abs(low) / 10;
    return {low - margin, high + margin};
}

void shorten(NumberFormat& format, double step) {
    // Goes by the step and not by the largest value, so that neighbouring labels stay distinct.
    // With steps of 200,000, the value 1,200,000 becomes 1200K. Formats with set decimals are left
    // as they are.
    if (format.kind >= FormatKind::number || step < 1000) return;
    format.scaleDivisor = step >= 1e6 ? 1e6 : 1e3;
    format.scaleSuffix[0] = step >= 1e6 ? u'M' : u'K';
    format.scaleSuffix[1] = 0;
}

}  // namespace

bool holdsZero(const ScaleWishes& wishes) {
    const auto [low, high] = wishes.extent;
    if (wishes.format.kind == FormatKind::date || wishes.zero == Zero::notNeeded) return false;
    // Zero counts as near if the closer end is less than 1.5 spans away. An extent from 10 to 20
    // gets zero, since 10 is below 15, but one from 100 to 120 doesn't, since 100 is above 30.
    return wishes.zero == Zero::always || std::min(std::abs(low), std::abs(high)) < 1.5 * (high - low);
}

// 3D graphs keep their range and divisions in attributes of their own. A result of 0 divisions
// lets numberAxis() choose the number.
ScaleWishes dataScaleWishes(const Graph& graph, Extent extent, Zero zero) {
    const bool is3D = graph.get(attribute::graphType).major == 0;
    const AxisTicks ticks = graph.get(attribute::dataAxisTicks);
    const Divisions divisions =
        is3D ? graph.get(attribute::divisions3D) : Divisions{ticks.divisionMethod, ticks.divisions};
    return {extent,
            zero,
            graph.get(is3D ? attribute::dataAxisRange3D : attribute::dataAxisRange),
            divisions.method ? std::clamp<int>(divisions.number, 1, maxDivisions) : 0,
            graph.get(attribute::dataAxisFormat),
            graph.get(attribute::dataAxisAutoScale) != 0,
            is3D ? object::dataLabel3D : object::dataLabel};
}

Axis numberAxis(Canvas& canvas, const ScaleWishes& wishes, short fontObject, double length, bool isLevel) {
    const AxisRange& range = wishes.range;
    const double span = range.maximum - range.minimum;
    // A set range is ignored if it is reversed, empty, too narrow for the precision of its values
    // or so wide that calculations could overflow. The extent of the data is then used.
    const bool isManual =
        range.isManual && span < 1e290 && span > std::max(1e-12, std::abs(range.minimum) * 1e-9);
    const auto [low, high] = isManual ? Extent{range.minimum, range.maximum} : widened(wishes);

    NumberFormat format = wishes.format;
    const Font& font = canvas.fontOf(fontObject);
    // The room for one label. On a level axis labels stand side by side, so their width counts,
    // and the two ends stand for the widest. On an upright one the height is enough.
    const double room = !isLevel ? font.height * 2
                                 : std::max(canvas.widthOf(numberText(low, format), font),
                                            canvas.widthOf(numberText(high, format), font)) +
                                       font.height * 1.5;
    const int steps = wishes.divisions ? wishes.divisions : int(std::clamp(length / room, 2.0, 8.0));
    double step = roundStep(std::max((high - low) / steps, unitOf(format)), unitOf(format));

    std::vector<double> values;
    if (wishes.divisions) {
        // Lengthens the step until the set number of steps covers the data. From 15 to 105 with 5
        // steps, a step of 20 reaches only 100, so 25 is taken, which reaches 125. A single step
        // from below zero ends at zero at the latest and could never cover values above it, hence
        // the other conditions.
        while (!isManual && (std::floor(low / step) + steps) * step < high && (steps > 1 || low >= 0) &&
               step < 4 * (high - low))
            step = roundStep(step * 1.01, unitOf(format));
        const bool isRound = !isManual && (std::floor(low / step) + steps) * step >= high;
        const double first = isRound ? std::floor(low / step) * step : low;
        // No round step fits, or the range is set, so the range is divided evenly and the labels
        // may need more decimals.
        if (!isRound) step = (high - low) / steps;
        for (int i = 0; i <= steps; ++i) values.push_back(first + i * step);
    } else if (format.kind == FormatKind::date) {
        values = roundDates(low, high, steps);
    }
    if (values.empty()) values = roundValues(low, high, step);

    Axis axis;
    axis.font = fontObject;
    const bool keepsEnds = isManual || values.size() < 2;
    axis.low = keepsEnds ? low : values.front();
    axis.high = keepsEnds ? high : values.back();
    // Ends the axis soon after the data: dates are long, so their steps are wide, and a whole further step
    // would waste room.
    if (format.kind == FormatKind::date && !keepsEnds && !wishes.divisions) {
        // For data over 100 days the margin is 4. A last date 20 days after the data is more than
        // 12 away, so the axis ends 4 days after the data and that date loses its label. `named`
        // counts the dates that remain, so that at least two keep theirs.
        const double margin = (high - low) / 25;
        std::size_t named = values.size();
        if (named > 2 && axis.high > high + 3 * margin) axis.high = high + margin, --named;
        if (named > 2 && axis.low < low - 3 * margin) axis.low = low - margin;
    }
    // Must come before the decimals are counted, because they apply to the number after division.
    if (wishes.shortens) shorten(format, step);
    const double divisor = format.scaleDivisor >= 1 ? format.scaleDivisor : 1;
    int decimals = 0;
    // All labels share the number of decimals that the most demanding value needs.
    for (double value : values) decimals = std::max(decimals, decimalsFor(value / divisor, step / divisor));
    for (double value : values) {
        const double position = axis.placeOf(value);
        // Drops values outside the axis, which occur with a set range or where the ends of a date
        // axis were cut above. The tolerance keeps ticks that lie on the ends.
        if (position > -1e-9 && position < 1 + 1e-9)
            axis.ticks.push_back({position, numberText(value, format, decimals), {wishes.labelObject}});
    }
    return axis;
}

Axis dataAxis(Canvas& canvas, const ScaleWishes& wishes, double length, bool isLevel) {
    const Graph& graph = canvas.graph();
    Axis axis = numberAxis(canvas, wishes, object::dataLabel, length, isLevel);
    const AxisTicks ticks = graph.get(attribute::dataAxisTicks);
    axis.hasMajorGrid = ticks.majorGrid;
    axis.hasMinorGrid = ticks.minorGrid;
    axis.titleObject = object::dataTitle;
    if (graph.get(attribute::showsDataTitle)) axis.title = graph.title(Title::data);
    return axis;
}

Axis xAxis(Canvas& canvas, Extent extent, Zero zero, double length, bool isLevel) {
    const Graph& graph = canvas.graph();
    // The range, divisions and shortening keep their defaults, because those settings of the graph
    // belong to the data axis.
    ScaleWishes wishes{.extent = extent,
                       .zero = graph.get(attribute::xAxisIncludesZero) ? Zero::always : zero,
                       .format = graph.get(attribute::xAxisFormat),
                       .labelObject = object::xAxisLabel};
    if (graph.get(attribute::numericAxis).isDate && wishes.format.kind != FormatKind::date) {
        wishes.format = defaultNumberFormat();
        wishes.format.kind = FormatKind::date;
    }
    Axis axis = numberAxis(canvas, wishes, object::groupLabel, length, isLevel);
    if (graph.get(attribute::showsGroupsTitle)) axis.title = graph.title(Title::groups);
    return axis;
}

Axis groupAxis(const Graph& graph, const ChartData& data, bool hasMargins) {
    const int count = std::max(data.groupCount(), 1);
    // Half a group is left at both ends, so that bars at the first and last group have room: 4
    // groups run from -0.5 to 3.5. A single group needs it in any case, because both ends would
    // otherwise be 0 and the axis would have no length.
    const double margin = hasMargins || count == 1 ? 0.5 : 0;
    Axis axis;
    axis.low = -margin;
    axis.high = count - 1 + margin;
    axis.namesGroups = true;
    axis.named = data.largestGroup();
    for (int group = 0; group < data.groupCount(); ++group)
        axis.ticks.push_back(
            {axis.placeOf(group), data.groupLabel(group), markOf(object::groupLabel, none, group)});
    if (graph.get(attribute::showsGroupsTitle)) axis.title = graph.title(Title::groups);
    return axis;
}

}  // namespace varnock::chart
