// Which names formulas, functions and variables may have.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Letters, digits and "_", beginning with no digit, at most 254 of them.
bool isValidFormulaName(TextView name);
// Words that mean something in either syntax, functions among them.
bool isReservedFormulaWord(const CString& name);
// Custom functions compute from their arguments alone.
bool isFunctionAllowedInCustomFunction(LONG functionId);

}  // namespace varnock
