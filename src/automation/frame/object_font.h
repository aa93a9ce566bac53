// The font of new objects.
#pragma once

#include "model/settings/new_object_defaults.h"

namespace varnock {

class RDReportDefinition;

// Returns the default font for new objects. `objectKind` is a constant from the namespace `object_font`.
// Refuses if no font can be read.
LogicalFont& defaultFont(const RDReportDefinition& report, LONG objectKind);

}  // namespace varnock
