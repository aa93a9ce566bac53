/*
 * Gathers what the evaluator needs to know about each function into rows indexed by function
 * number. The compiler first checks that the numbers leave no gaps. On first use, functions.inc
 * fills the rows, and then each family adds its bodies.
 */
#include "formula/builtin_functions/function_table.h"

#include <algorithm>
#include <array>
#include <numbers>

namespace varnock {

namespace {

constexpr LONG functionNumbers[] = {
    functionIds::Previous,
    functionIds::Next,
#define FUNCTION(number, ...) number,
#define ALIAS(name, other)
#define CONSTANT(number, ...) number,
#include "formula/builtin_functions/functions.inc"
};
// With the check below, this proves that the numbers are exactly 0 to size - 1, so a number can
// serve as an index.
static_assert(std::ranges::max(functionNumbers) == std::ssize(functionNumbers) - 1,
              "the newest function in functions.inc must have the number on the right");
static_assert(
    [] {
        // A duplicate leaves another place unseen, since there are as many places as numbers. The
        // modulo keeps the index within the array.
        std::array<bool, std::size(functionNumbers)> seen{};
        for (const LONG number : functionNumbers) seen[static_cast<std::size_t>(number) % seen.size()] = true;
        return std::ranges::count(seen, false) == 0;
    }(),
    "a number stands twice in functions.inc");

struct FunctionTable : FunctionInfo {
    using Rows = std::array<FunctionInfo, std::size(functionNumbers)>;

    static Rows read() {
        Rows rows;
#define FUNCTION(number, name, on, shape, textSize, ...) \
    rows[number] = {Dependence::on, shape, textSize, {}, {}};
#define ALIAS(name, other)
#define CONSTANT(number, name, value, isShort) \
    rows[number] = {Dependence::arguments, ownRule, noText, {}, value, isShort};
#include "formula/builtin_functions/functions.inc"
        for (const auto family :
             {mathFunctions(), annuityFunctions(), dateFunctions(), stringFunctions(), conversionFunctions(),
              arrayFunctions(), contextFunctions(), discountFunctions(), bondFunctions(),
              depreciationFunctions(), cashFlowFunctions()}) {
            // Has to follow the rows above, whose assignment would clear the bodies again.
            for (const FunctionEntry& entry : family) rows[entry.id].body = entry.body;
        }
        return rows;
    }
};

}  // namespace

const FunctionInfo& functionInfo(LONG id) noexcept {
    static const FunctionTable::Rows rows = FunctionTable::read();
    static constexpr FunctionInfo unknown;
    // Numbers outside the table, such as `customFunctionCall`, get the default row.
    return id >= 0 && id < std::ssize(rows) ? rows[static_cast<std::size_t>(id)] : unknown;
}

}  // namespace varnock
