// Text of values in the notation of formula literals, which is the same for every locale and format.
#pragma once

#include "formula/value.h"

namespace varnock {

CString toFormulaText(const FLValue& value);

}  // namespace varnock
