// Groups dates and times by periods, each represented by its first or last moment.
#pragma once

#include "fields/value_types.h"

namespace varnock {

class RDFieldFormat;

// Gets the first or, with `wantsLast`, the last moment of the period that contains the value, in the type's
// stored layout. `period` is a code of foundation/dates/date_periods.h. Changes `format`, unless it is null,
// so that it leaves out elements that have no meaning for the period. Returns false if the value is null or
// isn't a date or time, or if date-times have no such period.
bool groupValueByPeriod(const void* value, ValueType type, LONG period, bool wantsLast, LONG (&grouped)[2],
                        RDFieldFormat* format = nullptr);

}  // namespace varnock
