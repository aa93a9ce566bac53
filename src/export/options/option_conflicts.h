// Finds conflicts between export options, which only show when all options are set.
#pragma once

#include "export/options/export_option_values.h"

namespace varnock {

// Returns why these options can't work together and which of them to set, or an empty text if there is no
// conflict.
CString conflictIn(const ExportOptionValues& options);

}  // namespace varnock
