#include "foundation/dates/day_numbers.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/locale/local_clock.h"

namespace varnock {

namespace {

constexpr LONG firstYear = -4713;
constexpr LONG reformYear = 1582;
constexpr std::int64_t reformDate = 15821015;
constexpr std::int64_t reformDay = 2299161;  // the Julian day number of `reformDate`
constexpr std::int64_t lastDayBeforeChrist = 1721423;
constexpr std::int64_t marchBased = 1720994;
constexpr LONG oleDayZero = 2415019;

// Multiply by 365.25 days per year and 30.6001 days per month. They use integers for speed, because a listing
// writes a date in each row.
constexpr std::int64_t daysOfYears(std::int64_t years) {
    return 1461 * years / 4;
}
constexpr std::int64_t daysOfMonths(std::int64_t months) {
    return 306001 * months / 10000;
}

LONG toLong(double value) {
    constexpr double least = std::numeric_limits<LONG>::min(), greatest = std::numeric_limits<LONG>::max();
    return std::isnan(value) ? 0 : static_cast<LONG>(std::clamp(value, least, greatest));
}

}  // namespace

LONG makeDayNumber(LONG year, LONG month, LONG day) noexcept {
    if (year < firstYear || month < 1 || month > 12 || day < 1) return noDay;
    const bool isLongFebruary = month == 2 && (year >= reformYear ? isLeapYear(year) : year % 4 == 0);
    if (day > daysInMonth(1, month - 1) + (isLongFebruary ? 1 : 0)) return noDay;

    // There is no year 0, so year -1 becomes 0.
    std::int64_t y = year < 0 ? std::int64_t{year} + 1 : year;
    // Counts years from March, so that the leap day is the last day of a year.
    std::int64_t m = month;
    if (m <= 2) {
        --y;
        m += 12;
    }
    std::int64_t reform = 0;
    if (y * 10000 + m * 100 + day >= reformDate) {
        const std::int64_t century = y / 100;
        reform = century / 4 - century + 2;
    }
    const std::int64_t result = daysOfYears(y) + daysOfMonths(m + 1) + day + marchBased + reform;
    return result <= std::numeric_limits<LONG>::max() ? static_cast<LONG>(result) : noDay;
}

DateParts splitDayNumber(LONG day) noexcept {
    const std::int64_t julian = std::int64_t{day} + 1;
    std::int64_t a = julian;
    if (julian >= reformDay) {
        const std::int64_t century = (4 * julian - 7468865) / 146097;
        a += 1 + century - century / 4;
    }
    const std::int64_t b = a + (a > lastDayBeforeChrist ? 1524 : 1158);
    const std::int64_t c = (20 * b - 2442) / 7305;  // (b - 122.1) / 365.25, in integers
    const std::int64_t rest = b - daysOfYears(c);
    const std::int64_t f = 10000 * rest / 306001;
    const std::int64_t month = f < 14 ? f - 1 : f - 13;
    return {static_cast<LONG>(month > 2 ? c - 4716 : c - 4715), static_cast<LONG>(month),
            static_cast<LONG>(rest - daysOfMonths(f))};
}

LONG getTodayDayNumber() {
    const auto [year, month, day] = getLocalDate();
    return makeDayNumber(year, month, day);
}

LONG getNowSeconds() {
    const auto [hour, minute, second] = getLocalTimeOfDay();
    return makeTimeSeconds(hour, minute, second);
}

DateParts getLocalDate() {
    const DateFields now = localTime();
    return {now.year, now.month, now.day};
}

TimeParts getLocalTimeOfDay() {
    const DateFields now = localTime();
    return {now.hour, now.minute, now.second};
}

void splitDateTimeValue(double value, LONG& day, LONG& time) noexcept {
    // Rounds a value just below a whole second up to that second, because few times of day are exact
    // fractions of a day.
    constexpr double inexact = 0.001;
    const double seconds = (value - std::trunc(value)) * secondsPerDay;
    day = toLong(value);
    time =
        std::clamp(toLong(seconds + std::copysign(inexact, seconds)), 1 - secondsPerDay, secondsPerDay - 1);
}

void normalizeDateTime(LONG& day, LONG& time) noexcept {
    if (time >= 0) {
        day += time / secondsPerDay;
        time %= secondsPerDay;
    } else {
        const LONG beforeMidnight = -(time + 1);
        day -= beforeMidnight / secondsPerDay + 1;
        time = secondsPerDay - 1 - beforeMidnight % secondsPerDay;
    }
}

LONG normalizeSeconds(LONG& time) noexcept {
    const std::int64_t size = std::abs(std::int64_t{time});
    const LONG rest = static_cast<LONG>(size % secondsPerDay);
    time = time < 0 && rest != 0 ? secondsPerDay - rest : rest;
    return static_cast<LONG>(size / secondsPerDay);
}

LONG dayNumberToOleDays(LONG day) noexcept {
    const std::int64_t days = std::int64_t{day} - oleDayZero;
    return static_cast<LONG>(days < 60 ? days : days + 1);
}

double makeOleDateTime(LONG day, LONG time) noexcept {
    if (day == noDay && time == noTime) return 1.0;
    const LONG days = dayNumberToOleDays(day);
    return days < 0 ? days - secondsToDayFraction(time) : days + secondsToDayFraction(time);
}

}  // namespace varnock
