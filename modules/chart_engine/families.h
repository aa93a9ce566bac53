// The functions that draw each family of charts, in the room that titles and the legend have left.
#pragma once

#include "chart_data.h"

namespace varnock::chart {

// Lays out the whole graph. Reuses the last layout if neither the graph nor the size has changed.
const Scene& layOut(Graph& graph, SIZE twips);

void drawColumns(Canvas& canvas, const ChartData& data, const Box& area);  // bars, lines and areas
void drawPies(Canvas& canvas, const ChartData& data, const Box& area);
void drawSolids(Canvas& canvas, const ChartData& data, const Box& area);  // risers and surfaces
void drawPoints(Canvas& canvas, const ChartData& data, const Box& area);  // scatter and bubbles
void drawStock(Canvas& canvas, const ChartData& data, const Box& area);
void drawSpans(Canvas& canvas, const ChartData& data, const Box& area);
void drawRadar(Canvas& canvas, const ChartData& data, const Box& area);
void drawDials(Canvas& canvas, const ChartData& data, const Box& area);

// Returns the number of pies: one for each group, or only one for the first group. The slices of a pie are
// the series.
int pieCount(const ChartData& data);
double pieTotal(const ChartData& data, int group);
NumberFormat sliceAmountFormat(const Graph& graph, const ChartData& data);

}  // namespace varnock::chart
