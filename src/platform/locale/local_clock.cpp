/*
 * Gives the local date and time, from the system clock or, while the clock is stopped, from one
 * stored moment. Readers check an atomic flag first, so a running clock takes no lock.
 */
#include "platform/locale/local_clock.h"

#include <algorithm>
#include <atomic>
#include <ctime>
#include <mutex>

namespace varnock {

namespace {

std::mutex stopping;
std::atomic<bool> isStopped{false};
DateFields stoppedAt;

}  // namespace

DateFields localTime() {
    if (isStopped) {
        const std::lock_guard lock(stopping);
        return stoppedAt;
    }
    const std::time_t now = std::time(nullptr);
    std::tm fields{};
    ::localtime_r(&now, &fields);
    return {
        .year = fields.tm_year + 1900,
        .month = fields.tm_mon + 1,
        .day = fields.tm_mday,
        .dayOfWeek = fields.tm_wday,
        .hour = fields.tm_hour,
        .minute = fields.tm_min,
        .second = std::min(fields.tm_sec, 59),  // counts a leap second, which is 60, as 59
    };
}

void stopLocalClock(std::optional<DateFields> moment) {
    const std::lock_guard lock(stopping);
    // Stored before the flag is set, so a reader that sees the flag finds a moment to return.
    if (moment) stoppedAt = *moment;
    isStopped = moment.has_value();
}

}  // namespace varnock
