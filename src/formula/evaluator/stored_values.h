// Values between the layout that records keep them in and the language's own.
#pragma once

#include "fields/value_types.h"
#include "formula/value.h"
#include "foundation/errors/error_number.h"

namespace varnock {

// `stored` is not null. Pictures and blobs are no values of the language.
ErrorNumber readStoredValue(ValueType type, const void* stored, FLValue& value);

}  // namespace varnock
