// The periods that dates and times are grouped by.
#pragma once

#include "foundation/dates/day_numbers.h"

namespace varnock {

// The values are those that report files store.
enum class DatePeriod : LONG { day, week, twoWeeks, halfMonth, month, quarter, halfYear, year };
enum class TimePeriod : LONG { second, minute, hour, halfDay };

// Convert a precision code: 0 to 7 are the periods of dates, 8 to 11 those of times. For any other code,
// return the day or the second.
constexpr DatePeriod datePrecisionFromCode(LONG code) noexcept {
    return code >= 1 && code <= 7 ? static_cast<DatePeriod>(code) : DatePeriod::day;
}
constexpr TimePeriod timePrecisionFromCode(LONG code) noexcept {
    return code >= 8 && code <= 11 ? static_cast<TimePeriod>(code - 8) : TimePeriod::second;
}

// Return the number of the period that contains the day or time. Later periods have higher numbers.
std::int64_t periodNumber(LONG day, DatePeriod period) noexcept;
LONG timePeriodNumber(LONG time, TimePeriod period) noexcept;

// Compare the periods that contain the dates or times. Return -1, 0 or 1; 0 for an unknown precision.
int compareDatesAtPrecision(LONG first, LONG second, DatePeriod precision) noexcept;
int compareTimesAtPrecision(LONG first, LONG second, TimePeriod precision) noexcept;
int compareDateTimesAtPrecision(LONG firstDay, LONG firstTime, LONG secondDay, LONG secondTime,
                                LONG code) noexcept;

// Gets the first and last day of the period that contains the day; -1 and -1 for an unknown period.
void getDateRangeBounds(LONG day, DatePeriod period, LONG& first, LONG& last) noexcept;
// Gets the first and last second of the period that contains the time; the time itself for an unknown period.
void getTimeRangeBounds(LONG time, TimePeriod period, LONG& first, LONG& last) noexcept;

}  // namespace varnock
