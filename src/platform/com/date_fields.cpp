/*
 * Converts between automation dates and calendar fields. A date's whole part counts days from 30
 * December 1899, and its fraction is the time of day, which counts forward even when the day is
 * negative. Both functions therefore treat the day and the time separately.
 */
#include "platform/com/date_fields.h"

#include <chrono>
#include <cmath>

namespace varnock {

namespace {

using namespace std::chrono;

constexpr sys_days epoch = year{1899} / December / 30;
constexpr double firstDay = -657434;  // 1 January 100
constexpr double endDay = 2958466;    // 1 January 10000
constexpr int secondsPerDay = 86400;

}  // namespace

std::optional<DateFields> fieldsFromDate(DATE date) noexcept {
    // Written as a negated condition so that NaN is refused too. The lower limit is a day earlier
    // because times on the first day lie below it: -657434.5 is noon on 1 January 100.
    if (!(date > firstDay - 1 && date < endDay)) return std::nullopt;
    const double whole = std::trunc(date);
    long dayNumber = static_cast<long>(whole);
    long seconds = std::lround(std::fabs(date - whole) * secondsPerDay);
    // Rounding can reach midnight of the next day: -1.999999 has day -1 and 86400 seconds, and
    // becomes day 0 at 00:00.
    if (seconds == secondsPerDay) {
        seconds = 0;
        ++dayNumber;
    }
    const sys_days day = epoch + days(dayNumber);
    const year_month_day calendar(day);
    // The carry can lead from the last second of 9999 into the year 10000.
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
    if (fields.year < 100 || fields.year > 9999 || fields.month < 1 || fields.day < 1) return std::nullopt;
    const year_month_day calendar(year(fields.year), month(static_cast<unsigned>(fields.month)),
                                  day(static_cast<unsigned>(fields.day)));
    const bool isTime = fields.hour >= 0 && fields.hour < 24 && fields.minute >= 0 && fields.minute < 60 &&
                        fields.second >= 0 && fields.second < 60;
    // Refuses days that the month doesn't have, such as 30 February.
    if (!calendar.ok() || !isTime) return std::nullopt;
    const double dayNumber = static_cast<double>((sys_days(calendar) - epoch).count());
    const double time = (fields.hour * 3600 + fields.minute * 60 + fields.second) / double{secondsPerDay};
    // The time moves a negative date away from zero: 29 December 1899, 06:00 is -1 - 0.25 = -1.25.
    return dayNumber < 0 ? dayNumber - time : dayNumber + time;
}

}  // namespace varnock
