// Charts for the sales report of the tests.
#pragma once

#include <gmock/gmock.h>

#include "charts/model/chart_object.h"
#include "charts/pages/formatted_chart.h"
#include "model/analysis/detail_value_grid.h"
#include "model/analysis/group_value_grid.h"
#include "support/paged_report.h"

namespace varnock::charts {

inline constexpr ChartType bars{ChartFamily::bar, 0};
inline constexpr ChartType pie{ChartFamily::pie, 30};
inline constexpr RECT defaultRect{0, 0, 7200, 4500};

inline RDChartObject& addChart(const PageDesigner& report, RDSection& in,
                               std::unique_ptr<RDValueGridDefinitionBase> values, ChartType type = bars,
                               const RECT& place = defaultRect) {
    return report.add(RDChartObject::create(in, std::move(values), type), in, place);
}

// Adds a chart that shows the sums of the groups below the section.
inline RDChartObject& addGroupChart(const PageDesigner& report, RDSection& in, ChartType type = bars,
                                    LONG levels = 1, const RECT& place = defaultRect) {
    auto values = std::make_unique<RDGroupValueGridDefinition>(report.report());
    for (LONG level = 0; level < levels; ++level)
        values->addGroupOptions(report.report().getGroupAreaPair(in.getLevel() + level)->groupOptions());
    values->addSummaryField(&report.total(in.getLevel() + levels));
    return addChart(report, in, std::move(values), type, place);
}

// Returns values that the chart computes from the records, grouped by the field `groupedBy`. If this is
// empty, each record is a point.
inline std::unique_ptr<RDDetailValueGridDefinition> detailValues(
    const PageDesigner& report, const CString& groupedBy, const CString& summarized = u"Orders.Amount",
    std::initializer_list<QVSummaryType> operations = {QVSummaryType::sum}) {
    auto values = std::make_unique<RDDetailValueGridDefinition>(report.report());
    values->setForEachRecord(groupedBy.empty());
    if (RDFieldDefinition* field = groupedBy.empty() ? nullptr : &report.field(groupedBy))
        values->addGroupOptions({field, exactCondition(field->valueType()), QVSortDirection::ascending});
    for (const QVSummaryType operation : operations)
        EXPECT_EQ(values->addSummary({.field = &report.field(summarized), .operation = operation}),
                  errors::none);
    return values;
}

}  // namespace varnock::charts
