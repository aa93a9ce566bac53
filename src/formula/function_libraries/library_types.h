// How user function libraries number the types that formulas know.
#pragma once

#include "formula/types.h"
#include "foundation/errors/error_number.h"

namespace varnock {

// The formula's type for a library's return type; `none` for an unknown one.
FLType::Code toFormulaTypeCode(LONG returnType) noexcept;
bool isStringReturnType(LONG returnType) noexcept;

// The library's parameter type for a formula's type; 0 for an unknown one.
LONG toLibraryTypeCode(FLType::Code type) noexcept;
// What an argument is passed as: currency where the library takes both numbers and currency.
LONG passedType(LONG declared) noexcept;
// Arguments must have the declared type. Where the library takes both numbers and currency, either will do.
ErrorNumber checkUserArgument(LONG declared, FLType::Code type) noexcept;

}  // namespace varnock
