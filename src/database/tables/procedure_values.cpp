#include "database/tables/procedure_values.h"

#include "database/engine/engine_errors.h"
#include "database/engine/engine_tables.h"
#include "database/engine/value_conversions.h"
#include "database/tables/source_description.h"
#include "fields/definitions/parameter_field.h"
#include "fields/manager/field_manager.h"
#include "formula/value.h"
#include "foundation/errors/error_chain.h"
#include "rows/parameters/prompting_value.h"

namespace varnock {

namespace {

// Returns the table's parameter for the field, or null. Names must match exactly, because the parameters of
// two fields may differ only in letter case.
const QEParameter* findParameterOf(const RDPromptingVarFieldDefinition& field, const QETable& table) {
    const auto found = std::ranges::find(table.parameters, field.sourceParameterName(), &QEField::name);
    return found == table.parameters.end() ? nullptr : &*found;
}

ErrorNumber variantToStoredValue(const VARIANT& given, const RDPromptingVarFieldDefinition& field,
                                 ValueCopy& value) {
    std::vector<BYTE> room(maxStringLength);
    bool isNull = true;
    if (!isMissing(given) &&
        variantToFieldValue(given, room.data(), field.valueType(), maxStringLength, isNull)) {
        return setError(
            errors::engineError, errors::none,
            u"The value for the parameter \"" + field.storedName() + u"\" doesn't match its type.");
    }
    value = ValueCopy(field.valueType(), isNull ? nullptr : room.data());
    return errors::none;
}

ErrorNumber takeSuppliedValues(const std::vector<DBParameterValueItem>& items, DSPromptingVarValue& values) {
    values.clearValues();
    for (const DBParameterValueItem& item : items) {
        ValueCopy start, end;
        if (ErrorNumber error = variantToStoredValue(item.start, *values.getParameterField(), start))
            return error;
        if (!item.isRange) {
            values.addValue(start.get());
            continue;
        }
        if (ErrorNumber error = variantToStoredValue(item.end, *values.getParameterField(), end))
            return error;
        if (ErrorNumber error = values.addRange(start.get(), end.get(), item.rangeInfo)) return error;
    }
    return errors::none;
}

ErrorNumber takeSuppliedParameters(const SuppliedParameters& supplied, const RDFieldManager& fields,
                                   ParameterValueList& values) {
    for (const SuppliedParameter& parameter : supplied) {
        // Also finds the parameter by the name of its field, which may differ from the database's.
        const RDPromptingVarFieldDefinition* named = fields.findParameterFieldByName(parameter.name);
        const auto found = std::ranges::find_if(values, [&](const auto& value) {
            return value->getParameterField() == named ||
                   isSameEngineName(value->getParameterField()->sourceParameterName(), parameter.name);
        });
        if (found == values.end()) {
            if (!named) return setError(errors::procedureParameterNotFound, errors::none, parameter.name);
        } else if (!parameter.values) {
            values.erase(found);
        } else if (ErrorNumber error = takeSuppliedValues(*parameter.values, **found)) {
            return error;
        }
    }
    return errors::none;
}

// Returns false if the user cancels.
bool promptForProcedureValues(RDReportDocument& document, const ParameterValueList& values) {
    const auto dialog = procedurePromptHook().get();
    if (!dialog) return true;
    std::vector<DSPromptingVarValue*> asked;
    for (const auto& value : values) {
        const RDPromptingVarFieldDefinition& field = *value->getParameterField();
        if (field.options().allowNull && field.defaultValues().empty()) value->setSingleValue(nullptr);
        asked.push_back(value.get());
    }
    return (*dialog)(document, asked);
}

}  // namespace

ProcedureParameterValues::ProcedureParameterValues() = default;
ProcedureParameterValues::~ProcedureParameterValues() = default;

void ProcedureParameterValues::add(const DSPromptingVarValue& value) {
    values_.push_back(std::make_unique<DSPromptingVarValue>(value));
}

ErrorNumber passParameterValuesToQueryEngine(const DSPromptingVarValue& values, const QETable& table,
                                             QEArguments& arguments) {
    const RDPromptingVarFieldDefinition* field = values.getParameterField();
    const QEParameter* parameter = field ? findParameterOf(*field, table) : nullptr;
    if (!parameter || !parameter->isInput()) return errors::none;

    QEArgument argument{table.alias, parameter->name, {}};
    for (std::size_t i = 0; i < values.getValueCount(); ++i)
        argument.values.push_back(toEngineValue(values.getValueDataAt(i), values.valueType()));
    if (values.holdsRanges()) {
        // Fails for real ranges. A single value is stored as the closed range from itself to itself.
        for (std::size_t i = 0; i < values.getRangeCount(); ++i) {
            if (values.rangeFlags()[i] != rangeFlag::closed || argument.values[i] != argument.values[i + 1]) {
                return setError(errors::engineError, errors::none,
                                u"The database doesn't accept a range for the parameter \"" +
                                    parameter->name + u"\". Use two parameters for its ends.");
            }
            argument.values.erase(argument.values.begin() + static_cast<std::ptrdiff_t>(i));
        }
    }
    arguments.push_back(std::move(argument));
    return errors::none;
}

ErrorNumber collectProcedureValues(RDReportDocument& document, const RDFieldManager& fields,
                                   const QETable& table, const TableValueSource& source,
                                   ParameterValueList& values) {
    if (table.parameters.empty()) return errors::none;
    for (RDFieldDefinition* field : fields.getFields(FieldKind::parameter)) {
        auto* parameter = static_cast<RDPromptingVarFieldDefinition*>(field);
        if (parameter->options().parameterType == QVParameterFieldType::storedProcedure &&
            findParameterOf(*parameter, table)) {
            values.push_back(std::make_unique<DSPromptingVarValue>(parameter));
        }
    }
    if (source.prompt && !values.empty()) {
        if (!promptForProcedureValues(document, values)) return setError(errors::userCancelled);
    } else if (source.supplied) {
        if (ErrorNumber error = takeSuppliedParameters(*source.supplied, fields, values)) return error;
    }
    std::erase_if(values, [](const auto& value) { return !value->isGiven(); });
    return errors::none;
}

Hook<bool(RDReportDocument&, std::span<DSPromptingVarValue* const>)>& procedurePromptHook() {
    static Hook<bool(RDReportDocument&, std::span<DSPromptingVarValue* const>)> hook;
    return hook;
}

}  // namespace varnock
