#include "data_marks.h"

#include <cmath>

#include "number_text.h"

namespace varnock::chart {
namespace {

// Labels take only this many marks and lines into account, because comparing them takes time.
constexpr std::size_t maxMarks = 2000;

bool isDark(const Paint& paint) {
    const COLORREF colour = paint.colour;
    return !paint.isHatched() && 3 * redOf(colour) + 6 * greenOf(colour) + blueOf(colour) < 1400;
}

}  // namespace

NumberFormat tellingFormat(const ChartData& data, const NumberFormat& asked) {
    if (asked.kind != FormatKind::number || asked.scaleDivisor > 1) return asked;
    const double unit = std::pow(10, -std::clamp<int>(asked.decimals, 0, 15));
    bool isRounded = false;
    for (int series = 0; series < data.seriesCount(); ++series) {
        for (int group = 0; group < data.groupCount(); ++group) {
            const double units = std::abs(data.value(series, group).value_or(0)) / unit;
            if (units >= 10) return asked;
            isRounded |= std::abs(units - std::round(units)) > 1e-9;
        }
    }
    return isRounded ? NumberFormat{} : asked;
}

MarkerStyle markerStyleOf(const Graph& graph, const ChartData& data, int series) {
    const Element element = markOf(object::marker, series);
    const short shape = graph.ofSeries(attribute::seriesMarkerShape, series);
    const LONG size = graph.ofSeries(attribute::seriesMarkerSize, series);
    const bool hasOwnShape = !shape || graph.hasOwn(attribute::markerShape.number, element);
    return {data.family() == Family::scatter || graph.ofSeries(attribute::lineMarkers, series) != 2,
            hasOwnShape ? graph.get(attribute::markerShape, element) : shape,
            std::clamp<LONG>(size ? size : graph.get(attribute::markerSize), 100, 4000) / 10.0};
}

ValueLabels::ValueLabels(Canvas& canvas, const ChartData& data, short font)
    : canvas_(canvas),
      data_(data),
      font_(canvas.fontOf(font)),
      format_(tellingFormat(data, canvas.graph().get(attribute::valueLabelFormat))) {
    // If there is less than a line's height for each group, nobody could tell which label belongs to which.
    isCrowded_ = data.groupCount() * font_.height > std::max(canvas.whole().width(), canvas.whole().height());
    for (int series = 0; series < data.seriesCount() && !areShown_; ++series) areShown_ = modeOf(series);
}

short ValueLabels::modeOf(int series) const {
    const Graph& graph = canvas_.graph();
    if (!graph.ofSeries(attribute::showsValueLabels, series)) return 0;
    return graph.get(attribute::valueLabelMode, markOf(object::background, series)) &
           (showsValue | showsName);
}

void ValueLabels::add(int series, int group, double value, Point at, Point direction) {
    if (areShown_) labels_.push_back({series, group, value, at, direction, canvas_.shapeCount()});
}

void ValueLabels::addOn(const Box& mark, int series, int group, double value, double room) {
    if (areShown_)
        labels_.push_back(
            {series, group, value, mark.centre(), {}, canvas_.shapeCount(), mark.width(), room});
}

void ValueLabels::addAround(Point at, double markSize, int series, int group, double value, Point direction) {
    if (areShown_) labels_.push_back({series, group, value, at, direction, canvas_.shapeCount(), markSize});
}

void ValueLabels::noteLine(int series, Point from, Point to) {
    if (areShown_ && lines_.size() < maxMarks) lines_.push_back({series, from, to});
}

void ValueLabels::noteMark(const Box& mark) {
    if (areShown_ && !isCrowded_ && marks_.size() < maxMarks) marks_.push_back(mark);
}

CString ValueLabels::textOf(int series, int group, double value) const {
    const Family family = data_.family();
    const bool hasPoints = family == Family::scatter || family == Family::bubble;
    const bool namesGroups =
        (data_.seriesCount() == 1 && !hasPoints) || family == Family::spans || family == Family::stock;
    const short mode = modeOf(series);
    CString name, number;
    if (mode & showsName) name = namesGroups ? data_.groupLabel(group) : data_.seriesLabel(series);
    if (mode & showsValue) number = numberText(value, format_);
    return canvas_.fitted(name, number, font_, std::max(font_.height * 10, canvas_.widthOf(number, font_)));
}

// Keeps only the labels of the lowest and the highest value of each series.
void ValueLabels::keepExtremes() {
    std::map<int, std::pair<Label, Label>> extremes;
    for (const Label& label : labels_) {
        auto& [lowest, highest] = extremes.try_emplace(label.series, label, label).first->second;
        if (label.value < lowest.value) lowest = label;
        if (label.value > highest.value) highest = label;
    }
    labels_.clear();
    for (const auto& [series, both] : extremes) labels_.insert(labels_.end(), {both.second, both.first});
}

std::optional<TextPlace> ValueLabels::placeAround(const Label& label, TextView text,
                                                  const std::optional<Box>& plot) {
    struct Spot {
        double ahead;
        double across;
    };
    constexpr Spot spots[] = {{1, 0}, {-1, 0}, {1, -0.5}, {1, 0.5}, {1, -1}, {1, 1}, {-1, -1}, {-1, 1}};
    const Point half{canvas_.widthOf(text, font_) / 2, font_.height / 2}, towards = label.direction;
    const Point ahead{towards.x * (label.markWidth / 2 + gap * 0.7 + half.x),
                      towards.y * (label.markWidth / 2 + font_.height * 0.1 + half.y)};
    const Point across{towards.y * half.x, towards.x * half.y};
    const auto placeAt = [&](const Spot& spot) {
        TextPlace place{label.at + ahead * spot.ahead + across * spot.across, Align::centre};
        if (plot)
            place.anchor.x = std::max(std::min(place.anchor.x, plot->right - half.x), plot->left + half.x);
        return place;
    };
    // Whether a line crosses the label. A line of another series also counts if it passes close beside the
    // label, or between the label and its point.
    const auto isCrossed = [&](const TextPlace& place, bool byItsOwn) {
        const Box digits = Box::around({place.anchor}).inset(-half.x, -half.y * 0.7);
        const Point edge{std::clamp(label.at.x, digits.left, digits.right),
                         std::clamp(label.at.y, digits.top, digits.bottom)};
        const Box around = digits.inset(-gap * std::abs(towards.y), -gap * std::abs(towards.x));
        const Box between = Box::around({label.at + (edge - label.at) * 0.1, edge}).inset(-1, -1);
        return std::ranges::any_of(lines_, [&](const Line& line) {
            const bool isItsOwn = line.series == label.series || line.series == none;
            if (isItsOwn) return byItsOwn && digits.isCrossedBy(line.from, line.to);
            return around.isCrossedBy(line.from, line.to) || between.isCrossedBy(line.from, line.to);
        });
    };

    for (const Spot& spot : spots) {
        const TextPlace place = placeAt(spot);
        const Box cell = Box::around({place.anchor}).inset(-half.x, -half.y);
        const bool isInside = !plot || (cell.bottom <= plot->bottom && cell.left >= plot->left);
        if ((isInside || spot.ahead > 0) && canvas_.hasRoomFor(cell) && !isCrossed(place, true)) return place;
    }
    TextPlace place = placeAt(spots[0]);
    place.hasPlate = true;
    return isCrossed(place, false) ? std::nullopt : std::optional(place);
}

void ValueLabels::drawByMark(const Element& element, const Label& label, const std::optional<Box>& plot,
                             std::size_t marksEnd) {
    const Family family = data_.family();
    const bool isSolid = family == Family::risers || family == Family::surface;
    const bool standsOnMarks =
        isCrowded_ || isSolid || family == Family::areas || family == Family::dial || family == Family::radar;
    const Point at = label.at, direction = label.direction;
    TextPlace place{at + Point{direction.x * gap * 0.7, direction.y * font_.height * 0.6},
                    direction.x > 0   ? Align::left
                    : direction.x < 0 ? Align::right
                                      : Align::centre};
    if (canvas_.hasLabelAt(place.anchor)) return;
    const CString text = textOf(label.series, label.group, label.value);
    const double width = canvas_.widthOf(text, font_);
    // Leaves out a label that is too wide. Only a name on an upright bar may extend over the neighbouring
    // bars, because nobody takes it for their value.
    if (width > label.room && (label.room <= label.markWidth || modeOf(label.series) & showsValue)) return;
    if (plot && place.align == Align::centre)
        place.anchor.x = std::max(std::min(place.anchor.x, plot->right - width / 2), plot->left + width / 2);

    Font font = font_;
    if (direction.x == 0 && direction.y == 0) {
        const Paint paint = data_.paint(label.series, label.group);
        place.hasPlate = paint.isHatched() || width > label.markWidth;
        if (isDark(paint) && !place.hasPlate) font.colour = white;
    } else {
        const Box box = Box::around(canvas_.cellOf(text, font, place));
        // Leaves out the value of a hidden mark, because it would seem to belong to the mark in front.
        if (isSolid && (!canvas_.hasRoomFor(box) || canvas_.isCovered(at, label.shape, marksEnd) ||
                        canvas_.isCovered(place.anchor, label.shape, marksEnd)))
            return;
        // Gives negative values a white background, because a line through the minus would hide it.
        place.hasPlate = standsOnMarks || label.value < 0 ||
                         std::ranges::any_of(marks_, [&](const Box& mark) { return mark.overlaps(box); });
    }
    canvas_.label(element, text, font, place);
}

void ValueLabels::draw(const std::optional<Box>& plot) {
    if (isCrowded_) keepExtremes();
    const short object =
        canvas_.graph().get(attribute::graphType).major ? object::valueLabel : object::valueLabel3D;
    const std::size_t marksEnd = canvas_.shapeCount();
    for (const Label& label : labels_) {
        if (!modeOf(label.series)) continue;
        const Element element = markOf(object, label.series, label.group);
        if (data_.family() != Family::lines) {
            drawByMark(element, label, plot, marksEnd);
            continue;
        }
        const CString text = textOf(label.series, label.group, label.value);
        if (const auto place = placeAround(label, text, plot)) canvas_.label(element, text, font_, *place);
    }
}

}  // namespace varnock::chart
