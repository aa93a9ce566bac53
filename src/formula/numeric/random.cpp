/*
 * Produces repeatable random sequences with a multiplicative generator whose output is shuffled
 * through a table of 32 entries. A `state_` of 0 means unseeded, and the first `next` then seeds
 * from the clock.
 */
#include "formula/numeric/random.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <utility>

namespace varnock {

namespace {

constexpr LONG modulus = 2147483647;
constexpr LONG tableDivisor = 67108864;

constexpr LONG step(LONG state) {
    // The product needs 64 bits before the remainder is taken.
    return static_cast<LONG>(std::int64_t{16807} * state % modulus);
}

}  // namespace

void FLRandomGenerator::fill(LONG state) noexcept {
    state_ = state;
    for (int i = 39; i >= 0; --i) {
        state_ = step(state_);
        // The first eight steps only warm up the generator.
        if (i < 32) table_[static_cast<std::size_t>(i)] = state_;
    }
}

double FLRandomGenerator::seed(double start) {
    // Sign and fraction don't matter: -5.7 starts the same sequence as 5.
    const double magnitude = std::trunc(std::abs(start));
    fill(magnitude >= 1 && magnitude < modulus ? static_cast<LONG>(magnitude) : 1);
    return next();
}

double FLRandomGenerator::next() {
    if (state_ == 0) seed(step(static_cast<LONG>(std::time(nullptr) % (modulus - 1)) + 1));
    const LONG following = step(state_);
    LONG& entry = table_[static_cast<std::size_t>(state_ / tableDivisor)];
    // The number drawn from the table also becomes the state for the next step.
    state_ = std::exchange(entry, following);
    return current();
}

double FLRandomGenerator::current() const noexcept {
    return std::min(state_ * 4.656612875245797e-10, 0.99999988);
}

}  // namespace varnock
