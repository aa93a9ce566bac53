// The proxy of a chart, and the settings of the values that it shows.
#include "automation/areas/group_conditions.h"
#include "automation/charts/chart_collections.h"
#include "automation/charts/chart_fonts.h"
#include "automation/charts/chart_style_members.h"
#include "automation/charts/charts_faces.h"
#include "automation/formats/condition_types_interfaces.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "model/analysis/detail_value_grid.h"
#include "model/grids/cross_tab_object.h"

namespace varnock {

namespace {

// Refuses charts that show the report's groups or a grid instead of details, with E_INVALIDARG.
RDDetailValueGridDefinition& detailValuesOf(const RDChartObject& chart) {
    auto* const details = objectCast<RDDetailValueGridDefinition>(&valuesOf(chart));
    require(details != nullptr, E_INVALIDARG,
            u"Only charts of details (qvDetailGraph) have this. Other charts use the report's groups or "
            u"their cross-tab: change those instead.");
    return *details;
}

// Turns the host's position into an index and refuses positions outside the list with
// invalidGroupNumber. The vector is a local copy, but it holds only pointers, so the returned
// reference doesn't depend on it.
RDGroupOptions& detailConditionOf(const RDChartObject& chart, LONG position) {
    const std::vector<RDGroupOptions*> conditions = detailValuesOf(chart).groupOptions();
    return *conditions[placeOf(position, conditions.size(), refusal::invalidGroupNumber)];
}

struct ChartMembers : ReportObjectMembers, ChartStyleMembers, ChartFontMembers {
    // Accepts the conditions that report objects have in general, except horizontal alignment and
    // growing, which a chart refuses.
    static constexpr ObjectConditions ConditionFormula{[](LONG type) {
        return isObjectCondition(type) && type != host::qvHorizontalAlignmentConditionFormulaType &&
               type != host::qvEnableCanGrowConditionFormulaType;
    }};

    static host::QVGraphDataType DataType(RDChartObject& chart) {
        switch (valuesOf(chart).getKind()) {
            case ValueGridKind::detail:
                return host::qvDetailGraph;
            case ValueGridKind::group:
                return host::qvGroupGraph;
            case ValueGridKind::crossTab:
                return host::qvCrossTabGraph;
            // Each kind of values without a case of its own is reported as an OLAP chart.
            default:
                return host::qvOlapGraph;
        }
    }
    static auto ConditionFields(RDChartObject& chart) { return createChartConditions(chart); }
    static auto SummaryFields(RDChartObject& chart) { return createChartSummaries(chart); }
    static RDCrossTabObject& CrossTabObject(RDChartObject& chart) {
        const auto* const values = objectCast<RDCrossTabValueGridDefinition>(&valuesOf(chart));
        // Tests the kind of the values first and then whether they have a grid object. Both
        // failures give the same refusal, so the dereference below never meets null.
        require(values && values->gridObject(), E_INVALIDARG,
                u"Only charts of type qvCrossTabGraph have a cross-tab.");
        return *values->gridObject();
    }

    // --- Charts of details
    static bool EnableForEachRecord(RDChartObject& chart) { return detailValuesOf(chart).isForEachRecord(); }
    static void EnableForEachRecord(RDChartObject& chart, bool on) {
        // Comes before the comparison, so a report that can't be changed refuses the call even if
        // the setting has this value already.
        changeableReportOf(chart);
        RDDetailValueGridDefinition& values = detailValuesOf(chart);
        if (on == values.isForEachRecord()) return;
        // Announces the chart only if changeChartValues() reports success. An unchanged setting
        // has returned above and causes neither new values nor an announcement.
        if (changeChartValues(chart, [&] { values.setForEachRecord(on); })) announceChart(chart);
    }

    static bool EnableSummarizeValues(RDChartObject& chart) {
        // Reads the setting at index 0 to answer for the whole chart, while the setter passes no
        // index. The setter also compares with index 0 to decide whether there is anything to do.
        return detailValuesOf(chart).summarizesValues(0);
    }
    static void EnableSummarizeValues(RDChartObject& chart, bool on) {
        changeableReportOf(chart);
        RDDetailValueGridDefinition& values = detailValuesOf(chart);
        if (on == values.summarizesValues(0)) return;
        if (changeChartValues(chart, [&] { values.setSummarizesValues(on); })) announceChart(chart);
    }

    static QVSortDirection ConditionFieldSortOrder(RDChartObject& chart, LONG position) {
        return detailConditionOf(chart, position).sortDirection();
    }
    static void ConditionFieldSortOrder(RDChartObject& chart, LONG position,
                                        host::QVSortDirection direction) {
        changeableReportOf(chart);
        RDGroupOptions& options = detailConditionOf(chart, position);
        // Hosts can pass any number as an enumeration, so the number is checked before the cast
        // below. The position was checked earlier: if both are wrong, the host gets the refusal
        // for the position.
        requireMember(direction);
        // The cast keeps the number, so the host's enumeration and the model's must number the
        // directions alike.
        changeChartValues(chart, [&] { options.setSortDirection(static_cast<QVSortDirection>(direction)); });
    }

    static Variant SpecifiedGroups(RDChartObject& chart, LONG position) {
        return specifiedGroupsToVariant(detailConditionOf(chart, position));
    }
    static void SpecifiedGroups(RDChartObject& chart, LONG position, Argument groups) {
        changeableReportOf(chart);
        RDGroupOptions& options = detailConditionOf(chart, position);
        // Converts the whole list before the change begins, so a refused list leaves the chart's
        // groups as they were. The conversion needs the options of the condition that the groups
        // belong to.
        const RDValueRangeList list = specifiedGroupsFromVariant(options, groups.value());
        changeChartValues(chart, [&] { options.setSpecifiedGroups(&list); });
    }
};

using RDChartObjectProxy = Proxy<RDChartObject, IGraphObjectFace, ChartMembers, ChartFontObjects>;
// No code uses this object by name: constructing it at program start is what registers the proxy
// class for charts.
const ProxyRegistration<RDChartObject, RDChartObjectProxy> chartRegistration;

}  // namespace

}  // namespace varnock
