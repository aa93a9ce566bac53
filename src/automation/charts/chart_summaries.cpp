// The values that a chart draws, as hosts see them.
#include "automation/charts/chart_changes.h"
#include "automation/charts/chart_collections.h"
#include "automation/fields/summary_request.h"
#include "automation/frame/explained_refusal.h"
#include "automation/grids/cross_tabs_faces.h"
#include "fields/definitions/summary_field.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "model/analysis/detail_value_grid.h"
#include "model/grids/cross_tab_object.h"

namespace varnock {

namespace {

// Returns null for the chart of a grid, which draws one of the grid's summaries.
RDStandardValueGridDefinition* ownValuesOf(const RDChartObject& chart) {
    return objectCast<RDStandardValueGridDefinition>(&valuesOf(chart));
}

using OfSummariesChart = OfModel<RDChartObject>;

// The functions get the parent and not the chart itself, because a host can keep the collection
// after the chart is deleted. They read the chart's values anew at each call, so the collection
// holds no list that could become outdated.
struct ChartSummariesMembers : CollectionMembers {
    static RDChartObject& Parent(RDChartObject& chart) { return chart; }
    // Returns 0 once the chart is deleted.
    static WORD Count(OfSummariesChart* parent) {
        if (!parent->subject()) return 0;
        const RDStandardValueGridDefinition* const values = ownValuesOf(*parent->subject());
        if (values) return values->getSummaryFieldCount();
        const auto* const grid = objectCast<RDCrossTabValueGridDefinition>(&valuesOf(*parent->subject()));
        // The truth value becomes the count: a cross-tab's chart has one summary if its definition
        // is complete and none otherwise. Values of other kinds count as one.
        return !grid || grid->isComplete();
    }
    static RDFieldDefinition* Item(OfSummariesChart& parent, LONG position) {
        // Count() sets the limit for the position, so a position that doesn't fit is refused
        // before any values are read.
        const auto place = static_cast<WORD>(placeOf(position, Count(&parent)));
        if (const auto* values = ownValuesOf(*parent.subject())) return values->getSummaryField(place);
        // Values that are neither standard nor a cross-tab's pass the position check with their
        // count of one, but are refused here with E_NOTIMPL.
        const auto& grid =
            existing(objectCast<RDCrossTabValueGridDefinition>(&valuesOf(*parent.subject())), E_NOTIMPL);
        return &existing(grid.getSummaryField(), DISP_E_BADINDEX);
    }

    static void Add(OfSummariesChart& parent, Argument given) {
        constexpr Outcome invalidGraphType = Outcome::message(30458);
        const FieldReference field = requireField(changeableReportOf(*parent.subject()), given);
        // Keeps the count within a signed 16-bit number: with 32766 summaries one more is allowed,
        // with 32767 none.
        require(Count(&parent) < INT16_MAX);
        // Looks the chart up again after the field has been resolved, and refuses if it no longer
        // exists.
        RDChartObject& chart = existing(parent.subject());
        require(ownValuesOf(chart) != nullptr, invalidGraphType,
                u"The chart shows the summaries of its cross-tab or cube: add the summary there.");
        RDStandardValueGridDefinition& values = *ownValuesOf(chart);
        auto* const details = objectCast<RDDetailValueGridDefinition>(&values);
        const auto* const summary = objectCast<RDSummaryFieldDefinition>(field.get());
        // A chart of details takes any field, because a summary is made for it below. A chart of
        // groups needs a field that is a summary already and has an area pair.
        require(details || (summary && summary->areaPair()), refusal::invalidFieldName,
                u"A chart of groups shows their summaries, such as Sum({table.column}, {table.group}).");
        const auto add = [&] {
            if (details)
                check(details->addSummary(summaryOfRecords(*field.get())));
            else
                values.addSummaryField(field.get());
        };
        // The announcement follows a successful addition, whereas Delete() announces the chart
        // before it removes anything.
        if (changeChartValues(chart, add)) announceChart(chart);
    }

    static void Delete(OfSummariesChart& parent, LONG position) {
        changeableReportOf(*parent.subject());
        const auto place = static_cast<WORD>(placeOf(position, Count(&parent)));
        // Tested after the position, so for the chart of a grid a wrong position gets its own
        // refusal and a right one gets E_NOTIMPL.
        existing(ownValuesOf(*parent.subject()), E_NOTIMPL);
        announceChart(*parent.subject());
        // Fetched again because the announcement has run in between: a chart that is gone by then
        // is refused instead of used.
        RDChartObject& chart = existing(parent.subject());
        changeChartValues(chart, [&] { ownValuesOf(chart)->removeSummaryField(place); });
    }
};

}  // namespace

// Makes a new collection at each call. All of them show the same summaries, since they read them
// from the chart.
CountedPtr<CZCollection> createChartSummaries(RDChartObject& chart) {
    return makeObject<
        Collection<OfSummariesChart, IObjectSummaryFieldDefinitionsFace, ChartSummariesMembers>>(chart);
}

}  // namespace varnock
