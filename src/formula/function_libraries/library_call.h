// Calls of user library functions from running formulas.
#pragma once

#include "formula/builtin_functions/function_call.h"

namespace varnock {

bool callUserFunction(FLFunctionCall& call, WORD function);
// Returns how many characters a text in the function's result can have, including the closing zero.
// `arguments` are the constant arguments of the call. If it has others as well, returns the limit for all
// functions.
DWORD longestUserFunctionText(WORD function, const std::vector<FLValue>& arguments);

}  // namespace varnock
