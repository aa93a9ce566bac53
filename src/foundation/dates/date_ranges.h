// Ranges of days around a given day, such as "month to date".
#pragma once

#include "foundation/dates/day_numbers.h"

namespace varnock {

enum class DateRange {
    weekToDateFromSunday,
    monthToDate,
    yearToDate,
    last7Days,
    last4WeeksToSunday,
    lastFullWeek,
    lastFullMonth,
    allDatesToToday,
    allDatesToYesterday,
    allDatesFromToday,
    allDatesFromTomorrow,
    aged0To30Days,
    aged31To60Days,
    aged61To90Days,
    over90Days,
    next30Days,
    next31To60Days,
    next61To90Days,
    next91To365Days,
    calendar1stQuarter,
    calendar2ndQuarter,
    calendar3rdQuarter,
    calendar4thQuarter,
    calendar1stHalf,
    calendar2ndHalf,
    lastYearMonthToDate,
    lastYearYearToDate,
};

struct DayRange {
    LONG first;
    LONG last;

    friend bool operator==(const DayRange&, const DayRange&) = default;
};

// Returns the days that `range` means on `day`. Open ranges begin with day 0 or end with 31 December 9999.
DayRange dayRangeFrom(DateRange range, LONG day) noexcept;

}  // namespace varnock
