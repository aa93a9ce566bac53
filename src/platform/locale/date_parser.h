// Reads dates and times as people write them.
#pragma once

#include <optional>

#include "platform/base/date_fields.h"
#include "platform/locale/locale_settings.h"

namespace varnock {

enum class WantedMoment { any, time };  // `time`: where times are written with points, 13.05.30 is a time
// Numbers, names of months and days, AM and PM, in the order of the locale's short date where it makes sense
// and in another one else. Years of two digits lie between 1950 and 2049; a day without a year is in this
// one. A time alone comes with the date 30 December 1899. None for anything else.
std::optional<DateFields> parseDateText(TextView text, LCID locale = userDefaultLocale,
                                        WantedMoment wanted = WantedMoment::any);

}  // namespace varnock
