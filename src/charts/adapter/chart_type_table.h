// The chart types of reports and the corresponding types of the chart engine.
#pragma once

#include "charts/engine/engine_types.h"
#include "charts/model/chart_type.h"

namespace varnock {

// Distinguishes chart types that have the same engine type.
enum class ChartVariant { plain, deep, openClose, markers, numberAxis, dateAxis };

struct ChartTypeRow {
    ChartType type;
    chart::EngineType engine;
    ChartVariant variant = ChartVariant::plain;
};

// Returns null if there is no such type.
const ChartTypeRow* findChartTypeRow(ChartType type) noexcept;

}  // namespace varnock
