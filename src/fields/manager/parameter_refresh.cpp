#include <algorithm>

#include "fields/definitions/parameter_field.h"
#include "fields/manager/field_manager.h"
#include "foundation/text/number_text.h"
#include "foundation/text/text_compare.h"

namespace varnock {

namespace {

// Codes of changes for `ReportInterface::announceChange`.
constexpr DWORD parametersAdded = 1015;
constexpr DWORD parameterRemoved = 1016;

DWORD getServerTypeCode(const DatabaseParameter& parameter) {
    return compareStringsNoCase(parameter.serverType(), u"PeopleSoft ODBC") == 0 ? 1 : 0;
}

bool isDatabaseParameter(const RDPromptingVarFieldDefinition& parameter) {
    return parameter.options().parameterType != QVParameterFieldType::report;
}

RDPromptingVarFieldDefinition& asParameter(RDFieldDefinition* field) {
    return static_cast<RDPromptingVarFieldDefinition&>(*field);
}

}  // namespace

ErrorNumber RDFieldManager::refreshParameters(bool withBrowseFields) {
    if (withBrowseFields) refreshBrowseFields();
    return refreshDatabaseParameters();
}

RDPromptingVarFieldDefinition* RDFieldManager::findParameterBySourceName(const CString& name) const {
    for (RDFieldDefinition* field : getFields(FieldKind::parameter)) {
        RDPromptingVarFieldDefinition& parameter = asParameter(field);
        if (isDatabaseParameter(parameter) && parameter.sourceParameterName() == name) return &parameter;
    }
    return nullptr;
}

void RDFieldManager::endDatabaseParameter(RDPromptingVarFieldDefinition& parameter) {
    deleteField(parameter);
    getReport()->announceChange(parameterRemoved, nullptr);
    getReport()->setModified();
}

bool RDFieldManager::takeHandedOverParameters() {
    auto parameters = getDatabase()->takeParameterFields();
    for (auto& parameter : parameters) {
        if (auto* known = findParameterBySourceName(parameter->sourceParameterName()))
            endDatabaseParameter(*known);
        add(std::move(parameter)).addUse();
    }
    return !parameters.empty();
}

void RDFieldManager::addDatabaseParameter(const DatabaseParameter& declared) {
    auto parameter = std::make_unique<RDPromptingVarFieldDefinition>(this, declared);
    ValueCopy value;
    if (!declared.getDefaultValue(value) && value) parameter->addDefaultValue(value.get(), {});
    parameter->setServerTypeCode(getServerTypeCode(declared));
    // Adds the parameter's number to a name that is already taken, so that formulas can distinguish the two
    // parameters.
    CString number;
    formatUShort(number, parameter->parameterNumber());
    while (findParameterFieldByName(parameter->storedName()))
        parameter->setName(parameter->storedName() + number);
    add(std::move(parameter)).addUse();
}

// Updates the report's parameters for stored procedures and queries. Marks them as used, because the database
// needs their values even if no formula does.
ErrorNumber RDFieldManager::refreshDatabaseParameters() {
    if (!getReport() || !getDatabase()) return errors::none;
    std::vector<std::unique_ptr<DatabaseParameter>> declared;
    if (ErrorNumber error = getDatabase()->getParameters(declared)) return error;
    const auto declaredAs = [&](const CString& name) {
        return std::ranges::find_if(declared, [&](const auto& one) { return one->name() == name; });
    };

    const FieldList known = getFields(FieldKind::parameter);
    for (RDFieldDefinition* field : known) {
        RDPromptingVarFieldDefinition& parameter = asParameter(field);
        if (!isDatabaseParameter(parameter)) continue;
        const auto now = declaredAs(parameter.sourceParameterName());
        if (now == declared.end()) {
            endDatabaseParameter(parameter);
            continue;
        }
        if (parameter.useCount() == 0) parameter.addUse();
        parameter.setAllowNull((*now)->allowsNull());
        parameter.setValueType((*now)->valueType());
    }
    bool hasNew = takeHandedOverParameters();
    for (const auto& parameter : declared) {
        if (findParameterBySourceName(parameter->name())) continue;
        addDatabaseParameter(*parameter);
        hasNew = true;
    }
    // Sorts the parameters in the order in which users are asked for them: first the report's own, then those
    // of the database in its order.
    std::ranges::stable_sort(list(FieldKind::parameter), {}, [&](RDFieldDefinition* field) {
        const RDPromptingVarFieldDefinition& parameter = asParameter(field);
        return isDatabaseParameter(parameter) ? declaredAs(parameter.sourceParameterName()) - declared.begin()
                                              : -1;
    });
    if (hasNew) {
        getReport()->announceChange(parametersAdded, nullptr);
        getReport()->setModified();
    }
    return getReport()->syncParameterValues();
}

void RDFieldManager::refreshBrowseFields() {
    for (RDFieldDefinition* field : getFields(FieldKind::parameter)) {
        RDPromptingVarFieldDefinition& parameter = asParameter(field);
        // Prefers the column's current name, because the column may have been renamed.
        RDFieldDefinition* column = parameter.browsedColumn();
        const CString name = column ? column->getName() : parameter.options().browseFieldName;
        if (name.empty()) continue;
        if (column || findDatabaseFieldByName(name)) {
            parameter.setBrowseFieldName(name);
        } else if (findOrCreateDatabaseFieldByName(name, column)) {
            parameter.setBrowseFieldName({});
        } else {
            // Uses the new column for a moment, so that the document is notified of it.
            const FieldReference announced(column);
            parameter.setBrowseFieldName(name);
        }
    }
}

}  // namespace varnock
