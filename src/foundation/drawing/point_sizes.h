// Conversion between points, in which hosts give sizes as currency values, and the engine's twips.
#pragma once

#include "platform/com/variant.h"

namespace varnock {

// Rounds to whole twips, and halves to even ones. Clamps values that are out of range.
LONG pointsToTwips(CY points) noexcept;
CY twipsToPoints(LONG twips) noexcept;

}  // namespace varnock
