#include "platform/base/date_fields.h"

#include <chrono>
#include <cmath>

namespace varnock {

namespace {

using namespace std::chrono;

constexpr sys_days epoch = year{1899} / December / 30;
constexpr double firstDay = -657434;  // 1 January 100
constexpr double endDay = 2958466;    // 1 January 10000
constexpr int secondsPerDay = 86400;

year_month_day dayOf(const DateFields& fields) noexcept {
    return {year(fields.year), month(static_cast<unsigned>(fields.month)),
            day(static_cast<unsigned>(fields.day))};
}

}  // namespace

bool isRealMoment(const DateFields& moment) noexcept {
    // Checks the range of each number first, because `std::chrono` would keep only its lowest bits.
    return moment.year > 0 && moment.year <= int{year::max()} && moment.month > 0 && moment.month <= 12 &&
           moment.day > 0 && moment.day <= 31 && dayOf(moment).ok() && moment.hour >= 0 && moment.hour < 24 &&
           moment.minute >= 0 && moment.minute < 60 && moment.second >= 0 && moment.second < 60;
}

bool isAutomationDate(DATE date) noexcept {
    return date > firstDay - 1 && date < endDay;
}

std::optional<DateFields> fieldsFromDate(DATE date) noexcept {
    if (!isAutomationDate(date)) return std::nullopt;
    const double whole = std::trunc(date);
    long dayNumber = static_cast<long>(whole);
    long seconds = std::lround(std::fabs(date - whole) * secondsPerDay);
    if (seconds == secondsPerDay) {
        seconds = 0;
        ++dayNumber;
    }
    const sys_days day = epoch + days(dayNumber);
    const year_month_day calendar(day);
    if (int{calendar.year()} > 9999) return std::nullopt;
    return DateFields{
        .year = int{calendar.year()},
        .month = static_cast<int>(unsigned{calendar.month()}),
        .day = static_cast<int>(unsigned{calendar.day()}),
        .dayOfWeek = static_cast<int>(weekday(day).c_encoding()),
        .hour = static_cast<int>(seconds / 3600),
        .minute = static_cast<int>(seconds / 60 % 60),
        .second = static_cast<int>(seconds % 60),
    };
}

std::optional<DATE> dateFromFields(const DateFields& fields) noexcept {
    if (fields.year < 100 || fields.year > 9999 || !isRealMoment(fields)) return std::nullopt;
    const double dayNumber = static_cast<double>((sys_days(dayOf(fields)) - epoch).count());
    const double time = (fields.hour * 3600 + fields.minute * 60 + fields.second) / double{secondsPerDay};
    return dayNumber < 0 ? dayNumber - time : dayNumber + time;
}

}  // namespace varnock
