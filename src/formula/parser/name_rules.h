// Rules for the names of formulas, functions and variables.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

// The reasons why a name is refused for a custom function.
namespace nameErrors {
inline constexpr ErrorNumber functionExists{18100};
inline constexpr ErrorNumber isEmpty{18101};
inline constexpr ErrorNumber isInvalid{18102};
inline constexpr ErrorNumber isReserved{18103};
inline constexpr ErrorNumber variableExists{18104};
}  // namespace nameErrors

// Whether the name has only letters, digits and "_", at most 254 of them. It can't begin with a digit or be
// just "_".
bool isValidFormulaName(TextView name);
// Whether the name has a meaning in one of the syntaxes, for example as the name of a function.
bool isReservedFormulaWord(const CString& name);
// False for functions whose result depends on the run of a report.
bool isFunctionAllowedInCustomFunction(LONG functionId);

}  // namespace varnock
