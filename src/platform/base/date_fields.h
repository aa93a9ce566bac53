// A date and a time of day as the calendar writes them, and as automation dates count them.
#pragma once

#include <optional>

#include "platform/base/types.h"

namespace varnock {

struct DateFields {
    int year = 0;
    int month = 0;      // 1 to 12
    int day = 0;        // 1 to 31
    int dayOfWeek = 0;  // 0: Sunday; an answer only, never read
    int hour = 0;
    int minute = 0;
    int second = 0;

    friend bool operator==(const DateFields&, const DateFields&) = default;
};

// The date of a value that has only a time of day.
inline constexpr DateFields dayZero{.year = 1899, .month = 12, .day = 30};

// Whether there is such a day and time in the Gregorian calendar, which goes back to the year 1 here.
bool isRealMoment(const DateFields& moment) noexcept;

// Automation dates cover the years 100 to 9999.
bool isAutomationDate(DATE date) noexcept;
// Rounded to the nearest second; none outside the years 100 to 9999.
std::optional<DateFields> fieldsFromDate(DATE date) noexcept;
std::optional<DATE> dateFromFields(const DateFields& fields) noexcept;

}  // namespace varnock
