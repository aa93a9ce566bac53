// File times in units of 100 ns since the beginning of 1601, as compound files and property sets store them.
#pragma once

#include <chrono>

#include "platform/base/types.h"

namespace varnock {

using FileTime = std::uint64_t;

inline constexpr FileTime fileTimesPerSecond = 10'000'000;
inline constexpr FileTime fileTimeOf1970 = 116'444'736'000'000'000;

inline FileTime fileTimeNow() noexcept {
    using Ticks = std::chrono::duration<FileTime, std::ratio<1, fileTimesPerSecond>>;
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return std::chrono::duration_cast<Ticks>(now).count() + fileTimeOf1970;
}

// Returns whole seconds since 1970.
constexpr std::int64_t unixTimeOf(FileTime time) noexcept {
    return static_cast<std::int64_t>(time / fileTimesPerSecond) -
           static_cast<std::int64_t>(fileTimeOf1970 / fileTimesPerSecond);
}

}  // namespace varnock
