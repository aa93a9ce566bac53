// Conversion between the types of formulas and the type codes of user function libraries.
#pragma once

#include "formula/types.h"
#include "foundation/errors/error_number.h"

namespace varnock {

// Returns the formula type for a library's return type, or `none` for an unknown one.
FLType::Code toFormulaTypeCode(LONG returnType) noexcept;
bool isStringReturnType(LONG returnType) noexcept;

// Returns the library's parameter type for a formula type, or 0 for an unknown one.
LONG toLibraryTypeCode(FLType::Code type) noexcept;
// Returns the type in which an argument is passed: currency if the library accepts both numbers and currency,
// and otherwise the declared type.
LONG passedType(LONG declared) noexcept;
// Checks that an argument has the declared type. If the library accepts both numbers and currency, the
// argument may be either.
ErrorNumber checkUserArgument(LONG declared, FLType::Code type) noexcept;

}  // namespace varnock
