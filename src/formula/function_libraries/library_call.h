// Calls of user library functions from running formulas.
#pragma once

#include "formula/builtin_functions/function_call.h"

namespace varnock {

bool callUserFunction(FLFunctionCall& call, WORD function);
// The most characters of each text in the function's result, with the closing zero. The library is asked when
// all arguments are known.
DWORD longestUserFunctionText(WORD function, const std::vector<FLValue>& arguments);

}  // namespace varnock
