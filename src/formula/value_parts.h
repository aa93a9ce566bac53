// A value as a row of scalars: the form in which files keep it and library functions take it.
#pragma once

#include "formula/value.h"
#include "foundation/errors/error_number.h"

namespace varnock {

struct FLValueParts {
    std::vector<FLValue> scalars;  // of a range, the lower and the upper bound
    std::vector<BYTE> rangeFlags;  // one for each range
};

// `none` for a value without a type of its own, such as an empty array of no kind.
FLType::Code typeOfValue(const FLValue& value) noexcept;
// Bounds that are missing are there as defaults.
FLValueParts takeApart(const FLValue& value);
// The scalars are of the type's own kind. Missing flags stand for closed ranges.
ErrorNumber putTogether(FLType::Code type, FLValueParts parts, FLValue& value);

// How many scalars each element of the type has.
constexpr std::size_t scalarsEach(FLType::Code type) noexcept {
    return FLType::isRangeType(type) ? 2 : 1;
}

}  // namespace varnock
