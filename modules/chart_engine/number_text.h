// Numbers as labels show them, in the user's locale.
#pragma once

#include "charts/engine/engine_types.h"
#include "platform/text/string.h"

namespace varnock::chart {

NumberFormat defaultNumberFormat();

// Returns the number as a text. The general format has `generalDecimals` or, if that is negative, enough
// decimals for four significant digits, without trailing zeros.
CString numberText(double value, const NumberFormat& format, int generalDecimals = -1);
// Returns a part of 1 as a text such as "12%" or "0.4%".
CString shareText(double share);

}  // namespace varnock::chart
