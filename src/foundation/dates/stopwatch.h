// Measures the milliseconds since its start.
#pragma once

#include <chrono>

#include "platform/base/types.h"

namespace varnock {

class CZStopwatch {
public:
    void start() noexcept { start_ = std::chrono::steady_clock::now(); }
    DWORD elapsedMilliseconds() const noexcept {
        const auto elapsed = std::chrono::steady_clock::now() - start_;
        return static_cast<DWORD>(std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count());
    }

private:
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

}  // namespace varnock
