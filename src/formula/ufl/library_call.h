// Calls of user library functions from running formulas.
#pragma once

#include "formula/library/function_call.h"

namespace varnock {

bool callUserFunction(FLFunctionCall& call, WORD function);

}  // namespace varnock
