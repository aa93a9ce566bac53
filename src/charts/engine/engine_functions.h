// The functions of the chart engine. In the library, each one locks the engine and calls the function of the
// same name in the engine module. It returns a default if the module or the function is missing or fails.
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
