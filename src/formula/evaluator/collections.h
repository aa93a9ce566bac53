// Ranges, arrays and subscripts.
#pragma once

#include "formula/value.h"
#include "foundation/errors/error_number.h"

namespace varnock {

inline constexpr std::size_t mostArrayElements = 1000;
inline constexpr LONG longestText = 65534;

// Bounds that the flags call missing, and null dates and times, are replaced by the default of the other
// bound's kind.
ErrorNumber makeRange(FLValue lower, FLValue upper, BYTE flags, FLValue& result);
// The elements must be of the type's kind; whole-number constants may stand for numbers.
ErrorNumber makeArray(FLType::Code arrayType, FLValue* elements, std::size_t count, FLValue& result);
ErrorNumber concatenateArrays(const FLValue& left, const FLValue& right, FLValue& result);

// The value as its one-value range; arrays element by element.
FLValue toRangeValue(const FLValue& value);

// A position counted from 1, from the end of what has that length when negative. Texts take positions behind
// their end, up to the limit.
ErrorNumber subscriptIndex(const FLValue& index, LONG length, LONG limit, ErrorNumber outside,
                           LONG& position);
ErrorNumber subscriptText(const FLValue& text, const FLValue& index, FLValue& result);
ErrorNumber subscriptArray(const FLValue& array, const FLValue& index, FLValue& result);
ErrorNumber sliceText(const FLValue& text, const FLValue& range, FLValue& result);
ErrorNumber sliceArray(const FLValue& array, const FLValue& range, FLValue& result);

// An array of the type with `size` elements: the first of `old` when they are kept, and defaults.
ErrorNumber resizedArray(FLType::Code arrayType, const FLValue& size, const FLValue* old, FLValue& result);
// Integer constants become numbers, as variables hold them.
void useVariableKinds(FLValue& value, FLType::Code type);

}  // namespace varnock
