// The bodies of the built-in functions, family by family.
#pragma once

#include <span>

#include "formula/builtin_functions/function_call.h"
#include "formula/builtin_functions/function_ids.h"

namespace varnock {

struct FunctionEntry {
    WORD id;
    FLFunctionBody body;
    WORD last = id;  // of several functions with one body
};

std::span<const FunctionEntry> mathFunctions();
std::span<const FunctionEntry> annuityFunctions();
std::span<const FunctionEntry> dateFunctions();
std::span<const FunctionEntry> stringFunctions();
std::span<const FunctionEntry> conversionFunctions();
std::span<const FunctionEntry> arrayFunctions();
std::span<const FunctionEntry> contextFunctions();
std::span<const FunctionEntry> discountFunctions();
std::span<const FunctionEntry> bondFunctions();
std::span<const FunctionEntry> depreciationFunctions();
std::span<const FunctionEntry> cashFlowFunctions();

// None for names that the compiler resolves.
FLFunctionBody functionBody(LONG id) noexcept;

}  // namespace varnock
