// Dates and times as two numbers: the day, counted from 1 January 4713 BC, and the seconds since midnight.
// -1 stands for a missing date or time. Dates from 15 October 1582 on are Gregorian, earlier ones Julian; the
// year before 1 is -1.
#pragma once

#include "platform/base/types.h"

namespace varnock {

inline constexpr LONG secondsPerDay = 86400;
inline constexpr LONG noDay = -1;
inline constexpr LONG noTime = -1;

// These return -1 if there is no such date or time.
LONG makeDayNumber(LONG year, LONG month, LONG day) noexcept;
constexpr LONG makeTimeSeconds(LONG hour, LONG minute, LONG second) noexcept {
    const bool isTime = hour >= 0 && hour <= 23 && minute >= 0 && minute <= 59 && second >= 0 && second <= 59;
    return isTime ? (hour * 60 + minute) * 60 + second : noTime;
}

struct DateParts {
    LONG year, month, day;
};
struct TimeParts {
    LONG hour, minute, second;
};
DateParts splitDayNumber(LONG day) noexcept;
constexpr TimeParts splitTimeSeconds(LONG time) noexcept {
    return {time / 3600, time / 60 % 60, time % 60};
}
constexpr LONG hoursOf(LONG time) noexcept {
    return time / 3600;
}
// Whole minutes since midnight.
constexpr LONG minutesOf(LONG time) noexcept {
    return time / 60;
}
constexpr bool isAfternoon(LONG time) noexcept {
    return hoursOf(time) >= 12;
}

// Weeks begin on Sunday, which is weekday 1. They are numbered continuously from 0, the week of day 0, and
// don't start again each year.
constexpr LONG weekdayOf(LONG day) noexcept {
    return static_cast<LONG>((std::int64_t{day} + 2) % 7) + 1;
}
constexpr void weekAndWeekday(LONG day, LONG& week, LONG& weekday) noexcept {
    week = static_cast<LONG>((std::int64_t{day} + 2) / 7);
    weekday = weekdayOf(day);
}

// Applies the rule of the Gregorian calendar to all years.
constexpr bool isLeapYear(LONG year) noexcept {
    return year % 400 == 0 || (year % 4 == 0 && year % 100 != 0);
}
constexpr LONG daysInYear(LONG year) noexcept {
    return isLeapYear(year) ? 366 : 365;
}
// `month` counts from 0 here.
constexpr LONG daysInMonth(LONG year, LONG month) noexcept {
    constexpr BYTE lengths[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    return lengths[month] + (month == 1 && isLeapYear(year) ? 1 : 0);
}

// These return the current date or time of the local clock (platform/locale/local_clock.h).
LONG getTodayDayNumber();
LONG getNowSeconds();
DateParts getLocalDate();
TimeParts getLocalTimeOfDay();

constexpr double secondsToDayFraction(LONG time) noexcept {
    return time / double{secondsPerDay};
}
constexpr double combineDayAndTime(LONG day, LONG time) noexcept {
    return day + secondsToDayFraction(time);
}
// Splits days with a fraction into the day and the seconds. Rounds both toward zero.
void splitDateTimeValue(double value, LONG& day, LONG& time) noexcept;

// Moves whole days from `time` to `day`, so that `time` is at least 0 and less than a day.
void normalizeDateTime(LONG& day, LONG& time) noexcept;
// Converts `time` to a time of day: -1 becomes 23:59:59. Returns how many whole days `time` had, regardless
// of its sign.
LONG normalizeSeconds(LONG& time) noexcept;

// These return the date value that modules and old hosts use. It counts a 29 February 1900, which didn't
// exist, so days before March 1900 are one lower than in automation values.
LONG dayNumberToOleDays(LONG day) noexcept;
double makeOleDateTime(LONG day, LONG time) noexcept;

}  // namespace varnock
