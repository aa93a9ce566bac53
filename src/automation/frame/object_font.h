// The font of new objects.
#pragma once

#include "model/settings/new_object_defaults.h"

namespace varnock {

class RDReportDefinition;

// `objectKind` is one of `object_font`. Refuses only on a machine without fonts.
LogicalFont& usualFont(const RDReportDefinition& report, LONG objectKind);

}  // namespace varnock
