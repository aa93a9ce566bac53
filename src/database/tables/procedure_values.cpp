#include "database/tables/procedure_values.h"

#include "database/engine/engine_errors.h"
#include "database/engine/engine_tables.h"
#include "database/engine/value_conversions.h"
#include "fields/definitions/parameter_field.h"
#include "foundation/errors/error_chain.h"
#include "rows/parameters/prompting_value.h"

namespace varnock {

ProcedureParameterValues::ProcedureParameterValues() = default;
ProcedureParameterValues::~ProcedureParameterValues() = default;

void ProcedureParameterValues::add(const DSPromptingVarValue& value) {
    values_.push_back(std::make_unique<DSPromptingVarValue>(value));
}

ErrorNumber passParameterValuesToQueryEngine(const DSPromptingVarValue& values, const QETable& table,
                                             QEArguments& arguments) {
    const RDPromptingVarFieldDefinition* field = values.getParameterField();
    const QEParameter* parameter = field ? table.findParameter(field->sourceParameterName()) : nullptr;
    if (!parameter || !parameter->isInput()) return errors::none;

    QEArgument argument{table.alias, parameter->name, {}};
    for (std::size_t i = 0; i < values.getValueCount(); ++i)
        argument.values.push_back(toEngineValue(values.getValueDataAt(i), values.valueType()));
    if (values.holdsRanges()) {
        // A single value is held as the range from itself to itself.
        for (std::size_t i = 0; i < values.getRangeCount(); ++i) {
            if (argument.values[i] != argument.values[i + 1]) {
                return setError(errors::engineError, errors::none,
                                u"The database can't take a range for the parameter \"" + parameter->name +
                                    u"\". Use two parameters for its ends.");
            }
            argument.values.erase(argument.values.begin() + static_cast<std::ptrdiff_t>(i));
        }
    }
    arguments.push_back(std::move(argument));
    return errors::none;
}

Hook<bool(RDReportDocument&, std::span<DSPromptingVarValue* const>)>& procedurePromptHook() {
    static Hook<bool(RDReportDocument&, std::span<DSPromptingVarValue* const>)> hook;
    return hook;
}

}  // namespace varnock
