// What functions.inc says of a built-in function or constant.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "formula/builtin_functions/function_call.h"
#include "formula/builtin_functions/function_ids.h"

namespace varnock {

struct FunctionInfo {
    // On what its answer depends. Calls that depend on their arguments alone are folded; those that depend on
    // the run can't stand in a custom function.
    enum class Dependence { arguments, clock, calendar, run };

    // One letter an argument, of which those behind "|" may be left out, then ">" and the result.
    //   N number, I number (a whole constant becomes an integer), C number or currency, B boolean, S string,
    //   D date or date-time, X the same as date-time, A string array, M number or currency array,
    //   F number array, E date or date-time array as date-time array
    // The result:
    //   n number, b boolean, d date, t time, x date-time, s string, A string array, a date array,
    //   r date range, T the type of the first argument
    // Where types depend on each other, compiler/function_checks.cpp has a rule.
    static constexpr std::string_view ownRule{};

    // The bytes that its text can have, or one of these; `ownSize` is found in compiler/string_lengths.cpp.
    static constexpr LONG noText = 0, anySize = -1, asFirst = -2, ownSize = -3;

    Dependence dependence = Dependence::run;
    std::string_view shape = ownRule;
    LONG textSize = noText;
    // None for names that the compiler resolves.
    FLFunctionBody body = nullptr;
    std::optional<double> constant;
    bool hasShortName = false;
};

// The defaults for a number that the table doesn't have.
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
