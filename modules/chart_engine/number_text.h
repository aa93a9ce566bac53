// Numbers as labels show them, in the user's locale.
#pragma once

#include "charts/engine/engine_types.h"
#include "platform/text/string.h"

namespace varnock::chart {

NumberFormat defaultNumberFormat();

// The general format shows `generalDecimals`, or without them as many as four digits need.
CString numberText(double value, const NumberFormat& format, int generalDecimals = -1);
// A part of 1 as "12%", or "0.4%".
CString shareText(double share);

}  // namespace varnock::chart
