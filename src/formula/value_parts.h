// Values split into scalars, as files store them and library functions receive them.
#pragma once

#include "formula/value.h"
#include "foundation/errors/error_number.h"

namespace varnock {

struct FLValueParts {
    std::vector<FLValue> scalars;  // for ranges, the lower and upper bound of each
    std::vector<BYTE> rangeFlags;  // one for each range
};

// Returns the type of a value, or `none` for a value without a type, such as an empty array of unknown type.
FLType::Code typeOfValue(const FLValue& value) noexcept;
// Splits a value into scalars. Missing bounds become default values.
FLValueParts takeApart(const FLValue& value);
// Makes a value of this type from its parts. For an array of number ranges, for example, the scalars must be
// numbers. Ranges without an entry in `rangeFlags` include both bounds.
ErrorNumber putTogether(FLType::Code type, FLValueParts parts, FLValue& value);

// Returns how many scalars each element of the type has.
constexpr std::size_t scalarsEach(FLType::Code type) noexcept {
    return FLType::isRangeType(type) ? 2 : 1;
}

}  // namespace varnock
