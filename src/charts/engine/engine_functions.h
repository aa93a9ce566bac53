// The functions of the chart engine. In the library each takes the chart lock, calls the engine module, and
// answers its default when the module or the function is missing or fails. The module defines the same names.
#pragma once

#include "charts/engine/engine_types.h"

namespace varnock::chart {

extern "C" {
#define CHART_FUNCTION(Result, name, fallback, parameters, arguments) \
    __attribute__((visibility("default"))) Result name parameters;
#define CHART_DIALOG_FUNCTION(Result, name, fallback, parameters) \
    __attribute__((visibility("default"))) Result name parameters;
#include "charts/engine/engine_functions.inc"
#undef CHART_FUNCTION
#undef CHART_DIALOG_FUNCTION
}

}  // namespace varnock::chart
