// Finds, starts and unloads the chart engine module.
#pragma once

#include "charts/engine/engine_types.h"
#include "platform/text/string.h"

namespace varnock {

// Returns false if there is no engine, and doesn't search again until `unloadChartEngine` is called. Throws
// if too many files are open to search.
bool loadChartEngine();
// Unloads the engine. Every chart function then returns its default, and remaining graphs can't be freed.
void unloadChartEngine();

// Sets `name` to the name by which `chart::IOopen` opens the file in memory. Leaves it unchanged without an
// engine.
void GetRamFileName(chart::RamFile* file, CString& name);

}  // namespace varnock
