#include "formula/builtin_functions/function_table.h"

#include <numbers>

namespace varnock {

namespace {

struct FunctionTable : FunctionInfo {
    using Rows = std::array<FunctionInfo, functionIds::customFunctionCall + 1>;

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
            for (const FunctionEntry& entry : family) rows[entry.id].body = entry.body;
        }
        return rows;
    }
};

}  // namespace

const FunctionInfo& functionInfo(LONG id) noexcept {
    static const FunctionTable::Rows rows = FunctionTable::read();
    static constexpr FunctionInfo unknown;
    return id >= 0 && id < std::ssize(rows) ? rows[static_cast<std::size_t>(id)] : unknown;
}

}  // namespace varnock
