// How the types of charts and those of the engine correspond.
#pragma once

#include "charts/engine/engine_types.h"
#include "charts/model/chart_type.h"

namespace varnock {

// Tells apart the types that are one to the engine.
enum class ChartVariant { plain, deep, openClose, markers, numberAxis, dateAxis };

struct ChartTypeRow {
    ChartType type;
    chart::EngineType engine;
    ChartVariant variant = ChartVariant::plain;
};

// None for a type that there isn't.
const ChartTypeRow* findChartTypeRow(ChartType type) noexcept;

}  // namespace varnock
