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
    : canvas_(canvas), data_(data), font_(canvas.fontOf(font)) {
    for (int series = 0; series < data.seriesCount() && !areShown_; ++series) areShown_ = modeOf(series);
}

short ValueLabels::modeOf(int series) const {
    const Graph& graph = canvas_.graph();
    if (!graph.ofSeries(attribute::showsValueLabels, series)) return 0;
    return graph.get(attribute::valueLabelMode, markOf(object::background, series)) &
           (showsValue | showsName);
}

void ValueLabels::add(int series, int group, double value, Point at, Point direction) {
    if (areShown_) labels_.push_back({series, group, value, at, direction});
}

void ValueLabels::draw() {
    const NumberFormat format = canvas_.graph().get(attribute::valueLabelFormat);
    const bool namesGroups =
        data_.seriesCount() == 1 || data_.family() == Family::spans || data_.family() == Family::stock;
    const short object =
        canvas_.graph().get(attribute::graphType).major ? object::valueLabel : object::valueLabel3D;
    for (const auto& [series, group, value, at, direction] : labels_) {
        const Point anchor = at + Point{direction.x * gap * 0.7, direction.y * font_.height * 0.6};
        const short mode = modeOf(series);
        if (!mode || canvas_.hasLabelAt(anchor)) continue;

        CString text;
        if (mode & showsName) text = namesGroups ? data_.groupLabel(group) : data_.seriesLabel(series);
        if (mode & showsValue) text += (text.empty() ? u"" : u" ") + numberText(value, format);
        Font font = font_;
        if (direction.x == 0 && direction.y == 0 && isDark(data_.paint(series, group))) font.colour = white;
        const Align align = direction.x > 0 ? Align::left : direction.x < 0 ? Align::right : Align::centre;
        canvas_.label(markOf(object, series, group), canvas_.fitted(text, font, font.height * 10), font,
                      {anchor, align});
    }
}

}  // namespace varnock::chart
