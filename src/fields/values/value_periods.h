// Groups dates and times by periods, each represented by its first or last moment.
#pragma once

#include "fields/value_types.h"

namespace varnock {

class RDFieldFormat;

// Gets the first moment of the period that contains the value or, with `wantsLast`, its last. `period` is a
// code of foundation/dates/date_periods.h, and `grouped` gets the moment as values of this type are stored.
// Removes from `format`, unless it is null, the elements that have no meaning for the period, such as the day
// if the period is a month. Returns false if the value is null or isn't a date or time, or if date-times have
// no such period.
bool groupValueByPeriod(const void* value, ValueType type, LONG period, bool wantsLast, LONG (&grouped)[2],
                        RDFieldFormat* format = nullptr);

}  // namespace varnock
