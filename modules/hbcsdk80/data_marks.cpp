#include "families.h"
#include "number_text.h"

namespace varnock::chart {
namespace {

bool isDark(const Paint& paint) {
    const COLORREF colour = paint.colour;
    return !paint.isHatched() && 3 * redOf(colour) + 6 * greenOf(colour) + blueOf(colour) < 1400;
}

}  // namespace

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
      format_(canvas.graph().get(attribute::valueLabelFormat)) {
    // With less than a line for each group, nobody could tell whose label is which.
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

void ValueLabels::noteMark(const Box& mark) {
    constexpr std::size_t mostMarks = 2000;
    if (areShown_ && !isCrowded_ && marks_.size() < mostMarks) marks_.push_back(mark);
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

// The lowest and the highest value of each series.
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

void ValueLabels::draw(const std::optional<Box>& plot) {
    if (isCrowded_) keepExtremes();
    const short object =
        canvas_.graph().get(attribute::graphType).major ? object::valueLabel : object::valueLabel3D;
    const Family family = data_.family();
    const bool isSolid = family == Family::risers || family == Family::surface;
    const bool standOnMarks =
        isCrowded_ || isSolid || family == Family::areas || family == Family::dial || family == Family::radar;
    const std::size_t marksEnd = canvas_.shapeCount();
    for (const auto& [series, group, value, at, direction, shape, markWidth, room] : labels_) {
        TextPlace place{at + Point{direction.x * gap * 0.7, direction.y * font_.height * 0.6},
                        direction.x > 0   ? Align::left
                        : direction.x < 0 ? Align::right
                                          : Align::centre};
        if (!modeOf(series) || canvas_.hasLabelAt(place.anchor)) continue;
        const CString text = textOf(series, group, value);
        const double width = canvas_.widthOf(text, font_);
        // A name can't be misread, so it may reach over the neighbours of an upright bar.
        if (width > room && (room <= markWidth || modeOf(series) & showsValue)) continue;
        if (plot && place.align == Align::centre) {
            place.anchor.x =
                std::max(std::min(place.anchor.x, plot->right - width / 2), plot->left + width / 2);
        }

        Font font = font_;
        if (direction.x == 0 && direction.y == 0) {
            const Paint paint = data_.paint(series, group);
            place.hasPlate = paint.isHatched() || width > markWidth;
            if (isDark(paint) && !place.hasPlate) font.colour = white;
        } else {
            const Box box = Box::around(canvas_.cellOf(text, font, place));
            // The value of a hidden mark would seem to be that of the mark before it.
            if (isSolid && (!canvas_.hasRoomFor(box) || canvas_.isCovered(at, shape, marksEnd) ||
                            canvas_.isCovered(place.anchor, shape, marksEnd)))
                continue;
            place.hasPlate = standOnMarks ||
                             std::ranges::any_of(marks_, [&](const Box& mark) { return mark.overlaps(box); });
        }
        canvas_.label(markOf(object, series, group), text, font, place);
    }
}

}  // namespace varnock::chart
