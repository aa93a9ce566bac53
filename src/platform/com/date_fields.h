// Automation dates as calendar fields (proleptic Gregorian calendar, years 100 to 9999).
#pragma once

#include <optional>

#include "platform/com/variant.h"

namespace varnock {

struct DateFields {
    int year = 0;
    int month = 0;      // 1 to 12
    int day = 0;        // 1 to 31
    int dayOfWeek = 0;  // 0: Sunday; not read by dateFromFields
    int hour = 0;
    int minute = 0;
    int second = 0;

    friend bool operator==(const DateFields&, const DateFields&) = default;
};

// Rounded to the nearest second; none outside the years that automation dates cover.
std::optional<DateFields> fieldsFromDate(DATE date) noexcept;
std::optional<DATE> dateFromFields(const DateFields& fields) noexcept;

}  // namespace varnock
