// The periods that dates and times are grouped by, each with a value that stands for it.
#pragma once

#include "fields/value_types.h"

namespace varnock {

class RDFieldFormat;

// The first or last moment of the period that holds the value, in the type's stored layout; `period` is a
// code of foundation/dates/date_periods.h. The format, where given, is told to leave out what the period
// makes meaningless. False for other types and codes.
bool groupValueByPeriod(const void* value, ValueType type, LONG period, bool wantsLast, LONG (&grouped)[2],
                        RDFieldFormat* format = nullptr);

}  // namespace varnock
