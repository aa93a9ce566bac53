// Moves dates by intervals, and measures between them.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

enum class DateInterval { year, quarter, month, dayOfYear, day, weekday, week, hour, minute, second };

// The interval that a text such as "yyyy" or "ww" names, in any case.
bool parseInterval(TextView text, DateInterval& interval);
constexpr bool isDateInterval(DateInterval interval) noexcept {
    return interval <= DateInterval::week;
}

// Days beyond the end of a shorter month move to its end. Without a day, only the time moves; without a time,
// the day moves by the whole days only: by one for 30 hours. The year must stay between 1 and 9999.
ErrorNumber moveByInterval(DateInterval interval, double count, LONG& day, LONG& seconds);
ErrorNumber moveByMonths(double months, LONG& day);

}  // namespace varnock
