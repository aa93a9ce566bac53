#include "formula/builtin_functions/function_table.h"

#include <algorithm>

namespace varnock {

FLFunctionBody functionBody(LONG id) noexcept {
    static const auto bodies = [] {
        std::vector<FLFunctionBody> table;
        for (const auto family :
             {mathFunctions(), annuityFunctions(), dateFunctions(), stringFunctions(), conversionFunctions(),
              arrayFunctions(), contextFunctions(), discountFunctions(), bondFunctions(),
              depreciationFunctions(), cashFlowFunctions()}) {
            for (const FunctionEntry& entry : family) {
                table.resize(std::max<std::size_t>(table.size(), entry.last + 1u));
                std::fill(&table[entry.id], &table[entry.last] + 1, entry.body);
            }
        }
        return table;
    }();
    return id >= 0 && id < std::ssize(bodies) ? bodies[static_cast<std::size_t>(id)] : nullptr;
}

}  // namespace varnock
