// Each family of charts draws its data into the room that titles and legend have left.
#pragma once

#include "chart_data.h"

namespace varnock::chart {

// Lays out the whole graph, which keeps the result while it and the size stay the same.
const Scene& layOut(Graph& graph, SIZE twips);

void drawColumns(Canvas& canvas, const ChartData& data, const Box& area);  // bars, lines and areas
void drawPies(Canvas& canvas, const ChartData& data, const Box& area);
void drawSolids(Canvas& canvas, const ChartData& data, const Box& area);  // risers and surfaces
void drawPoints(Canvas& canvas, const ChartData& data, const Box& area);  // scatter and bubbles
void drawStock(Canvas& canvas, const ChartData& data, const Box& area);
void drawSpans(Canvas& canvas, const ChartData& data, const Box& area);
void drawRadar(Canvas& canvas, const ChartData& data, const Box& area);
void drawDials(Canvas& canvas, const ChartData& data, const Box& area);

// The slices of a pie are the series; each group has a pie, or only the first.
int pieCount(const ChartData& data);
double pieTotal(const ChartData& data, int group);
NumberFormat sliceAmountFormat(const Graph& graph, const ChartData& data);

}  // namespace varnock::chart
