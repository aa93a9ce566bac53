/*
 * Translates between the library's chart types and the engine's, which need a major and minor
 * number plus several graph attributes. One table serves both directions: setChartType looks up a
 * row by chart type and writes it to the graph, and getChartType derives a variant from the
 * attributes and searches for the row with that engine type and variant. setDataOrientation reads
 * the type back from the graph, so the type has to be set before it is called.
 */
#include "charts/adapter/chart_type_table.h"

#include <algorithm>

#include "charts/adapter/chart_interface.h"
#include "charts/adapter/engine_kinds.h"

namespace varnock {

namespace {

// Several rows share an engine type and differ only in the variant, as bar 0 and bar 3 do. Each
// pair of engine type and variant must stay unique, because getChartType takes the first match and
// would never reach a second one.
constexpr ChartTypeRow chartTypeRows[] = {
    {{ChartFamily::bar, 0}, {chart::barMajor, 8}},
    {{ChartFamily::bar, 1}, {chart::barMajor, 4}},
    {{ChartFamily::bar, 2}, {chart::barMajor, 12}},
    {{ChartFamily::bar, 3}, {chart::barMajor, 8}, ChartVariant::deep},
    {{ChartFamily::bar, 4}, {chart::barMajor, 4}, ChartVariant::deep},
    {{ChartFamily::bar, 5}, {chart::barMajor, 12}, ChartVariant::deep},
    {{ChartFamily::line, 10}, {chart::lineMajor, 0}},
    {{ChartFamily::line, 11}, {chart::lineMajor, 4}},
    {{ChartFamily::line, 12}, {chart::lineMajor, 12}},
    {{ChartFamily::line, 13}, {chart::lineMajor, 0}, ChartVariant::markers},
    {{ChartFamily::line, 14}, {chart::lineMajor, 4}, ChartVariant::markers},
    {{ChartFamily::line, 15}, {chart::lineMajor, 12}, ChartVariant::markers},
    {{ChartFamily::area, 20}, {chart::areaMajor, 4}},
    {{ChartFamily::area, 21}, {chart::areaMajor, 12}},
    {{ChartFamily::area, 22}, {chart::areaMajor, 4}, ChartVariant::deep},
    {{ChartFamily::area, 23}, {chart::areaMajor, 12}, ChartVariant::deep},
    {{ChartFamily::pie, 30}, {chart::pieMajor, 0}},
    {{ChartFamily::pie, 31}, {chart::pieMajor, 0}, ChartVariant::deep},
    {{ChartFamily::pie, 32}, {chart::pieMajor, 2}},
    {{ChartFamily::pie, 33}, {chart::pieMajor, 3}},
    {{ChartFamily::doughnut, 40}, {chart::pieMajor, 1}},
    {{ChartFamily::doughnut, 41}, {chart::pieMajor, 4}},
    {{ChartFamily::doughnut, 42}, {chart::pieMajor, 5}},
    {{ChartFamily::riser3D, 50}, {chart::solidMajor, 0}},
    {{ChartFamily::riser3D, 51}, {chart::solidMajor, 5}},
    {{ChartFamily::riser3D, 52}, {chart::solidMajor, 4}},
    {{ChartFamily::riser3D, 53}, {chart::solidMajor, 2}},
    {{ChartFamily::surface3D, 60}, {chart::solidMajor, 15}},
    {{ChartFamily::surface3D, 61}, {chart::solidMajor, 14}},
    {{ChartFamily::surface3D, 62}, {chart::solidMajor, 13}},
    {{ChartFamily::scatter, 70}, {chart::specialMajor, 3}},
    {{ChartFamily::radar, 80}, {chart::specialMajor, 12}},
    {{ChartFamily::radar, 81}, {chart::specialMajor, 13}},
    {{ChartFamily::bubble, 90}, {chart::specialMajor, 17}},
    {{ChartFamily::stock, 100}, {chart::specialMajor, 5}},
    {{ChartFamily::stock, 101}, {chart::specialMajor, 5}, ChartVariant::openClose},
    {{ChartFamily::numericAxis, 110}, {chart::barMajor, 0}, ChartVariant::numberAxis},
    {{ChartFamily::numericAxis, 111}, {chart::lineMajor, 0}, ChartVariant::numberAxis},
    {{ChartFamily::numericAxis, 112}, {chart::areaMajor, 0}, ChartVariant::numberAxis},
    {{ChartFamily::numericAxis, 113}, {chart::barMajor, 0}, ChartVariant::dateAxis},
    {{ChartFamily::numericAxis, 114}, {chart::lineMajor, 0}, ChartVariant::dateAxis},
    {{ChartFamily::numericAxis, 115}, {chart::areaMajor, 0}, ChartVariant::dateAxis},
    {{ChartFamily::gauge, 120}, {chart::specialMajor, 31}},
    {{ChartFamily::gantt, 130}, {chart::specialMajor, 19}},
};

// Returns the number of values that make one point, minus 1.
short extraValuesOf(const ChartTypeRow& row) {
    // setChartType stores this number in the graph and variantOfGraph reads it back, taking 3 as
    // openClose and 1 as plain for stock charts. Change both together.
    switch (row.type.family) {
        case ChartFamily::scatter:
        case ChartFamily::gantt:
            return 1;
        case ChartFamily::bubble:
            return 2;
        case ChartFamily::stock:
            return row.variant == ChartVariant::openClose ? 3 : 1;
        default:
            return 0;
    }
}

// Returns the family of an engine type, even if the table has no row for it. Returns `keptByGraph` for pies
// and other types that only the table knows.
ChartFamily familyOfEngineType(chart::EngineType type) {
    // Surfaces also come out as riser3D here. That matters only for engine types without a row,
    // since a matching row supplies its own family.
    if (type.major == chart::solidMajor) return ChartFamily::riser3D;
    if (type.major == chart::areaMajor) return ChartFamily::area;
    if (type.major == chart::barMajor) return ChartFamily::bar;
    if (type.major == chart::lineMajor) return ChartFamily::line;
    if (chart::isScatterType(type)) return ChartFamily::scatter;
    if (chart::isBubbleType(type)) return ChartFamily::bubble;
    if (type.major == chart::specialMajor && (type.minor == 5 || type.minor == 6)) return ChartFamily::stock;
    if (type.major == chart::specialMajor && type.minor >= 12 && type.minor <= 15) return ChartFamily::radar;
    return ChartFamily::keptByGraph;
}

// Returns the variant of a bar, line, area or stock chart.
std::optional<ChartVariant> variantOfGraph(const ChartGraphHolder& graph) {
    // The order of the tests decides when several attributes are set. Dates come first because
    // setChartType also sets `hasPairs` for the date rows, which would otherwise be read as
    // numberAxis.
    const chart::NumericAxis axis = graph.get(chart::attribute::numericAxis);
    if (axis.isDate) return ChartVariant::dateAxis;
    if (axis.hasPairs) return ChartVariant::numberAxis;
    if (graph.get(chart::attribute::hasDepth)) return ChartVariant::deep;
    if (graph.get(chart::attribute::hasCompoundPoints)) {
        const short extraValues = graph.get(chart::attribute::extraValuesOfPoint);
        if (extraValues == 3 || extraValues == 4) return ChartVariant::openClose;
        // Any other count gives no variant. An empty optional equals no row's variant, so
        // getChartType then returns the bare family.
        return extraValues == 1 ? std::optional(ChartVariant::plain) : std::nullopt;
    }
    // Markers are looked up only for lines, so what the attribute holds for other types has no
    // effect.
    const bool hasMarkers =
        graph.type().major == chart::lineMajor &&
        graph.get(chart::attribute::lineMarkers, {chart::none, 0}).value != chart::lineAlone;
    return hasMarkers ? ChartVariant::markers : ChartVariant::plain;
}

}  // namespace

// The result points into the constant table, so it stays valid and must not be freed. Null means
// that the table has no such type.
const ChartTypeRow* findChartTypeRow(ChartType type) noexcept {
    const auto found = std::ranges::find(chartTypeRows, type, &ChartTypeRow::type);
    return found == std::end(chartTypeRows) ? nullptr : found;
}

bool DSChartInterface::setChartType(ChartType type) {
    // Such a type means that the graph's own settings stand, so leaving them untouched counts as
    // success.
    if (type.family == ChartFamily::keptByGraph) return true;
    const ChartTypeRow* row = findChartTypeRow(type);
    // Fails before anything is written, so an unknown type leaves the graph as it was.
    if (!row) return false;
    if (graph_->type() != row->engine) graph_->set(chart::attribute::graphType, row->engine);
    // Written for each type, so the flags of a previous numeric or date axis are cleared. Depth
    // and markers aren't set in this method, although getChartType also tells rows apart by them.
    graph_->set(chart::attribute::numericAxis,
                {.isDate = row->variant == ChartVariant::dateAxis || type.family == ChartFamily::gantt,
                 .hasPairs = type.family == ChartFamily::numericAxis});
    // Both attributes come from the same number and must agree: a bubble chart stores 2 and true,
    // a bar chart 0 and false.
    graph_->set(chart::attribute::extraValuesOfPoint, extraValuesOf(*row));
    graph_->set(chart::attribute::hasCompoundPoints, extraValuesOf(*row) > 0);
    return true;
}

ChartType DSChartInterface::getChartType() const {
    if (!graph_->handle()) return {ChartFamily::keptByGraph};
    const chart::EngineType engine = graph_->type();
    // Handled ahead of the search because no table row has this minor number.
    if (engine == chart::EngineType{chart::pieMajor, 6})
        return {ChartFamily::doughnut, chart_subtype::proportionalDoughnuts};

    // Holds a family without a particular subtype. It decides which attributes are worth reading
    // and is the answer if no row matches.
    const ChartType unnamed{familyOfEngineType(engine)};
    std::optional<ChartVariant> variant = ChartVariant::plain;
    // For the remaining families the variant stays plain, whatever the attributes say. A gantt
    // chart, for example, has its date flag set and still matches its row.
    if (unnamed.isBarOrLine() || unnamed.family == ChartFamily::area ||
        unnamed.family == ChartFamily::stock) {
        variant = variantOfGraph(*graph_);
    } else if (engine == chart::EngineType{chart::pieMajor, 0} &&
               graph_->get(chart::attribute::pieDepth) > 0) {
        variant = ChartVariant::deep;
    }
    // The row may name another family than `unnamed`: bar type 0 with pairs has the variant
    // numberAxis and is returned as numericAxis 110.
    for (const ChartTypeRow& row : chartTypeRows) {
        if (row.engine == engine && row.variant == variant) return row.type;
    }
    return unnamed;
}

void DSChartInterface::setDataOrientation(bool isSingleSeries) {
    const ChartType type = getChartType();
    // Without a known family, the orientation and colours stored in the graph are kept.
    if (!type.hasFamily()) return;
    if (type.family == ChartFamily::gantt) isSingleSeries = true;
    const chart::EngineType engine = graph_->type();
    // A single series is swapped for pies, so that its values become separate series and thus
    // slices. With several series, bubble and scatter charts are the ones swapped.
    graph_->set(chart::attribute::swapsSeriesAndGroups,
                isSingleSeries ? chart::isPieType(engine)
                               : chart::isBubbleType(engine) || chart::isScatterType(engine));
    graph_->set(chart::attribute::keptOption602, 0);

    // These families join the values of a series into one shape, so a colour for each group would
    // break it up.
    const bool joinsGroups = type.family == ChartFamily::line || type.family == ChartFamily::area ||
                             type.family == ChartFamily::radar;
    // A single series of separate shapes, such as bars, gets a colour for each group. Pies are
    // left out because the swap above has already turned their slices into series, so colouring by
    // series tells them apart.
    const bool isByGroup = isSingleSeries && !chart::isPieType(engine) && !joinsGroups;
    graph_->set(chart::attribute::colourMode, isByGroup ? chart::coloursByGroup : chart::coloursBySeries);
    graph_->set(chart::attribute::keptColourOption, !isByGroup);
}

}  // namespace varnock
