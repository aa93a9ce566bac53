// Conversion between the stored values of records and the values of formulas.
#pragma once

#include "fields/value_types.h"
#include "formula/value.h"
#include "foundation/errors/error_number.h"

namespace varnock {

// Converts a stored value, which must not be null. Fails for pictures and blobs, which formulas can't use.
ErrorNumber readStoredValue(ValueType type, const void* stored, FLValue& value);
// Writes the value to `stored` and reuses its memory. Fails with an overflow if a number doesn't fit the
// type.
ErrorNumber storeValue(ValueType type, const FLValue& value, std::vector<BYTE>& stored);

}  // namespace varnock
