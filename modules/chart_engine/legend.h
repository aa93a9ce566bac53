// The legend of a chart.
#pragma once

#include "chart_data.h"

namespace varnock::chart {

// Draws the legend, if the graph has one, and takes its room out of `area`. Entries without room are left
// out.
void drawLegend(Canvas& canvas, const ChartData& data, Box& area);

}  // namespace varnock::chart
