// Automation dates as calendar fields (proleptic Gregorian calendar, years 100 to 9999).
#pragma once

#include <optional>

#include "platform/base/date_fields.h"
#include "platform/com/variant.h"

namespace varnock {

// Rounded to the nearest second; none outside the years that automation dates cover.
std::optional<DateFields> fieldsFromDate(DATE date) noexcept;
std::optional<DATE> dateFromFields(const DateFields& fields) noexcept;

}  // namespace varnock
