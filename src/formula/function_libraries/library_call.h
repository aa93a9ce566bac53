// Calls of user library functions from running formulas.
#pragma once

#include "formula/builtin_functions/function_call.h"

namespace varnock {

bool callUserFunction(FLFunctionCall& call, WORD function);
// Returns how many characters each text in the function's result can have, including the closing zero. Asks
// the library only if all arguments are known.
DWORD longestUserFunctionText(WORD function, const std::vector<FLValue>& arguments);

}  // namespace varnock
