// Ranges, arrays and subscripts.
#pragma once

#include "formula/value.h"
#include "foundation/errors/error_number.h"

namespace varnock {

inline constexpr std::size_t maxArrayElements = 1000;
inline constexpr LONG maxTextLength = 65534;

// Makes a range. It is open on a side that `flags` marks as open, or whose bound is a null date or time; this
// side stores a default value.
ErrorNumber makeRange(FLValue lower, FLValue upper, BYTE flags, FLValue& result);
// Makes an array from `elements`, which are moved into it. They must have the array's element type, but
// integers are converted to numbers.
ErrorNumber makeArray(FLType::Code arrayType, FLValue* elements, std::size_t count, FLValue& result);
ErrorNumber concatenateArrays(const FLValue& left, const FLValue& right, FLValue& result);

// Converts a value to a range of only this value, and an array element by element.
FLValue toRangeValue(const FLValue& value);

// Converts a subscript to a position, counted from 1. Negative subscripts count from the end: -1 is `length`.
// Fails with the error `outside` if the position isn't between 1 and `limit`. For arrays, `limit` is
// `length`. For texts it is greater, because reading past a text's end returns an empty text.
ErrorNumber subscriptIndex(const FLValue& index, LONG length, LONG limit, ErrorNumber outside,
                           LONG& position);
ErrorNumber subscriptText(const FLValue& text, const FLValue& index, FLValue& result);
ErrorNumber subscriptArray(const FLValue& array, const FLValue& index, FLValue& result);
ErrorNumber sliceText(const FLValue& text, const FLValue& range, FLValue& result);
ErrorNumber sliceArray(const FLValue& array, const FLValue& range, FLValue& result);

// Makes an array with `size` elements: the first elements of `old`, unless it is null, and then default
// values.
ErrorNumber resizedArray(FLType::Code arrayType, const FLValue& size, const FLValue* old, FLValue& result);
// Converts integers to numbers or currency, because variables of these types store no integers.
void useVariableKinds(FLValue& value, FLType::Code type);

}  // namespace varnock
