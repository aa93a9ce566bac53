// How much memory readers may count on.
#pragma once

#include "platform/base/types.h"

namespace varnock {

// Readers compare this with thresholds of their own; the system never runs short gradually.
constexpr DWORD getAvailableMemoryEstimate() {
    return 0x100000;
}

}  // namespace varnock
