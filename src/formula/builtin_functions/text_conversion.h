// Conversion of values to text, as ToText does it without further arguments.
#pragma once

#include "formula/value.h"
#include "foundation/errors/error_number.h"

namespace varnock {

ErrorNumber valueToDisplayText(const FLValue& value, CString& text);

}  // namespace varnock
