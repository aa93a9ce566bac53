// The clock on the wall: date and time in the process's time zone.
#pragma once

#include <optional>

#include "platform/base/date_fields.h"

namespace varnock {

DateFields localTime();
// Stops the clock at one moment, so that tests get the same answers every day; none lets it run again.
void stopLocalClock(std::optional<DateFields> moment);

}  // namespace varnock
