#include "chart_data.h"

#include <cmath>

namespace varnock::chart {
namespace {

Family familyOf(EngineType type) {
    switch (type.major) {
        case 0:
            return type.minor >= 13 && type.minor <= 15 ? Family::surface : Family::risers;
        case 1:
            return Family::areas;
        case 3:
            return Family::lines;
        case 4:
            return Family::pies;
        case 5:
            if (type.minor == 5 || type.minor == 6) return Family::stock;
            if (type.minor >= 12 && type.minor <= 15) return Family::radar;
            if (type.minor == 17 || type.minor == 18) return Family::bubble;
            return type.minor == 19 ? Family::spans : type.minor == 31 ? Family::dial : Family::scatter;
        default:
            return Family::bars;
    }
}

// Returns the colour for a graph without given colours: six hues, then lighter shades of them, then darker
// ones.
COLORREF ownColour(int index) {
    constexpr COLORREF hues[] = {rgb(99, 125, 165), rgb(222, 121, 115), rgb(123, 178, 115),
                                 rgb(255, 166, 74), rgb(156, 138, 165), rgb(96, 170, 178)};
    return Paint{hues[index % 6]}.shaded(index < 6 ? 1 : index < 12 ? 1.45 : 0.7).colour;
}

Paint paintOfElement(const Graph& graph, Element element) {
    return {graph.get(attribute::fillColour, element).packed(), graph.get(attribute::fillPattern, element)};
}

template <class Size>
int indexOfLargest(int count, Size sizeOf) {
    int largest = 0;
    double most = 0;
    for (int n = 0; n < count; ++n) {
        if (const double size = sizeOf(n); size > most) most = size, largest = n;
    }
    return largest;
}

}  // namespace

ChartData::ChartData(const Graph& graph)
    : graph_(graph),
      type_(graph.get(attribute::graphType)),
      family_(familyOf(type_)),
      isSwapped_(graph.get(attribute::swapsSeriesAndGroups)),
      reversesSeries_(graph.get(attribute::reversesSeries)),
      seriesCount_(isSwapped_ ? graph.groupCount() : graph.seriesCount()),
      givenGroupCount_(isSwapped_ ? graph.seriesCount() : graph.groupCount()) {
    const bool hasColumns = family_ == Family::bars || family_ == Family::lines || family_ == Family::areas;
    hasPairs_ = hasColumns && graph.get(attribute::numericAxis).hasPairs;
    reversesGroups_ = !hasPairs_ && graph.get(attribute::reversesGroups);
    groupCount_ = hasPairs_ ? givenGroupCount_ / 2 : givenGroupCount_;

    if (hasColumns && type_.minor >= 4 && type_.minor <= 7) stacking_ = Stacking::stacked;
    if (hasColumns && type_.minor == 12) stacking_ = Stacking::percent;
    if (family_ == Family::radar && type_.minor % 2) stacking_ = Stacking::stacked;

    // Charts in which a series is a single line or area can't have a colour for each group.
    const bool hasSingleMarks = family_ == Family::bars || family_ == Family::risers ||
                                family_ == Family::spans || family_ == Family::dial;
    coloursByGroup_ = hasSingleMarks && graph.get(attribute::colourMode) == 2;

    for (int n = 0; n < paletteSize; ++n) {
        const Element element = markOf(object::riserColour, n, n);
        palette_[n] = paintOfElement(graph, element);
        if (!graph.hasOwn(attribute::fillColour.number, element)) palette_[n].colour = ownColour(n);
    }
}

const CString& ChartData::seriesLabel(int series) const {
    return isSwapped_ ? graph_.groupLabel(givenSeries(series)) : graph_.seriesLabel(givenSeries(series));
}

const CString& ChartData::groupLabel(int group) const {
    group = hasPairs_ ? 2 * group : givenGroup(group);
    return isSwapped_ ? graph_.seriesLabel(group) : graph_.groupLabel(group);
}

std::optional<double> ChartData::cell(int series, int group) const {
    series = givenSeries(series);
    group = givenGroup(group);
    return isSwapped_ ? graph_.value(group, series) : graph_.value(series, group);
}

double ChartData::sizeOfSeries(int series) const {
    double size = 0;
    for (int group = 0; group < groupCount_; ++group) size += std::abs(value(series, group).value_or(0));
    return size;
}

double ChartData::sizeOfGroup(int group) const {
    double size = 0;
    for (int series = 0; series < seriesCount_; ++series) size += std::abs(value(series, group).value_or(0));
    return size;
}

int ChartData::largestSeries() const {
    return indexOfLargest(seriesCount_, [this](int series) { return sizeOfSeries(series); });
}

int ChartData::largestGroup() const {
    return indexOfLargest(groupCount_, [this](int group) { return sizeOfGroup(group); });
}

Paint ChartData::paint(int index) const {
    const Element element = markOf(object::riserColour, index, index);
    Paint paint = palette_[index % paletteSize];
    if (index < paletteSize) return paint;
    if (graph_.hasOwn(attribute::fillColour.number, element)) {
        paint.colour = graph_.get(attribute::fillColour, element).packed();
        return paint;
    }
    // Makes every second round of the palette darker, so that it differs from the first.
    return index / paletteSize % 2 ? paint.shaded(0.55) : paint;
}

}  // namespace varnock::chart
