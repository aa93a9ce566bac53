#include "automation/charts/chart_changes.h"

#include "automation/frame/explained_refusal.h"
#include "fields/definitions/summary_field.h"
#include "model/analysis/detail_value_grid.h"
#include "model/changes/change_records.h"

namespace varnock {

namespace {

// Hosts may add the total of a group before the group.
bool awaitsGroups(const RDChartObject& chart) {
    const LONG innermost = valuesOf(chart).groupLevel() + valuesOf(chart).getConditionCount();
    return std::ranges::any_of(chart.drawnSummaries(), [&](const RDFieldDefinition* shown) {
        const auto* total = objectCast<RDSummaryFieldDefinition>(shown);
        return total && total->areaPair() && total->areaPair()->groupLevel() > innermost;
    });
}

void requireSuitable(bool suits) {
    constexpr Outcome unsuitableType = Outcome::message(31423);
    require(
        suits, unsuitableType,
        u"Change GraphType, ConditionFields or SummaryFields first: a pie shows one condition field and one "
        u"summary field, for example.");
}

}  // namespace

RDChartStyle& styleOf(const RDChartObject& chart) {
    return existing(chart.chartDefinition()).style();
}

RDValueGridDefinitionBase& valuesOf(const RDChartObject& chart) {
    return existing(chart.getValueGridDefinition());
}

ChartLayout layoutOf(const RDChartObject& chart) {
    const RDValueGridDefinitionBase& values = valuesOf(chart);
    const auto* const standard = objectCast<RDStandardValueGridDefinition>(&values);
    if (!standard) return {values.isSingleSeries() ? 1 : 2, 1};
    const auto* const details = objectCast<RDDetailValueGridDefinition>(&values);
    if (details && details->isForEachRecord())
        return {1, details->getSummaryFieldCount(), ChartLayoutMode::forEachRecord};
    return {standard->getConditionCount(), standard->getSummaryFieldCount()};
}

void requireSuitableType(const RDChartObject& chart, ChartType type) {
    const ChartLayout layout = layoutOf(chart);
    requireSuitable(type.checkSeriesLayout(layout.conditions, layout.summaries, layout.mode).fits);
}

void requireRoomFor(const RDChartObject& chart, const ChartLayout& wanted) {
    const SeriesLayoutProposal suitable =
        styleOf(chart).type.checkSeriesLayout(wanted.conditions, wanted.summaries, wanted.mode);
    requireSuitable(suitable.fits || suitable.conditions > 1 || suitable.summaries > wanted.summaries);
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
        const WORD groups = valuesOf(chart).getConditionCount();
        change();
        // A chart of the report's groups needs the totals of the innermost that it shows.
        if (living && (valuesOf(chart).getConditionCount() < groups || !awaitsGroups(chart)))
            chart.followGroups();
    }
    markChanged(document);
    if (!living) return false;
    styleOf(chart).applyToGraph();
    return true;
}

}  // namespace varnock
