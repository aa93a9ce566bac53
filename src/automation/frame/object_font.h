// The font of new objects.
#pragma once

#include "model/settings/new_object_defaults.h"

namespace varnock {

class RDReportDefinition;

// Returns the default font for new objects of a kind, which is one of `object_font`. Refuses if no font can
// be read.
LogicalFont& usualFont(const RDReportDefinition& report, LONG objectKind);

}  // namespace varnock
