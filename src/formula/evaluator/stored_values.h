// Values between the layout that records keep them in and the language's own.
#pragma once

#include "fields/value_types.h"
#include "formula/value.h"
#include "foundation/errors/error_number.h"

namespace varnock {

// `stored` is not null. Pictures and blobs are no values of the language.
ErrorNumber readStoredValue(ValueType type, const void* stored, FLValue& value);
// Writes the value into `stored`, whose memory serves again. Numbers that the type has no room for are an
// overflow.
ErrorNumber storeValue(ValueType type, const FLValue& value, std::vector<BYTE>& stored);

}  // namespace varnock
