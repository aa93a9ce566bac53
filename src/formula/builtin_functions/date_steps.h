// Intervals, such as months, by which dates and times can be moved.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

enum class DateInterval { year, quarter, month, dayOfYear, day, weekday, week, hour, minute, second };

// Reads an interval from a text such as "yyyy" or "ww", in any letter case. False for an unknown one.
bool parseInterval(TextView text, DateInterval& interval);
constexpr bool isDateInterval(DateInterval interval) noexcept {
    return interval <= DateInterval::week;
}

// Moves a date and time by `count` intervals. Days beyond the end of a shorter month become its last day.
// Without a date, only the time moves. Without a time, the date moves only by whole days: by one for 30
// hours. Fails if the year isn't between 1 and 9999.
ErrorNumber moveByInterval(DateInterval interval, double count, LONG& day, LONG& seconds);
ErrorNumber moveByMonths(double months, LONG& day);

}  // namespace varnock
