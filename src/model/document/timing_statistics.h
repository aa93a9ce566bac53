// How long a report took to load, to read and to format.
#pragma once

#include <array>
#include <chrono>

#include "platform/base/types.h"

namespace varnock {

class RDReportDocument;
class RDSubreportObject;

enum class TimingCategory {
    load = 0,
    pageGeneration = 2,
    firstPass = 4,
    databaseReading = 5,
    subreport = 6,
    grid = 7,
    chart = 8,
};

class TimingStatistics {
public:
    // In milliseconds.
    struct Times {
        DWORD longest = 0;
        DWORD shortest = 0xFFFFFFFF;  // until a time is added
        DWORD total = 0;
        DWORD count = 0;
    };

    explicit TimingStatistics(const RDReportDocument& document) noexcept : document_(document) {}

    // Time that a main report spends on `subreport` is also added to the subreport's own statistics.
    void add(TimingCategory category, DWORD milliseconds, bool counted, const RDSubreportObject* subreport);
    void reset(TimingCategory category) noexcept { times_[static_cast<std::size_t>(category)] = {}; }
    const Times& times(TimingCategory category) const noexcept {
        return times_[static_cast<std::size_t>(category)];
    }
    DWORD getCount(TimingCategory category) const noexcept { return times(category).count; }

private:
    const RDReportDocument& document_;
    std::array<Times, static_cast<std::size_t>(TimingCategory::chart) + 1> times_{};
};

struct TimingOptions {
    bool reset = false;  // drops earlier times of the category
    bool counted = true;
    const RDSubreportObject* subreport = nullptr;
};

// A scope that adds its duration to the statistics.
class TimingScope {
public:
    TimingScope(TimingStatistics& statistics, TimingCategory category, const TimingOptions& options = {});
    ~TimingScope();
    TimingScope(const TimingScope&) = delete;
    TimingScope& operator=(const TimingScope&) = delete;

private:
    TimingStatistics& statistics_;
    TimingCategory category_;
    TimingOptions options_;
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

}  // namespace varnock
