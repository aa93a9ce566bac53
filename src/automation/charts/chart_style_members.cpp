/*
 * Carries out the changes to a chart's look that need more than storing one value, and translates
 * between the numbers of hosts and those of the chart engine. Each setter first gets the refusals
 * over with, then returns early if nothing would change, and only then writes to the style. After
 * that it calls showNewStyle(), or showNewTemplate() where the graph must be built again. Titles
 * and markers may also go straight to the adapter of the style's own graph, which can be absent.
 * The getters read the style alone.
 */
#include "automation/charts/chart_style_members.h"

#include "charts/adapter/chart_interface.h"
#include "model/analysis/detail_value_grid.h"

namespace varnock::chart_style {

namespace {

// Chart types from this number on, such as gauges, aren't in `QVGraphType`, so hosts can't choose them.
constexpr LONG firstUnnumberedType = 110;
// Dividing a subtype by this gives its family: 22 / 10 is 2, and 101 / 10 is 10.
constexpr LONG typesInFamily = 10;

// The number that hosts use for a chart type, and the engine's subtype. If several numbers have the same
// subtype, hosts get the first of them.
struct TypeNumber {
    LONG forHosts;
    LONG subtype;
};
// The order matters where a subtype repeats. Hosts that set 20 store subtype 20 and then read 21,
// because {21, 20} comes first; likewise 23 is stored as 22 and read as 24. Sorting the rows would
// change what hosts read.
constexpr TypeNumber typeNumbers[] = {{21, 20},   {20, 20},   {22, 21},   {24, 22},   {23, 22},
                                      {25, 23},   {70, 70},   {71, 70},   {72, 70},   {73, 70},
                                      {80, 80},   {82, 80},   {90, 90},   {91, 90},   {100, 100},
                                      {101, 100}, {102, 100}, {103, 100}, {104, 101}, {105, 101}};

// The two member pointers choose the direction, so one table serves both the getter and the
// setter. A number without a row is returned unchanged: 30 stays 30 either way.
LONG translatedType(LONG number, LONG TypeNumber::*from, LONG TypeNumber::*to) {
    const auto* const row = std::ranges::find(typeNumbers, number, from);
    return row == std::end(typeNumbers) ? number : row->*to;
}

// Rebuilds the graph for the style's type and colours.
void showNewTemplate(RDChartObject& chart) {
    // The graph must be rebuilt before showNewStyle() shows it. Callers store the new type or
    // colours in the style first, because the rebuild reads them from there.
    styleOf(chart).rebuildGraph(valuesOf(chart));
    showNewStyle(chart);
}

}  // namespace

LONG Members::GraphType(RDChartObject& chart) {
    const LONG subtype = styleOf(chart).type.subtype;
    if (subtype >= firstUnnumberedType) return host::qvUnknownGraph;
    return translatedType(subtype, &TypeNumber::subtype, &TypeNumber::forHosts);
}

void Members::GraphType(RDChartObject& chart, host::QVGraphType given) {
    constexpr Outcome unsuitableType = Outcome::message(31423);
    RDChartStyle& style = styleToChange(chart);
    require(given >= 0);
    // Numbers from 110 on never change the chart. They are accepted silently if it has such a type
    // already and refused with E_NOTIMPL otherwise.
    if (given >= firstUnnumberedType) return require(style.type.subtype >= firstUnnumberedType, E_NOTIMPL);
    const LONG subtype = translatedType(given, &TypeNumber::forHosts, &TypeNumber::subtype);
    // Compares engine subtypes, not host numbers: giving 20 to a chart that reads as 21 changes
    // nothing, since both stand for subtype 20.
    if (subtype == style.type.subtype) return;
    const ChartType type{static_cast<ChartFamily>(subtype / typesInFamily), subtype};
    // Tested before the type is stored, so a refusal leaves the old type and graph in place.
    require(typeFitsValues(type, valuesOf(chart)), unsuitableType,
            u"Change ConditionFields or SummaryFields first: a pie shows one condition field, for example.");
    style.type = type;
    showNewTemplate(chart);
}

// --- Titles

void TitleText::operator()(RDChartObject& chart, TextView text) const {
    RDChartStyle& style = styleToChange(chart);
    if (style.title(which).text.view() == text) return;
    style.title(which) = {CString(text), false};
    if (which == ChartTitle::data) {
        // The title of the data axis needs placing as well. The style must be applied to the graph
        // first, so that the adapter places the new text, for the chart's current size.
        style.applyToGraph();
        if (DSChartInterface* adapter = style.adapterOnOwnGraph())
            adapter->prepareChart(chart, chart.getSize(), chart_preparation::placeDataTitle);
    }
    showNewStyle(chart);
}

void TitleByDefault::operator()(RDChartObject& chart, bool on) const {
    RDChartStyle& style = styleToChange(chart);
    if (style.title(which).isByDefault == on) return;
    style.setTitleByDefault(which, on);
    showNewStyle(chart);
}

// --- The legend

LONG Members::LegendPosition(RDChartObject& chart) {
    // Adds the model's value as an offset, so the host's places must follow the order of
    // ChartLegendPosition without gaps.
    return host::qvPlaceRight + static_cast<LONG>(styleOf(chart).legendPosition);
}

// Accepts the numbers of older hosts, too: 0 for the right, 1 for the bottom and 2 for a custom place.
// Ignores custom places, which only a designer can set.
void Members::LegendPosition(RDChartObject& chart, LONG position) {
    using enum ChartLegendPosition;
    static constexpr std::pair<LONG, ChartLegendPosition> places[] = {{0, right},
                                                                      {1, bottom},
                                                                      {2, custom},
                                                                      {host::qvPlaceRight, right},
                                                                      {host::qvPlaceLeft, left},
                                                                      {host::qvPlaceBottom, bottom},
                                                                      {host::qvPlaceCustom, custom}};
    RDChartStyle& style = styleToChange(chart);
    const auto* const place = std::ranges::find(places, position, [](const auto& row) { return row.first; });
    require(place != std::end(places));
    if (place->second == custom) return;
    if (std::exchange(style.legendPosition, place->second) != place->second) showNewStyle(chart);
}

// --- Bars, slices and markers

void Members::DataValueNumberFormat(RDChartObject& chart, host::QVNumberFormat format) {
    RDChartStyle& style = styleToChange(chart);
    // Sets a limit of its own, because put() only asks whether the number belongs to the
    // enumeration.
    requireBetween(format, 0, host::qvPercentTwoDecimal);
    put(chart, style.dataValueNumberFormat, format);
}

void Members::BarSize(RDChartObject& chart, host::QVBarSize size) {
    // The size is kept behind barSize() and setBarSize() instead of in a plain field, so this
    // repeats the steps of put() by hand.
    admit(chart, size);
    if (size == BarSize(chart)) return;
    styleOf(chart).setBarSize(size);
    showNewStyle(chart);
}

void Members::MarkerSize(RDChartObject& chart, host::QVMarkerSize size) {
    admit(chart, size);
    if (size == MarkerSize(chart)) return;
    styleOf(chart).setMarkerSize(size);
    // Must follow setMarkerSize(), because markerSizeEngine() gives the adapter the size as the
    // style now has it.
    if (DSChartInterface* adapter = styleOf(chart).adapterOnOwnGraph())
        adapter->setMarkerSize(styleOf(chart).markerSizeEngine());
    showNewStyle(chart);
}

void Members::MarkerShape(RDChartObject& chart, host::QVMarkerShape given) {
    admit(chart, given);
    const auto shape = static_cast<ChartMarkerShape>(given);
    // Stores the shape and compares it with the old one in one step. If they are equal, the
    // adapter and the chart are left alone.
    if (std::exchange(styleOf(chart).markerShape, shape) == shape) return;
    if (DSChartInterface* adapter = styleOf(chart).adapterOnOwnGraph()) adapter->setMarkerShape(shape);
    showNewStyle(chart);
}

void Members::GraphColor(RDChartObject& chart, host::QVGraphColor given) {
    admit(chart, given);
    const auto mode = static_cast<ChartColourMode>(given);
    if (std::exchange(styleOf(chart).graphColor, mode) != mode) showNewTemplate(chart);
}

}  // namespace varnock::chart_style
