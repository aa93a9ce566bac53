// The values with which stored procedures and commands were added. They serve until a run has its own.
#include "database/definition/database_definition.h"
#include "database/engine/value_conversions.h"
#include "database/tables/procedure_values.h"
#include "fields/definitions/parameter_field.h"
#include "fields/manager/field_manager.h"
#include "foundation/errors/error_chain.h"
#include "rows/parameters/prompting_value.h"

namespace varnock {

namespace {

ErrorNumber variantToStoredValue(const VARIANT& given, const RDPromptingVarFieldDefinition& field,
                                 ValueCopy& value) {
    std::vector<BYTE> room(longestStringLength);
    bool isNull = true;
    if (!isMissing(given) &&
        variantToFieldValue(given, room.data(), field.valueType(), longestStringLength, isNull)) {
        return setError(errors::engineError, errors::none,
                        u"The value for the parameter \"" + field.storedName() + u"\" doesn't fit its type.");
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
                                   DBDatabaseDefinition::ParameterValues& values) {
    for (const SuppliedParameter& parameter : supplied) {
        // A field may have had to take another name than the database's.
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

// False when the user cancels.
bool promptForProcedureValues(RDReportDocument& document,
                              const DBDatabaseDefinition::ParameterValues& values) {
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

ErrorNumber DBDatabaseDefinition::collectProcedureParameterValues(const QETable& table,
                                                                  const TableValueSource& source) {
    if (table.parameters.empty() || !fieldManager()) return errors::none;
    ParameterValues values;
    for (RDFieldDefinition* field : fieldManager()->getFields(FieldKind::parameter)) {
        auto* parameter = static_cast<RDPromptingVarFieldDefinition*>(field);
        if (parameter->options().parameterType == QVParameterFieldType::storedProcedure &&
            table.findParameter(parameter->sourceParameterName())) {
            values.push_back(std::make_unique<DSPromptingVarValue>(parameter));
        }
    }
    if (source.prompt && !values.empty()) {
        if (!promptForProcedureValues(document_, values)) return setError(errors::userCancelled);
    } else if (source.supplied) {
        if (ErrorNumber error = takeSuppliedParameters(*source.supplied, *fieldManager(), values))
            return error;
    }
    std::erase_if(values, [](const auto& value) { return !value->isGiven(); });
    if (values.empty()) return errors::none;
    removeParameterSet(table.alias);
    parameterSets_.push_back({table.alias, std::move(values)});
    return errors::none;
}

// The first argument for a parameter counts.
ErrorNumber DBDatabaseDefinition::argumentsFor(const QETable& table, const ProcedureParameterValues* values,
                                               QEArguments& arguments) const {
    const auto pass = [&](const ParameterValues& list) {
        for (const auto& value : list) {
            if (!value->isGiven()) continue;
            if (ErrorNumber error = passParameterValuesToQueryEngine(*value, table, arguments)) return error;
        }
        return errors::none;
    };
    if (ErrorNumber error = values ? pass(values->values()) : errors::none) return error;
    const auto stored = std::ranges::find(parameterSets_, table.alias, &ParameterSet::name);
    return stored == parameterSets_.end() ? errors::none : pass(stored->values);
}

const DSPromptingVarValue* DBDatabaseDefinition::findStoredParameterValue(WORD parameterNumber) const {
    const DSPromptingVarValue* latest = nullptr;
    for (const ParameterSet& set : parameterSets_) {
        const auto found = std::ranges::find_if(
            set.values, [&](const auto& value) { return value->matchesKey(parameterNumber); });
        if (found != set.values.end()) latest = found->get();
    }
    return latest;
}

const ValueCopy* DBDatabaseDefinition::findLegacyParameterValue(const CString& name) const {
    const auto found = legacyParameterValues_.find(name);
    return found == legacyParameterValues_.end() ? nullptr : &found->second;
}

void DBDatabaseDefinition::removeAllParameterSets() {
    parameterSets_.clear();
}

void DBDatabaseDefinition::removeParameterSet(const CString& name) {
    std::erase_if(parameterSets_, [&](const ParameterSet& set) { return set.name == name; });
}

void DBDatabaseDefinition::renameParameterSet(const CString& oldName, const CString& newName) {
    const auto found = std::ranges::find(parameterSets_, oldName, &ParameterSet::name);
    if (found != parameterSets_.end()) found->name = newName;
}

}  // namespace varnock
