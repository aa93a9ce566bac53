// How much of a section's width is seen.
#pragma once

#include "platform/base/types.h"

namespace varnock {

class RDSection;

// Between the margins. A subreport shows no more than its frame has room for, unless it opens on pages of its
// own.
LONG shownWidthOf(const RDSection& section);

}  // namespace varnock
