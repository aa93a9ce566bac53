// Dates and times that texts name: literals of formulas, and what functions are given.
#pragma once

#include <optional>

#include "formula/value.h"
#include "platform/locale/date_parser.h"

namespace varnock {

// A text with a time alone has no day. None for what is neither date nor time.
std::optional<FLValue> readMomentText(TextView text, LCID locale = userDefaultLocale,
                                      WantedMoment wanted = WantedMoment::any);

}  // namespace varnock
