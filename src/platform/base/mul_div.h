// Scaling of coordinates and sizes.
#pragma once

#include <limits>

#include "platform/base/types.h"

namespace varnock {

// value × numerator ÷ denominator, to the nearest integer with halves away from zero. -1 when the result
// does not fit or the denominator is 0.
constexpr LONG mulDiv(LONG value, LONG numerator, LONG denominator) {
    if (denominator == 0) return -1;
    const std::int64_t product = std::int64_t{value} * numerator;
    const std::uint64_t size =
        product < 0 ? 0 - static_cast<std::uint64_t>(product) : static_cast<std::uint64_t>(product);
    const std::uint64_t divisor = denominator < 0 ? 0 - static_cast<std::uint64_t>(std::int64_t{denominator})
                                                  : static_cast<std::uint64_t>(denominator);
    const std::uint64_t quotient = (size + divisor / 2) / divisor;
    const bool negative = (product < 0) != (denominator < 0);
    if (quotient > static_cast<std::uint64_t>(std::numeric_limits<LONG>::max())) return -1;
    return negative ? -static_cast<LONG>(quotient) : static_cast<LONG>(quotient);
}

}  // namespace varnock
