// Writes the settings of a style to the attributes of its graph, and reads them back.
#include <algorithm>
#include <limits>

#include "charts/adapter/chart_interface.h"
#include "charts/adapter/chart_type_table.h"
#include "charts/adapter/engine_formats.h"
#include "charts/adapter/engine_kinds.h"
#include "charts/model/chart_style.h"
#include "fields/definitions/summary_field.h"
#include "model/analysis/analysis_object.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "totals/chart_values/chart_value_grid.h"

namespace varnock {

namespace {

// Limits a number to the range of a short, because a plain cast would wrap: 40000 becomes 32767
// here, not -25536.
short clampedToWord(LONG value) {
    return static_cast<short>(
        std::clamp<LONG>(value, std::numeric_limits<short>::min(), std::numeric_limits<short>::max()));
}

// --- Enumerations with other numbers in the engine. The codes are in the order of the enumeration.

constexpr short legendPositionCodes[] = {1, 2, 3};
// The position in the array is the value of the enumeration: layout 1 is written as 4, and 4 is
// read as layout 1. Adding or moving a value of PieLegendLayout needs the same change here.
constexpr short pieLegendCodes[] = {5, 4, 3, 2};

// A choice without a code leaves the attribute alone, so that what the graph already has isn't
// replaced by a guess. A negative choice turns into a very large index and fails the same test.
template <class Choice>
void applyChoice(ChartGraphHolder& graph, chart::Attribute<short> attribute, std::span<const short> codes,
                 Choice choice) {
    if (const auto index = static_cast<std::size_t>(choice); index < codes.size())
        graph.set(attribute, codes[index]);
}

// The reverse of applyChoice: the position of the code becomes the choice. The caller names the
// choice for a code that isn't in the list.
template <class Choice>
Choice readChoice(const ChartGraphHolder& graph, chart::Attribute<short> attribute,
                  std::span<const short> codes, Choice otherwise) {
    const auto found = std::ranges::find(codes, graph.get(attribute));
    return found == codes.end() ? otherwise : static_cast<Choice>(found - codes.begin());
}

// --- Labels of data points

constexpr short labelsOutside = 4;
// Bits of `valueLabelMode` for the position of a label, not for its text.
constexpr short labelAbove = 0x100;
// dataPointOfSeries removes these bits before it interprets a mode. Otherwise a label that
// applyDataPoints has placed above its point would be read as mixed.
constexpr short labelPlaceBits = labelAbove | 0x4;

// Turns the one setting for labels into the attributes of the graph, which differ for pies and
// other graphs. readDataPoints is the reverse, so a bit that is added here must be ignored there.
void applyDataPoints(ChartGraphHolder& graph, const RDChartStyle& style) {
    const ChartDataPoint shown = style.dataPoint;
    // Mixed labels can't be described by the style, so the graph keeps those it has.
    if (shown < ChartDataPoint::none || shown >= ChartDataPoint::mixed) return;
    const bool isPie = chart::isPieType(graph.type());
    const auto named = toEngineFormat(style.dataValueNumberFormat);
    // A custom format has no engine format. The graph's own is then used and, where it is set
    // below, written back unchanged.
    const chart::NumberFormat format = named.value_or(graph.get(chart::attribute::valueLabelFormat));
    short mode = shown == ChartDataPoint::label ? chart::showsName : 0;
    if (shown == ChartDataPoint::value) {
        mode = chart::showsValue;
        if (chart::isBubbleType(graph.type())) mode |= chart::showsThirdValue;
        // A pie with a percent format shows the share of each slice. dataPointOfSlices removes
        // this bit, so the style still reads as value.
        if (isPie && format.kind == chart::FormatKind::percent) mode |= chart::showsShare;
    }
    // Sets the formats of a pie even if its slices show no values, because its legend may show amounts.
    if (shown == ChartDataPoint::value || (isPie && named)) {
        if (isPie) graph.set(chart::attribute::sliceLabelFormat, format);
        graph.set(chart::attribute::valueLabelFormat, format);
    }
    if (isPie) {
        graph.set(chart::attribute::sliceLabelMode, {chart::allSeries, mode}, {chart::object::sliceLabel});
        if (shown == ChartDataPoint::label) graph.set(chart::attribute::keptSliceNamePlace, labelsOutside);
        if (shown == ChartDataPoint::value) graph.set(chart::attribute::keptSliceValuePlace, labelsOutside);
    } else {
        // The position is set even if no labels are shown. Whether they appear depends on
        // showsValueLabels, which the next step sets for all series.
        graph.set(chart::attribute::valueLabelMode, static_cast<short>(mode | labelAbove));
        graph.set(chart::attribute::showsValueLabels, {chart::allSeries, shown != ChartDataPoint::none});
    }
}

// Expects a mode without the bits for position and share. The third value of bubbles makes no
// difference: showsValue with showsThirdValue is still value, while showsName with showsValue is
// mixed.
ChartDataPoint dataPointOfMode(int mode) {
    if (mode == 0) return ChartDataPoint::none;
    if (mode == chart::showsName) return ChartDataPoint::label;
    return (mode & ~chart::showsThirdValue) == chart::showsValue ? ChartDataPoint::value
                                                                 : ChartDataPoint::mixed;
}

// Labels that aren't outside the slices count as mixed, because applyDataPoints would move them
// outside if the style named them as label or value.
ChartDataPoint dataPointOfSlices(const ChartGraphHolder& graph) {
    const ChartDataPoint shown = dataPointOfMode(
        graph.get(chart::attribute::sliceLabelMode, {chart::object::sliceLabel}).value & ~chart::showsShare);
    const auto place = shown == ChartDataPoint::label ? chart::attribute::keptSliceNamePlace
                                                      : chart::attribute::keptSliceValuePlace;
    return shown == ChartDataPoint::none || graph.get(place) == labelsOutside ? shown : ChartDataPoint::mixed;
}

// Gives a single answer for all drawn series, or mixed if they differ. A series whose labels are
// hidden counts as mode 0, whatever its stored mode is.
ChartDataPoint dataPointOfSeries(const ChartGraphHolder& graph) {
    const auto modeOf = [&](short series) {
        const chart::Element element{chart::none, series};
        return graph.get(chart::attribute::showsValueLabels, element).value
                   ? graph.get(chart::attribute::valueLabelMode, element)
                   : 0;
    };
    // The first series is read even if nothing is drawn, so a graph without data still has an
    // answer.
    const int mode = modeOf(0);
    for (short series = 1, count = graph.drawnCounts().series; series < count; ++series) {
        // Compares the position bits as well: two series that both show values, one above the
        // points and one elsewhere, are mixed.
        if (modeOf(series) != mode) return ChartDataPoint::mixed;
    }
    return dataPointOfMode(mode & ~labelPlaceBits);
}

void readDataPoints(const ChartGraphHolder& graph, RDChartStyle& style) {
    style.dataPoint = chart::isPieType(graph.type()) ? dataPointOfSlices(graph) : dataPointOfSeries(graph);
    style.dataValueNumberFormat = fromEngineFormat(graph.get(chart::attribute::valueLabelFormat));
}

// --- Axes

struct ScaleAttributes {
    chart::Attribute<short> autoScale;
    chart::Attribute<chart::AxisRange> range;
    chart::Attribute<chart::NumberFormat> format;
};
constexpr ScaleAttributes dataScale{chart::attribute::dataAxisAutoScale, chart::attribute::dataAxisRange,
                                    chart::attribute::dataAxisFormat};
constexpr ScaleAttributes data2Scale{chart::attribute::data2AxisAutoScale, chart::attribute::data2AxisRange,
                                     chart::attribute::data2AxisFormat};
// Differs from dataScale in the range alone, for which solid graphs have an attribute of their
// own.
constexpr ScaleAttributes dataScale3D{chart::attribute::dataAxisAutoScale, chart::attribute::dataAxisRange3D,
                                      chart::attribute::dataAxisFormat};

// Returns the number format to set for an axis. Returns none if the range was automatic and stays so: the
// axis then keeps its format, which may come from a file.
std::optional<chart::NumberFormat> axisFormatFor(const ChartGraphHolder& graph, const ScaleAttributes& scale,
                                                 const ChartAxisSettings& axis,
                                                 const chart::NumberFormat& defaultFormat) {
    // With a manual range, none means that the axis has a custom format, which also leaves the
    // graph's format in place.
    if (!axis.autoRange) return toEngineFormat(axis.numberFormat);
    return graph.get(scale.range).isManual ? std::optional(defaultFormat) : std::nullopt;
}

void applyScale(ChartGraphHolder& graph, const ScaleAttributes& scale, const ChartAxisSettings& axis,
                const chart::NumberFormat& defaultFormat) {
    // Must come before the range is set. axisFormatFor asks the graph whether its range was manual
    // until now, and the new range would overwrite that answer.
    if (const auto format = axisFormatFor(graph, scale, axis, defaultFormat))
        graph.set(scale.format, *format);
    graph.set(scale.autoScale, axis.autoScale);
    graph.set(scale.range, {.isManual = !axis.autoRange, .maximum = axis.maximum, .minimum = axis.minimum});
}

void readScale(const ChartGraphHolder& graph, const ScaleAttributes& scale, ChartAxisSettings& axis) {
    const chart::AxisRange range = graph.get(scale.range);
    axis.autoScale = graph.get(scale.autoScale) != 0;
    axis.autoRange = !range.isManual;
    axis.minimum = range.minimum;
    axis.maximum = range.maximum;
    axis.numberFormat = fromEngineFormat(graph.get(scale.format));
}

void applyTicks(ChartGraphHolder& graph, chart::Attribute<chart::AxisTicks> attribute,
                const ChartAxisSettings& axis) {
    // Starts from the graph's ticks, so that fields that aren't set here keep their values.
    chart::AxisTicks ticks = graph.get(attribute);
    ticks.majorGrid = axis.gridlines == ChartGridlines::major || axis.gridlines == ChartGridlines::both;
    ticks.minorGrid = axis.gridlines == ChartGridlines::minor || axis.gridlines == ChartGridlines::both;
    ticks.divisionMethod = clampedToWord(axis.divisionMethod);
    ticks.divisions = clampedToWord(axis.divisionNumber);
    graph.set(attribute, ticks);
}

void readTicks(const ChartGraphHolder& graph, chart::Attribute<chart::AxisTicks> attribute,
               ChartAxisSettings& axis) {
    using enum ChartGridlines;
    const chart::AxisTicks ticks = graph.get(attribute);
    axis.gridlines = ticks.majorGrid ? (ticks.minorGrid ? both : major) : (ticks.minorGrid ? minor : none);
    axis.divisionMethod = ticks.divisionMethod;
    axis.divisionNumber = ticks.divisions;
}

void applyFlatAxes(ChartGraphHolder& graph, const RDChartStyle& style) {
    // The data axis of a Gantt chart shows dates. When its range becomes automatic again, it must
    // return to a date format, not to the general one. The second data axis has no such case.
    const bool showsDates = style.type.family == ChartFamily::gantt;
    applyScale(graph, dataScale, style.dataAxis, showsDates ? buildDateAxisFormat() : generalAxisFormat());
    applyScale(graph, data2Scale, style.data2Axis, generalAxisFormat());
    applyTicks(graph, chart::attribute::dataAxisTicks, style.dataAxis);
    applyTicks(graph, chart::attribute::data2AxisTicks, style.data2Axis);
}

void readFlatAxes(const ChartGraphHolder& graph, RDChartStyle& style) {
    readScale(graph, dataScale, style.dataAxis);
    readScale(graph, data2Scale, style.data2Axis);
    readTicks(graph, chart::attribute::dataAxisTicks, style.dataAxis);
    readTicks(graph, chart::attribute::data2AxisTicks, style.data2Axis);
    // Clears the gridlines that aren't read from a flat graph, so that none remain in the style
    // from an earlier solid type.
    style.groupGridlines = style.seriesAxis.gridlines = ChartGridlines::none;
}

constexpr chart::Attribute<chart::AxisValue> wallGrids[] = {
    chart::attribute::floorGrid3D, chart::attribute::sideGrid3D, chart::attribute::backGrid3D};

// Returns the gridlines in the order of the engine's axis numbers.
auto gridlinesOfSolid(auto& style) {
    // For a constant style the pointers are to constant gridlines, so this one list serves both
    // applySolidAxes and readSolidAxes, and their axis numbers can't drift apart.
    return std::array{&style.groupGridlines, &style.dataAxis.gridlines, &style.seriesAxis.gridlines};
}

// Solid graphs have their gridlines on three walls and one set of divisions. The style's second
// data axis therefore isn't used here.
void applySolidAxes(ChartGraphHolder& graph, const RDChartStyle& style) {
    for (short axis = 0; const ChartGridlines* gridlines : gridlinesOfSolid(style)) {
        // Gridlines are either on or off here. Major, minor and both all turn them on, and
        // readSolidAxes returns both, so a style with major gridlines doesn't come back the same.
        const WORD isOn = *gridlines == ChartGridlines::none ? 0 : 0xFFFF;
        for (const auto wall : wallGrids) graph.set(wall, {axis, isOn});
        ++axis;
    }
    // Gives the second data axis the same format as the first. This must come before applyScale:
    // once that has made the range automatic, axisFormatFor would find no change and return none.
    if (const auto format = axisFormatFor(graph, dataScale3D, style.dataAxis, generalAxisFormat()))
        graph.set(chart::attribute::data2AxisFormat, *format);
    applyScale(graph, dataScale3D, style.dataAxis, generalAxisFormat());
    graph.set(chart::attribute::divisions3D,
              {clampedToWord(style.dataAxis.divisionMethod), clampedToWord(style.dataAxis.divisionNumber)});
}

void readSolidAxes(const ChartGraphHolder& graph, RDChartStyle& style) {
    for (short axis = 0; ChartGridlines * gridlines : gridlinesOfSolid(style)) {
        // One wall with the gridlines is enough, because applySolidAxes sets all three together
        // but a graph from a file may differ.
        const bool isOn =
            std::ranges::any_of(wallGrids, [&](auto wall) { return graph.get(wall, {}, {axis}).value != 0; });
        *gridlines = isOn ? ChartGridlines::both : ChartGridlines::none;
        ++axis;
    }
    style.data2Axis.gridlines = ChartGridlines::none;
    readScale(graph, dataScale3D, style.dataAxis);
    const chart::Divisions divisions = graph.get(chart::attribute::divisions3D);
    // A solid graph has one set of divisions, so both data axes of the style receive it. The
    // number is raised to at least 1: a stored 0 becomes 1.
    for (ChartAxisSettings* axis : {&style.dataAxis, &style.data2Axis}) {
        axis->divisionMethod = divisions.method;
        axis->divisionNumber = std::max<LONG>(divisions.number, 1);
    }
}

// --- Markers

struct MarkerAttributes {
    short object;
    chart::Attribute<short> shape;
    chart::Attribute<LONG> size;
};

// Chooses the attributes by the type of the graph. Reading and setting must both use this
// function, or a shape that is set on a solid graph would be looked for in the attributes of flat
// ones.
MarkerAttributes markerAttributesOf(chart::EngineType type) {
    if (chart::is3DType(type))
        return {chart::object::marker3D, chart::attribute::keptMarkerShape3D,
                chart::attribute::keptMarkerSize3D};
    return {chart::object::marker, chart::attribute::markerShape, chart::attribute::markerSize};
}

void readMarkers(const ChartGraphHolder& graph, RDChartStyle& style) {
    using enum ChartMarkerShape;
    const MarkerAttributes markers = markerAttributesOf(graph.type());
    // The first series speaks for the whole graph. setMarkerShape writes to it even if there is no
    // data.
    const auto shape = static_cast<ChartMarkerShape>(graph.get(markers.shape, {markers.object, 0, 0}));
    // The engine's number is cast without a check, so a shape that the style has no name for must
    // be caught here. It becomes mixed, which setMarkerShape ignores, so the graph's own shape
    // isn't overwritten.
    const bool isKnown =
        shape == plain || shape == square || shape == circle || shape == diamond || shape == triangle;
    style.markerShape = isKnown ? shape : mixed;
    style.setMarkerSizeEngine(clampedToWord(graph.get(markers.size)));
}

// --- The table of settings

struct StyleBinding {
    // Asked with the engine type of the graph, not the type in the style, and for both directions.
    // A setting that doesn't concern the type is neither written nor read, and the style keeps its
    // old value.
    bool (*concerns)(chart::EngineType);
    // `apply` is null for a setting that is only read, and `read` for one that is only written.
    void (*apply)(ChartGraphHolder&, const RDChartStyle&);
    void (*read)(const ChartGraphHolder&, RDChartStyle&);
};

constexpr bool isAnyType(chart::EngineType) {
    return true;
}

// applyStyle and readStyle go through the rows from top to bottom. A new setting needs a row here
// and no change to either method. The lambdas must not capture anything, because they are
// converted to plain function pointers.
constexpr StyleBinding styleBindings[] = {
    {chart::isTwoAxisType,
     [](auto& graph, auto& style) {
         // Variants other than deep clear the depth, so that it doesn't remain from an earlier
         // type. A type without a row leaves it as it is.
         if (const ChartTypeRow* row = findChartTypeRow(style.type))
             graph.set(chart::attribute::hasDepth, row->variant == ChartVariant::deep);
     },
     nullptr},
    {isAnyType,
     [](auto& graph, auto& style) { graph.set(chart::attribute::keptOption563, style.engineOption); },
     [](auto& graph, auto& style) { style.engineOption = graph.get(chart::attribute::keptOption563); }},
    {isAnyType,
     [](auto& graph, auto& style) {
         // Solid graphs get no legend even if the style asks for one. Reading such a graph then
         // sets showsLegend to false in the style.
         graph.set(chart::attribute::showsLegend, style.showsLegend && !chart::is3DType(graph.type()));
     },
     [](auto& graph, auto& style) { style.showsLegend = graph.get(chart::attribute::showsLegend) != 0; }},
    {isAnyType,
     [](auto& graph, auto& style) {
         applyChoice(graph, chart::attribute::legendPosition, legendPositionCodes, style.legendPosition);
     },
     [](auto& graph, auto& style) {
         // A position that isn't in the list is read as custom.
         style.legendPosition = readChoice(graph, chart::attribute::legendPosition, legendPositionCodes,
                                           ChartLegendPosition::custom);
     }},
    {isAnyType, nullptr, readMarkers},
    {chart::isTwoAxisType,
     [](auto& graph, auto& style) { graph.set(chart::attribute::isUpright, style.isVertical); },
     [](auto& graph, auto& style) { style.isVertical = graph.get(chart::attribute::isUpright) != 0; }},
    {[](chart::EngineType type) { return chart::isTwoAxisType(type) && chart::isBarType(type); },
     [](auto& graph, auto& style) {
         // The engine stores the gap and the style the width, and the two add up to 100: a width
         // of 70 is written as a gap of 30 and read back as 70.
         graph.set(chart::attribute::barGap, clampedToWord(100 - style.barWidth()));
     },
     [](auto& graph, auto& style) {
         style.setBarWidth(clampedToWord(100 - graph.get(chart::attribute::barGap)));
     }},
    {chart::isPieType,
     [](auto& graph, auto& style) {
         // Splits the size evenly between opposite margins. Reading doubles the first margin, so
         // 40 is written as 20 and comes back as 40, while 41 comes back as 40 because the half is
         // rounded down.
         const short margin = style.pieSize / 2;
         graph.set(chart::attribute::pieMargins, {{margin, margin, margin, margin}});
     },
     [](auto& graph, auto& style) {
         style.pieSize = clampedToWord(2 * graph.get(chart::attribute::pieMargins).words[0]);
     }},
    {chart::isPieType,
     [](auto& graph, auto& style) {
         applyChoice(graph, chart::attribute::pieLegendLayout, pieLegendCodes, style.legendLayout);
     },
     [](auto& graph, auto& style) {
         style.legendLayout =
             readChoice(graph, chart::attribute::pieLegendLayout, pieLegendCodes, PieLegendLayout::none);
     }},
    {chart::is3DType,
     [](auto& graph, auto& style) {
         // An angle of 0 means that the style has none, and the graph keeps its own.
         if (style.viewingAngle != 0)
             graph.set(chart::attribute::viewingAngle, clampedToWord(style.viewingAngle));
     },
     [](auto& graph, auto& style) {
         // Larger angles are read as 16, so a graph with 20 gives 16. Smaller ones are unchanged.
         style.viewingAngle = std::min<LONG>(graph.get(chart::attribute::viewingAngle), 16);
     }},
    {isAnyType, applyDataPoints, readDataPoints},
    {chart::isTwoAxisType, applyFlatAxes, readFlatAxes},
    {chart::is3DType, applySolidAxes, readSolidAxes},
};

// Whether one of the values is a percentage. Then the others are shown in percent too, because they share an
// axis.
bool showsShares(const RDAnalysisObject& chart) {
    std::vector<RDFieldDefinition*> shown = chart.drawnSummaries();
    // In a value grid of a cross-tab, the summary of its cells replaces the drawn summaries and
    // alone decides.
    if (const auto* cells = objectCast<RDCrossTabValueGridDefinition>(chart.getValueGridDefinition()))
        shown = {cells->getSummaryField()};
    return std::ranges::any_of(shown, [](const RDFieldDefinition* field) {
        const auto* summary = objectCast<RDSummaryFieldDefinition>(field);
        return summary && summary->isAnyPercentage();
    });
}

}  // namespace

// Writes the whole style to the graph, and does nothing without a graph. The type must be set
// first, because it decides which of the bindings apply.
void DSChartInterface::applyStyle(const RDChartStyle& style) {
    if (!graph_->handle()) return;
    setChartType(style.type);
    applyFonts(style);
    // Taken from the graph after setChartType, so that the bindings match the type it has now.
    const chart::EngineType type = graph_->type();
    for (const StyleBinding& binding : styleBindings) {
        if (binding.apply && binding.concerns(type)) binding.apply(*graph_, style);
    }
}

// The style is input as well as output: its old type decides how a pie is read, and settings that
// don't concern the graph's type keep their old values. Without a graph, nothing changes.
void DSChartInterface::readStyle(RDChartStyle& style) const {
    if (!graph_->handle()) return;
    ChartType found = getChartType();
    // Keeps a single pie or doughnut, even if the graph's type is for several, because the chart has data for
    // only one.
    if (style.type.isSinglePie()) {
        // The result for several pies depends on the depth: 30, as fitTemplateToType sets it,
        // gives a deep pie, and 0 gives a flat one.
        if (found.subtype == chart_subtype::severalDoughnuts) found.subtype = chart_subtype::doughnut;
        if (found.subtype == chart_subtype::severalPies)
            found.subtype =
                graph_->get(chart::attribute::pieDepth) > 0 ? chart_subtype::deepPie : chart_subtype::flatPie;
    }
    style.type = found;
    readFonts(style);
    readTitles(style);
    // Uses the graph's own type, because the correction above changes the style and not the graph.
    const chart::EngineType type = graph_->type();
    for (const StyleBinding& binding : styleBindings) {
        if (binding.read && binding.concerns(type)) binding.read(*graph_, style);
    }
}

// Replaces the whole format with a new one from toEngineFormat, which starts from the engine's
// defaults and so has their currency symbol. Custom formats are left alone, because they have no
// such counterpart.
void DSChartInterface::applyUsersCurrencySymbol(const RDChartStyle& style) {
    const auto apply = [this](chart::Attribute<chart::NumberFormat> attribute, ChartNumberFormat named) {
        const auto format = toEngineFormat(named);
        // Leaves the graph's format alone if it isn't for currency: a format that the chart doesn't use may
        // differ from the style's.
        if (format && format->kind == chart::FormatKind::currency &&
            graph_->get(attribute).kind == format->kind)
            graph_->set(attribute, *format);
    };
    apply(chart::attribute::valueLabelFormat, style.dataValueNumberFormat);
    apply(chart::attribute::sliceLabelFormat, style.dataValueNumberFormat);
    apply(chart::attribute::dataAxisFormat, style.dataAxis.numberFormat);
    apply(chart::attribute::data2AxisFormat, style.data2Axis.numberFormat);
}

// Sets the divisor of percent formats to 100 if the chart shows percentages, and to 1 otherwise or
// if the grid has no owner. Setting a named percent format puts the divisor back to 1, so this
// must be called again after the style is applied.
void DSChartInterface::scalePercentFormats(const DSGridValueBase& grid) {
    const double divisor = grid.getOwner() && showsShares(*grid.getOwner()) ? 100 : 1;
    for (const auto attribute : {chart::attribute::valueLabelFormat, chart::attribute::dataAxisFormat}) {
        chart::NumberFormat format = graph_->get(attribute);
        // Other kinds must keep their divisor. Thousands, for example, would lose the 1000 that
        // makes them thousands.
        if (format.kind != chart::FormatKind::percent) continue;
        format.scaleDivisor = divisor;
        graph_->set(attribute, format);
    }
}

// Flat graphs have the size in two places, for the graph and for its series, and both are set so
// that they agree. Solid graphs have just the first. readMarkers reads the first one in both
// cases.
void DSChartInterface::setMarkerSize(short size) {
    const chart::EngineType type = graph_->type();
    graph_->set(markerAttributesOf(type).size, size);
    if (!chart::is3DType(type)) graph_->set(chart::attribute::seriesMarkerSize, {chart::allSeries, size});
}

void DSChartInterface::setMarkerShape(ChartMarkerShape shape) {
    // Mixed stands for shapes that the style can't name, so there is no number to write.
    if (shape == ChartMarkerShape::mixed) return;
    const chart::EngineType type = graph_->type();
    const MarkerAttributes markers = markerAttributesOf(type);
    const auto code = static_cast<short>(shape);
    // Sets the marker shape of the first series even if the graph has no data, because the style's shape is
    // read from there.
    for (short series = 0, count = std::max<short>(graph_->drawnCounts().series, 1); series < count; ++series)
        graph_->set(markers.shape, code, {markers.object, series});
    // Flat graphs also have a shape in the settings of their series, which must match the one set
    // above.
    if (!chart::is3DType(type)) graph_->set(chart::attribute::seriesMarkerShape, {chart::allSeries, code});
}

// Sets the legend directly, without the test for solid types that applyStyle makes.
void DSChartInterface::setLegendShown(bool isShown) {
    graph_->set(chart::attribute::showsLegend, isShown);
}

// Sets the option to 1 for layout 1 in every case, but for layout 2 only if it is 0, so that
// another value stays. Other layouts are left alone. Layout 1 isn't in pieLegendCodes, so
// readStyle reads it as none.
void DSChartInterface::normalizePieLegend() {
    const short layout = graph_->get(chart::attribute::pieLegendLayout);
    if (layout == 1 || (layout == 2 && graph_->get(chart::attribute::keptPieLegendOption) == 0))
        graph_->set(chart::attribute::keptPieLegendOption, 1);
}

}  // namespace varnock
