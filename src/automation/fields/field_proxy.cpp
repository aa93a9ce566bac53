// The members that all fields have, and the kinds of fields that add only a few.
#include "automation/fields/field_proxy.h"

#include "automation/formats/condition_formulas.h"
#include "fields/definitions/custom_function_field.h"
#include "fields/definitions/database_field.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/group_name_field.h"
#include "fields/definitions/special_variable_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "foundation/errors/error_description.h"
#include "model/grids/grid_object.h"

namespace varnock {

template class IFieldDefinitionFace<RDFieldDefinitionProxy, FieldMembers>;

host::QVFieldKind FieldMembers::Kind(RDFieldDefinition& field) {
    switch (field.getKind()) {
        case FieldKind::database:
            return host::qvDatabaseField;
        case FieldKind::formula:
            return host::qvFormulaField;
        case FieldKind::summary:
            return host::qvSummaryField;
        case FieldKind::specialVariable:
            return host::qvSpecialVarField;
        case FieldKind::groupName:
            return host::qvGroupNameField;
        case FieldKind::parameter:
            return host::qvParameterField;
        case FieldKind::runningTotal:
            return host::qvRunningTotalField;
        case FieldKind::sqlExpression:
            return host::qvSQLExpressionField;
        default:
            return {};
    }
}

namespace {

// Returns the outcome of a check to the host, with the error's text, so that the call itself succeeds.
void tellCheckResult(ErrorNumber error, Out<VARIANT_BOOL> isGood, Out<BSTR> message) {
    isGood.set(!error);
    if (error) message.set(describeError(*ensureCurrentError(error)));
}

struct DatabaseFieldMembers : FieldMembers {
    static constexpr StoredFieldName DatabaseFieldName{};
    static CString TableAliasName(RDDatabaseFieldDefinition& field) { return field.tableName(); }
    static CString DatabaseFieldDisplayName(RDFieldDefinition& field) {
        return field.getDatabaseDisplayName(false);
    }
};

struct FormulaFieldMembers : FieldMembers {
    static constexpr StoredFieldName FormulaFieldName{};
    static CString Text(RDFormulaFieldDefinition& formula) { return handOutFormulaText(&formula); }
    static void Text(RDFormulaFieldDefinition& formula, TextView text) {
        RDReportDefinition& report = changeableReportOf(formula);
        const ObservedPtr<RDFormulaFieldDefinition> living(&formula);
        report.setFormulaText(formula, text, report.document()->getFormulaSyntax());
        // Compiles the formula at once, because formats depend on its type. The next run reports errors.
        if (living && formula.isClaimed()) formula.compile().ignore();
    }
    static void Check(RDFormulaFieldDefinition& formula, Out<VARIANT_BOOL> isGood, Out<BSTR> message) {
        // Accepts the formula during a job, which continues with the code compiled before.
        const bool isRunning = documentOf(formula).isProcessing() && formula.hasCode();
        tellCheckResult(isRunning ? errors::none : formula.compile(), isGood, message);
    }
};

struct SQLExpressionMembers : FieldMembers {
    static constexpr StoredFieldName SQLExpressionFieldName{};
    static CString Text(RDSQLExpressionFieldDefinition& field) { return field.sqlText(); }
    static void Text(RDSQLExpressionFieldDefinition& field, TextView text) {
        changeableReportOf(field).setSQLExpressionText(field, text);
    }
    static void Check(RDSQLExpressionFieldDefinition& field, Out<VARIANT_BOOL> isGood, Out<BSTR> message) {
        const bool isRunning = documentOf(field).isProcessing() && field.isPrepared();
        tellCheckResult(isRunning ? errors::none : field.prepare(), isGood, message);
    }
};

struct SpecialVariableMembers : FieldMembers {
    static QVSpecialVarType specialVarType(RDFieldDefinition& field) { return field.getSpecialVarType(); }
};

struct GroupNameMembers : FieldMembers {
    static host::QVFieldKind Kind(CZProxy*) { return host::qvGroupNameField; }
    static CString GroupNameFieldName(RDFieldDefinition& field) { return field.getName(); }
    static LONG GroupNumber(RDGroupNameFieldDefinition& field) { return field.getGroupNumber() + 1; }

    static CString GroupNameConditionFormula(RDGroupNameFieldDefinition& field) {
        return handOutFormulaText(field.getConditionFormula());
    }
    // Creates a formula that belongs to the group's options, which keep it in use and save it.
    static void GroupNameConditionFormula(RDGroupNameFieldDefinition& field, TextView text) {
        RDReportDefinition& report = changeableReportOf(field);
        RDReportDocument& document = *report.document();
        RDGroupOptions& options = optionsNamedBy(report, field);
        dropPages(document);
        RDFormulaFieldDefinition* formula = options.groupNameFormula();
        if (!formula)
            check(report.getFieldManager()->createFormulaField(u"GroupNameFormula", formula,
                                                               FormulaKind::groupName));
        formula->setFormulaText(text, document.getFormulaSyntax());
        options.setGroupNameFormula(formula);
        options.setUseGroupNameFormula(true);
        // Ignores errors, because the next run that needs the formula will report them.
        formula->compile().ignore();
        markChanged(document);
    }

private:
    static RDGroupOptions& optionsNamedBy(const RDReportDefinition& report, const RDFieldDefinition& field) {
        for (RDGroupAreaPair* group : report.groups()) {
            if (group->groupOptions().groupNameField() == &field) return group->groupOptions();
        }
        for (RDGridObject* grid : report.grids().crossTabs()) {
            for (RDGroupOptions* options : grid->groupOptions()) {
                if (options->groupNameField() == &field) return *options;
            }
        }
        refuse(E_POINTER);
    }
};

using RDDatabaseFieldDefinitionProxy = Proxy<RDDatabaseFieldDefinition, IDatabaseFieldDefinitionFace,
                                             DatabaseFieldMembers, RDFieldDefinitionProxy>;
using RDFormulaFieldDefinitionProxy =
    Proxy<RDFormulaFieldDefinition, IFormulaFieldDefinitionFace, FormulaFieldMembers, RDFieldDefinitionProxy>;
using RDSQLExpressionFieldDefinitionProxy =
    Proxy<RDSQLExpressionFieldDefinition, ISQLExpressionFieldDefinitionFace, SQLExpressionMembers,
          RDFieldDefinitionProxy>;
using RDSpecialVarFieldDefinitionProxy = Proxy<RDSpecialVarFieldDefinition, ISpecialVarFieldDefinitionFace,
                                               SpecialVariableMembers, RDFieldDefinitionProxy>;
using RDGroupNameFieldDefinitionProxy = Proxy<RDGroupNameFieldDefinition, IGroupNameFieldDefinitionFace,
                                              GroupNameMembers, RDFieldDefinitionProxy>;

const ProxyRegistration<RDFieldDefinition, RDFieldDefinitionProxy> anyFieldRegistration;
const ProxyRegistration<RDDatabaseFieldDefinition, RDDatabaseFieldDefinitionProxy> databaseFieldRegistration;
const ProxyRegistration<RDFormulaFieldDefinition, RDFormulaFieldDefinitionProxy> formulaFieldRegistration;
const ProxyRegistration<RDSQLExpressionFieldDefinition, RDSQLExpressionFieldDefinitionProxy>
    sqlExpressionRegistration;
const ProxyRegistration<RDSpecialVarFieldDefinition, RDSpecialVarFieldDefinitionProxy>
    specialVariableRegistration;
const ProxyRegistration<RDGroupNameFieldDefinition, RDGroupNameFieldDefinitionProxy> groupNameRegistration;
// Gives custom functions no proxy, because hosts don't see them as fields.
const ProxyFactoryEntry customFunctionRegistration(RDCustomFunctionFieldDefinition::runtimeClass,
                                                   [](CZObjectWithProxy&) {
                                                       return std::unique_ptr<CZProxy>();
                                                   });

}  // namespace

}  // namespace varnock
