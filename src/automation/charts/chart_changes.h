// How hosts change a chart. Its own settings hold for all its pictures, so no format event may change them.
#pragma once

#include <functional>

#include "automation/objects/report_object_proxy.h"
#include "charts/model/chart_object.h"
#include "charts/model/chart_style.h"

namespace varnock {

// Both are E_POINTER for a chart whose file had no definition.
RDChartStyle& styleOf(const RDChartObject& chart);
RDValueGridDefinitionBase& valuesOf(const RDChartObject& chart);

// E_ACCESSDENIED while a job runs.
RDChartStyle& styleToChange(const RDChartObject& chart);
// Whether charts of the type show all values.
bool typeFitsValues(ChartType type, const RDValueGridDefinitionBase& values);
// Hosts hear that the chart has changed, or is about to.
void announceChart(RDChartObject& chart);
// After a change of the style: the graph takes it, and hosts hear of it.
void showNewStyle(RDChartObject& chart);
// Changes what the chart shows. False when a host deleted the chart meanwhile.
bool changeChartValues(RDChartObject& chart, const std::function<void()>& change);

}  // namespace varnock
