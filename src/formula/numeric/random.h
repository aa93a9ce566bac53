// The random numbers of the formula language.
#pragma once

#include <array>

#include "platform/base/types.h"

namespace varnock {

// Numbers from 0 up to, but not with, 1. Seeds itself by the clock unless told otherwise.
class FLRandomGenerator {
public:
    // Starts the sequence that belongs to the number, and answers its first one.
    double seed(double start);
    double next();
    // The last number again.
    double current() const noexcept;

private:
    void fill(LONG state) noexcept;

    LONG state_ = 0;
    std::array<LONG, 32> table_{};
};

}  // namespace varnock
