// What can't be seen before all export options are set.
#pragma once

#include "export/options/export_option_values.h"

namespace varnock {

// Why the export can't be as the options say, and which of them to set; empty when it can.
CString conflictIn(const ExportOptionValues& options);

}  // namespace varnock
