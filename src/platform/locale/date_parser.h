// Reads dates and times as people write them.
#pragma once

#include <optional>

#include "platform/base/date_fields.h"
#include "platform/locale/locale_settings.h"

namespace varnock {

// How to read a text that can be a date or a time, such as "13.05.30" in locales that write times with
// points: `any` prefers the date.
enum class WantedMoment { any, time };
// Parses a date, a time or both: numbers, names of months and days, AM and PM. Tries the order of the
// locale's short date first, then other orders. Two-digit years lie between 1950 and 2049; a missing year is
// the current one. A time alone gets the date 30 December 1899. Returns none for any other text.
std::optional<DateFields> parseDateText(TextView text, LCID locale = userDefaultLocale,
                                        WantedMoment wanted = WantedMoment::any);

}  // namespace varnock
