// Finds, starts and unloads the chart engine module.
#pragma once

#include "charts/engine/engine_types.h"
#include "platform/text/string.h"

namespace varnock {

// False when there is no engine, which is not sought again until it was unloaded. Throws when nobody can
// tell, since too many files are open.
bool loadChartEngine();
// Afterwards every chart function answers its default; graphs that are left can't be freed any more.
void unloadChartEngine();

// The name under which IOopen opens the file; without an engine `name` stays as it is.
void GetRamFileName(chart::RamFile* file, CString& name);

}  // namespace varnock
