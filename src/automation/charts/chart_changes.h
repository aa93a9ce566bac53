// Changes to charts by hosts. A chart's own settings apply to the whole report, so a format event, which
// concerns a single place in it, can't change them.
#pragma once

#include <functional>

#include "automation/objects/report_object_proxy.h"
#include "charts/model/chart_object.h"
#include "charts/model/chart_style.h"

namespace varnock {

// These two refuse with E_POINTER if the report's file had no definition of the chart.
RDChartStyle& styleOf(const RDChartObject& chart);
RDValueGridDefinitionBase& valuesOf(const RDChartObject& chart);

// Refuses with E_ACCESSDENIED while a job runs.
RDChartStyle& styleToChange(const RDChartObject& chart);
// Whether charts of the type can show all the values.
bool typeFitsValues(ChartType type, const RDValueGridDefinitionBase& values);
// Notifies hosts that the chart has changed or, before a summary is deleted, that it will.
void announceChart(RDChartObject& chart);
// Applies a changed style to the graph, and notifies hosts.
void showNewStyle(RDChartObject& chart);
// Calls `change`, which changes what the chart shows. Returns false if a host deleted the chart meanwhile.
bool changeChartValues(RDChartObject& chart, const std::function<void()>& change);

}  // namespace varnock
