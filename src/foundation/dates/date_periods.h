// The periods that dates and times are grouped by.
#pragma once

#include "foundation/dates/day_numbers.h"

namespace varnock {

// Numbered as reports store them: the periods of dates, and those of times. Some lists have both.
enum class DatePeriod : LONG { day, week, twoWeeks, halfMonth, month, quarter, halfYear, year };
enum class TimePeriod : LONG { second, minute, hour, halfDay };

// In the list of both, 0 to 7 are the periods of dates and 8 to 11 those of times. Any other number stands
// for the day or the second.
constexpr DatePeriod datePrecisionFromCode(LONG code) noexcept {
    return code >= 1 && code <= 7 ? static_cast<DatePeriod>(code) : DatePeriod::day;
}
constexpr TimePeriod timePrecisionFromCode(LONG code) noexcept {
    return code >= 8 && code <= 11 ? static_cast<TimePeriod>(code - 8) : TimePeriod::second;
}

// The days or times of one period share its number, and later periods have larger ones.
std::int64_t periodNumber(LONG day, DatePeriod period) noexcept;
LONG timePeriodNumber(LONG time, TimePeriod period) noexcept;

// -1, 0 or 1; 0 for an unknown precision.
int compareDatesAtPrecision(LONG first, LONG second, DatePeriod precision) noexcept;
int compareTimesAtPrecision(LONG first, LONG second, TimePeriod precision) noexcept;
int compareDateTimesAtPrecision(LONG firstDay, LONG firstTime, LONG secondDay, LONG secondTime,
                                LONG code) noexcept;

// The first and last day of the period that holds the day; -1 and -1 for an unknown one.
void getDateRangeBounds(LONG day, DatePeriod period, LONG& first, LONG& last) noexcept;
// The first and last second of the time's period; the time itself for an unknown one.
void getTimeRangeBounds(LONG time, TimePeriod period, LONG& first, LONG& last) noexcept;

}  // namespace varnock
