// The current date and time in the process's time zone.
#pragma once

#include <optional>

#include "platform/base/date_fields.h"

namespace varnock {

DateFields localTime();
// Stops the clock at `moment`, so that tests give the same results every day. None restarts it.
void stopLocalClock(std::optional<DateFields> moment);

}  // namespace varnock
