// How long anything in a report may be.
#pragma once

#include "platform/base/types.h"

namespace varnock {

// Files say lengths in 32 bits. Beyond any paper they are cut, so that places and sizes can be added up.
inline constexpr LONG longestLength = 1 << 28;  // twips
constexpr LONG boundedLength(LONG stored) {
    return stored < 0 ? 0 : stored > longestLength ? longestLength : stored;
}

}  // namespace varnock
