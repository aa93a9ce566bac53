// Computes how much of a section's width is visible.
#pragma once

#include "platform/base/types.h"

namespace varnock {

class RDSection;

// Returns the visible width between the margins. A subreport shows no more than its object has room for,
// unless it opens on pages of its own.
LONG shownWidthOf(const RDSection& section);

}  // namespace varnock
