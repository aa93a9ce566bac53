// Reports an operation's progress to a status sink, at most twice a second, so that users can read it.
#pragma once

#include <chrono>

#include "foundation/objects/status_sink.h"
#include "platform/base/counted_ptr.h"

namespace varnock {

class ProgressReporter {
public:
    ProgressReporter(CZStatusSink* sink, DWORD scale) : sink_(sink), scale_(scale) {}

    void report(DWORD done, DWORD total) {
        if (!sink_ || !total) return;
        const auto now = std::chrono::steady_clock::now();
        if (now - lastReport_ <= std::chrono::milliseconds(500)) return;
        lastReport_ = now;
        sink_->reportScaledProgress(done, total, scale_, 0);
    }

private:
    CountedPtr<CZStatusSink> sink_;
    DWORD scale_;
    std::chrono::steady_clock::time_point lastReport_{};
};

}  // namespace varnock
