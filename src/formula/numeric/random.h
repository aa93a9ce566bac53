// The random numbers of the formula language.
#pragma once

#include <array>

#include "platform/base/types.h"

namespace varnock {

// A generator of numbers from 0 up to, but not including, 1. Its seed is the time unless `seed` is called
// first.
class FLRandomGenerator {
public:
    // Starts the sequence that belongs to `start`, and returns its first number.
    double seed(double start);
    double next();
    // Returns the last number again.
    double current() const noexcept;

private:
    void fill(LONG state) noexcept;

    LONG state_ = 0;
    std::array<LONG, 32> table_{};
};

}  // namespace varnock
