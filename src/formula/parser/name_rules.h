// Which names formulas, functions and variables may have.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

// Why a custom function can't have a name.
namespace nameErrors {
inline constexpr ErrorNumber functionExists{18100};
inline constexpr ErrorNumber isEmpty{18101};
inline constexpr ErrorNumber isInvalid{18102};
inline constexpr ErrorNumber isReserved{18103};
inline constexpr ErrorNumber variableExists{18104};
}  // namespace nameErrors

// Letters, digits and "_", beginning with no digit, at most 254 of them; not "_" alone.
bool isValidFormulaName(TextView name);
// Words that mean something in either syntax, functions among them.
bool isReservedFormulaWord(const CString& name);
// False for functions whose answer depends on the run of a report.
bool isFunctionAllowedInCustomFunction(LONG functionId);

}  // namespace varnock
