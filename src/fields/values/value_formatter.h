// Turns values into display text.
#pragma once

#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

namespace valueTextFlag {
inline constexpr DWORD allDecimals = 1;     // numbers and currency show as many decimals as they need
inline constexpr DWORD defaultDateForm = 2;  // not the short numeric form
}  // namespace valueTextFlag

// Under the default format of the type. `value` has the type's stored layout and may be missing.
bool formatValueToText(ValueType type, const void* value, CString& text, DWORD flags = 0);

}  // namespace varnock
