// Reading of dates and times from texts, for formula literals and for the arguments of functions.
#pragma once

#include <optional>

#include "formula/value.h"
#include "platform/locale/date_parser.h"

namespace varnock {

// Returns a date-time, which has no day if the text has only a time. None if the text is neither a date nor a
// time.
std::optional<FLValue> readMomentText(TextView text, LCID locale = userDefaultLocale,
                                      WantedMoment wanted = WantedMoment::any);

}  // namespace varnock
