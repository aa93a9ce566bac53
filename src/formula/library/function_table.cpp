/*
 * Finds the body of a built-in function by its number, in an array that the first call fills from
 * the tables of all families.
 */
#include "formula/library/function_table.h"

#include <algorithm>
#include <array>

namespace varnock {

using functionIds::libraryFunctionCall;

FLFunctionBody functionBody(LONG id) noexcept {
    static const auto bodies = [] {
        std::array<FLFunctionBody, libraryFunctionCall> table{};
        for (const auto family :
             {mathFunctions(), annuityFunctions(), dateFunctions(), stringFunctions(), conversionFunctions(),
              arrayFunctions(), contextFunctions(), discountFunctions(), bondFunctions(),
              depreciationFunctions(), cashFlowFunctions()}) {
            for (const FunctionEntry& entry : family) {
                // An entry covers `id` to `last` inclusive; where entries overlap, the later one
                // wins.
                std::fill(&table[entry.id], &table[entry.last] + 1, entry.body);
            }
        }
        return table;
    }();
    // Numbers from `libraryFunctionCall` upward have no slot in the array.
    return id >= 0 && id < libraryFunctionCall ? bodies[static_cast<std::size_t>(id)] : nullptr;
}

}  // namespace varnock
