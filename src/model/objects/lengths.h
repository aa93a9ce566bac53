// The limit for all lengths in a report.
#pragma once

#include "platform/base/types.h"

namespace varnock {

// Lengths in files have 32 bits. They are limited to more than any paper needs, so that positions and sizes
// can be added without overflow.
inline constexpr LONG maxLength = 1 << 28;  // in twips
constexpr LONG boundedLength(LONG stored) {
    return stored < 0 ? 0 : stored > maxLength ? maxLength : stored;
}

}  // namespace varnock
