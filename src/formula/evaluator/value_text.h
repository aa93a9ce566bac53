// Values in the notation of formula literals, the same under every locale and format.
#pragma once

#include "formula/value.h"

namespace varnock {

CString toFormulaText(const FLValue& value);

}  // namespace varnock
