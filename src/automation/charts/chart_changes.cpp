#include "automation/charts/chart_changes.h"

#include "model/analysis/detail_value_grid.h"
#include "model/changes/change_records.h"

namespace varnock {

namespace {

// Switches between one and several pies or doughnuts if the values require it: a single one would show only
// the first series.
void fitPie(RDChartStyle& style, const RDValueGridDefinitionBase& values) {
    if (!style.type.isPieOrDoughnut() || typeFitsValues(style.type, values)) return;
    using namespace chart_subtype;
    const bool isPie = style.type.family == ChartFamily::pie;
    const LONG single = isPie ? flatPie : doughnut, several = isPie ? severalPies : severalDoughnuts;
    const ChartType other{style.type.family, style.type.isSinglePie() ? several : single};
    if (!typeFitsValues(other, values)) return;
    style.type = other;
    style.rebuildGraph(values);
}

}  // namespace

RDChartStyle& styleOf(const RDChartObject& chart) {
    return existing(chart.chartDefinition()).style();
}

RDValueGridDefinitionBase& valuesOf(const RDChartObject& chart) {
    return existing(chart.getValueGridDefinition());
}

RDChartStyle& styleToChange(const RDChartObject& chart) {
    requireDesign(sectionOf(chart));
    return styleOf(chart);
}

bool typeFitsValues(ChartType type, const RDValueGridDefinitionBase& values) {
    const auto* const standard = objectCast<RDStandardValueGridDefinition>(&values);
    if (!standard) return type.suitsData(values.isSingleSeries() ? 1 : 2, 1);
    const auto* const details = objectCast<RDDetailValueGridDefinition>(&values);
    const LONG conditions = details && details->isForEachRecord() ? 1 : standard->chosenConditionCount();
    return type.suitsData(conditions, standard->getSummaryFieldCount());
}

void announceChart(RDChartObject& chart) {
    CZTargetChangeData2 record(chart);
    announce(chart, ReportChange::objectChanged, &record);
}

void showNewStyle(RDChartObject& chart) {
    styleOf(chart).applyToGraph();
    // Discards the report's pages and the chart's pictures, unless a job is still using them.
    if (!documentOf(chart).isProcessing()) {
        dropPages(documentOf(chart));
        chart.invalidateInstancesOnly(true);
    }
    announceChart(chart);
}

bool changeChartValues(RDChartObject& chart, const std::function<void()>& change) {
    RDReportDocument& document = documentOf(chart);
    const ObservedPtr<RDChartObject> living(&chart);
    {
        // Keeps the chart's definition alive: during the change, hosts are notified of fields that are no
        // longer used, and may delete the chart.
        const CountedPtr<RDAnalysisObjectDefinition> held(chart.definition());
        dropPages(document);
        chart.invalidateInstances(true);
        change();
        // If the chart shows groups of the report, replaces its summaries by those for the innermost group
        // that it now shows.
        if (living) chart.followGroups();
    }
    markChanged(document);
    if (!living) return false;
    fitPie(styleOf(chart), valuesOf(chart));
    styleOf(chart).applyToGraph();
    return true;
}

}  // namespace varnock
