#include "automation/charts/chart_changes.h"

#include "model/changes/change_records.h"

namespace varnock {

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

void announceChart(RDChartObject& chart) {
    CZTargetChangeData2 record(chart);
    announce(chart, ReportChange::objectChanged, &record);
}

void showNewStyle(RDChartObject& chart) {
    styleOf(chart).applyToGraph();
    // A job that runs keeps the pictures that it has made.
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
        // In the middle of the change, hosts hear of fields that lose their last use, and may delete the
        // chart.
        const CountedPtr<RDAnalysisObjectDefinition> held(chart.definition());
        dropPages(document);
        chart.invalidateInstances(true);
        change();
        // A chart of the report's groups needs the totals of the innermost that it shows.
        if (living) chart.followGroups();
    }
    markChanged(document);
    if (!living) return false;
    styleOf(chart).applyToGraph();
    return true;
}

}  // namespace varnock
