// Calls of user library functions from running formulas.
#pragma once

#include "formula/builtin_functions/function_call.h"

namespace varnock {

bool callUserFunction(FLFunctionCall& call, WORD function);
// The most characters, with the closing zero, that each text of the function's result can have. The library
// is asked when all arguments are known.
DWORD longestUserFunctionText(WORD function, const std::vector<FLValue>& arguments);

}  // namespace varnock
