// Points, in which hosts give sizes as currency values, and twips, in which the engine holds them.
#pragma once

#include "platform/com/variant.h"

namespace varnock {

// Rounded to whole twips, halves to even; the nearest possible number for what is too large.
LONG pointsToTwips(CY points) noexcept;
CY twipsToPoints(LONG twips) noexcept;

}  // namespace varnock
