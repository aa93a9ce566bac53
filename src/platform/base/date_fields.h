// Conversion between automation dates and calendar fields: year, month, day, hour, minute and second.
#pragma once

#include <optional>

#include "platform/base/types.h"

namespace varnock {

struct DateFields {
    int year = 0;
    int month = 0;      // 1 to 12
    int day = 0;        // 1 to 31
    int dayOfWeek = 0;  // 0 is Sunday; ignored in arguments
    int hour = 0;
    int minute = 0;
    int second = 0;

    friend bool operator==(const DateFields&, const DateFields&) = default;
};

// The date of a value that has only a time of day.
inline constexpr DateFields dayZero{.year = 1899, .month = 12, .day = 30};

// Whether the day and time exist in the Gregorian calendar, which is applied from the year 1 on.
bool isRealMoment(const DateFields& moment) noexcept;

// Whether the date is in the years 100 to 9999, which automation dates cover.
bool isAutomationDate(DATE date) noexcept;
// Rounds to the nearest second. None if the date is outside the years 100 to 9999.
std::optional<DateFields> fieldsFromDate(DATE date) noexcept;
std::optional<DATE> dateFromFields(const DateFields& fields) noexcept;

}  // namespace varnock
