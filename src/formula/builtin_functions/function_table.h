// The properties of built-in functions and constants, which are listed in functions.inc.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "formula/builtin_functions/function_call.h"
#include "formula/builtin_functions/function_ids.h"

namespace varnock {

struct FunctionInfo {
    // What the function's result depends on. Calls that depend only on their arguments are folded. Functions
    // that depend on the run can't be called in a custom function.
    enum class Dependence { arguments, clock, calendar, run };

    // The types of arguments and result: a letter for each argument, with "|" before those that may be left
    // out, then ">" and a letter for the result.
    //   N number, I number (a whole constant becomes an integer), C number or currency, B boolean, S string,
    //   D date or date-time, X date or date-time (converted to date-time), A string array,
    //   M number or currency array, F number array, E date or date-time array (converted to date-times)
    // The result:
    //   n number, b boolean, d date, t time, x date-time, s string, A string array, a date array,
    //   r date range, T the type of the first argument
    // If types depend on each other, `ownRule` refers to a rule in compiler/function_checks.cpp.
    static constexpr std::string_view ownRule{};

    // Values of `textSize`, which is otherwise the maximum size of the returned text in bytes. `asFirst` is
    // the size of the first argument; `ownSize` is computed in compiler/string_lengths.cpp.
    static constexpr LONG noText = 0, anySize = -1, asFirst = -2, ownSize = -3;

    Dependence dependence = Dependence::run;
    std::string_view shape = ownRule;
    LONG textSize = noText;
    // Null for functions that the compiler replaces.
    FLFunctionBody body = nullptr;
    std::optional<double> constant;
    bool hasShortName = false;
};

// Returns the properties of a function or constant, or default ones for an unknown number.
const FunctionInfo& functionInfo(LONG id) noexcept;

struct FunctionEntry {
    WORD id;
    FLFunctionBody body;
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

}  // namespace varnock
