#include "fields/manager/field_manager.h"

#include <algorithm>

#include "fields/definitions/custom_function_field.h"
#include "fields/definitions/database_field.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/group_name_field.h"
#include "fields/definitions/olap_fields.h"
#include "fields/definitions/parameter_field.h"
#include "fields/definitions/running_total_field.h"
#include "fields/definitions/special_variable_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "fields/definitions/summary_field.h"
#include "formula/variables/variable.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDFieldManager, RDFieldManagerInterface)

namespace {

constexpr ErrorNumber unknownColumn{28961};
constexpr ErrorNumber databaseFieldFailed{28962};
constexpr ErrorNumber formulaFailed{28963};
constexpr ErrorNumber parameterFailed{28964};
constexpr ErrorNumber specialVariableFailed{28965};
constexpr ErrorNumber summaryFailed{28966};
constexpr ErrorNumber groupNameFailed{28967};
constexpr ErrorNumber sqlExpressionFailed{31489};
constexpr ErrorNumber olapFieldFailed{28972};
constexpr ErrorNumber runningTotalFailed{28973};

// The order in which fields are deleted with their report. Except for formulas and SQL expressions, fields
// come before those that they use.
constexpr FieldKind deletionOrder[] = {
    FieldKind::runningTotal,    FieldKind::parameter,      FieldKind::summary,
    FieldKind::specialVariable, FieldKind::groupName,      FieldKind::database,
    FieldKind::formula,         FieldKind::customFunction, FieldKind::olapGeneration,
    FieldKind::olapDimension,   FieldKind::sqlExpression,  FieldKind::olapGridSummary};

// Calls `make` to create a field. If that fails, sets `field` to null and returns `failure`, with the
// original error as its cause.
template <class Field, class Make>
ErrorNumber makeField(ErrorNumber failure, Field*& field, Make&& make) {
    field = nullptr;
    const ErrorNumber error = guarded(make);
    if (!error) return error;
    field = nullptr;
    return setError(failure, error);
}

// Visits the last field first. Checks the size each time, because deleting one field may delete others.
template <class Visit>
void visitFromLast(const RDFieldManager::FieldList& fields, Visit&& visit) {
    for (std::size_t left = fields.size(); left > 0; left = std::min(left - 1, fields.size()))
        visit(*fields[left - 1]);
}

}  // namespace

RDFieldManager::RDFieldManager(ReportInterface* report) : RDFieldManagerInterface(report) {}

template <class End>
void RDFieldManager::endUnclaimedFields(FieldKind kind, End&& end) {
    visitFromLast(getFields(kind), [&](RDFieldDefinition& field) {
        if (!field.isClaimed()) end(field);
    });
}

RDFieldManager::~RDFieldManager() {
    close();
    for (RDFieldDefinition* field : getFields(FieldKind::parameter)) {
        // Ends the use that `refreshDatabaseParameters` has added for the database.
        const auto& parameter = static_cast<const RDPromptingVarFieldDefinition&>(*field);
        if (parameter.options().parameterType != QVParameterFieldType::report) field->releaseUse();
    }
    for (const FieldKind kind : deletionOrder) {
        endUnclaimedFields(kind, [this](RDFieldDefinition& field) { deleteField(field); });
    }
    // Notifies the objects that still refer to fields, so that they release the fields while these still
    // work.
    for (const FieldKind kind : deletionOrder) {
        visitFromLast(getFields(kind),
                      [](RDFieldDefinition& field) { field.notifyDependants(hint::deleted); });
    }
    for (const FieldKind kind : deletionOrder) {
        while (!getFields(kind).empty()) deleteField(*getFields(kind).back());
    }
}

bool RDFieldManager::defersCompiling() const {
    return closing_ || (getReport() && getReport()->isLoading());
}

void RDFieldManager::takeIn(std::unique_ptr<RDFieldDefinition> field) {
    RDFieldDefinition& added = *field;
    FieldList& fields = list(added.getKind());
    fields.reserve(fields.size() + 1);
    owned_.emplace(&added, std::move(field));
    fields.push_back(&added);
    if (added.getKind() == FieldKind::formula && hasFormulaNameIndex()) indexFormula(added);
}

void RDFieldManager::deleteField(RDFieldDefinition& field) {
    const auto found = owned_.find(&field);
    if (found == owned_.end()) return;
    takeOut(field);
    // Deletes the field at the end of the function, because this may delete others.
    const std::unique_ptr<RDFieldDefinition> last = std::move(found->second);
    owned_.erase(found);
}

ErrorNumber RDFieldManager::findFieldByFormulaName(const CString& text, RDFieldDefinition*& field) {
    field = nullptr;
    const CString name = text.mid(1);
    switch (text.empty() ? u'\0' : text[0]) {
        case u'@':
            field = findFormulaFieldByName(name);
            return errors::none;
        case u'!':
            field = findCustomFunctionByName(name);
            return errors::none;
        case u'?':
            field = findParameterFieldByName(name);
            return errors::none;
        case u'#':
            // Prefers the same letter case, because files may have two running totals whose names differ only
            // in case.
            field = findRunningTotalFieldByName(name);
            if (!field) field = findFieldByName(FieldKind::runningTotal, name);
            return errors::none;
        case u'%':
            field = findSQLExpressionFieldByName(name);
            return errors::none;
        default:
            return findOrCreateDatabaseFieldByName(text, field);
    }
}

// --- Creating fields

ErrorNumber RDFieldManager::createDatabaseField(const DatabaseColumnPtr& column, bool create,
                                                RDFieldDefinition*& field) {
    return makeField(databaseFieldFailed, field, [&]() -> ErrorNumber {
        if (!column) return errors::notSupported;
        for (RDFieldDefinition* known : getFields(FieldKind::database)) {
            const DatabaseColumn* shown = static_cast<RDDatabaseFieldDefinition*>(known)->getColumn();
            if (!shown || !shown->isSameColumn(*column)) continue;
            field = known;
            return errors::none;
        }
        if (create) field = &add(std::make_unique<RDDatabaseFieldDefinition>(this, getDatabase(), column));
        return errors::none;
    });
}

// Creates a field for the column that a search has found. `found` is the result of the search: if it failed,
// returns `unknownColumn` or `databaseFieldFailed`.
ErrorNumber RDFieldManager::takeColumn(ErrorNumber found, const CString& text,
                                       const DatabaseColumnPtr& column, RDFieldDefinition*& field) {
    if (!found) return createDatabaseField(column, true, field);
    if (found == FieldDatabase::columnNotFound) return setError(unknownColumn, errors::none, text);
    return setError(databaseFieldFailed, found);
}

ErrorNumber RDFieldManager::findOrCreateDatabaseFieldByName(const CString& text, RDFieldDefinition*& field) {
    field = nullptr;
    if (text.empty() || !getDatabase()) return setError(unknownColumn, errors::none, text);
    const LONG point = text.find(u'.');
    const TextView table = text.view().substr(0, static_cast<std::size_t>(std::max<LONG>(point, 0)));
    const TextView column = text.view().substr(static_cast<std::size_t>(point + 1));
    for (RDFieldDefinition* known : getFields(FieldKind::database)) {
        if (known->storedName() != column) continue;
        if (static_cast<RDDatabaseFieldDefinition*>(known)->tableName() != table) continue;
        field = known;
        return errors::none;
    }
    DatabaseColumnPtr found;
    return takeColumn(getDatabase()->findColumn(text, found), text, found, field);
}

ErrorNumber RDFieldManager::getDatabaseFieldByName(const CString& column, const CString& table,
                                                   RDFieldDefinition*& field) {
    field = nullptr;
    const CString text = table + u"." + column;
    if (!getDatabase()) return setError(unknownColumn, errors::none, text);
    DatabaseColumnPtr found;
    return takeColumn(getDatabase()->findColumn(table, column, found), text, found, field);
}

ErrorNumber RDFieldManager::createFormulaField(const CString& name, RDFormulaFieldDefinition*& field,
                                               FormulaKind kind, LONG attributeCode, LONG conditionId,
                                               RDFieldDefinition* formattedField,
                                               ReportObject* formattedObject) {
    return makeField(formulaFailed, field, [&] {
        if (kind == FormulaKind::ordinary) field = findFormulaFieldByName(name);
        if (field) return;
        field = &add(std::make_unique<RDFormulaFieldDefinition>(this, name, kind, attributeCode, conditionId,
                                                                formattedField, formattedObject));
    });
}

ErrorNumber RDFieldManager::createConditionFormula(ConditionId option, const CString& text,
                                                   QVFormulaSyntax syntax, RDFormulaFieldDefinition*& formula,
                                                   RDFieldDefinition* formattedField,
                                                   ReportObject* formattedObject) {
    if (ErrorNumber error = createFormulaField(u"???", formula, FormulaKind::condition,
                                               describeCondition(option).attributeCode,
                                               static_cast<LONG>(option), formattedField, formattedObject)) {
        return error;
    }
    formula->setFormulaText(text, syntax);
    return errors::none;
}

ErrorNumber RDFieldManager::createCustomFunction(const CString& name,
                                                 RDCustomFunctionFieldDefinition*& field) {
    return makeField(formulaFailed, field, [&] {
        field = findCustomFunctionByName(name);
        if (!field) field = &add(std::make_unique<RDCustomFunctionFieldDefinition>(this, name));
    });
}

ErrorNumber RDFieldManager::createParameterField(const ParameterSettings& settings,
                                                 RDPromptingVarFieldDefinition*& field) {
    return makeField(parameterFailed, field, [&] {
        field = findParameterFieldByName(settings.name);
        if (field) {
            field->redefine(settings);
        } else {
            field = &add(std::make_unique<RDPromptingVarFieldDefinition>(this, settings));
        }
    });
}

ErrorNumber RDFieldManager::getOrCreateSQLExpressionField(const CString& name,
                                                          RDSQLExpressionFieldDefinition*& field) {
    return makeField(sqlExpressionFailed, field, [&] {
        field = static_cast<RDSQLExpressionFieldDefinition*>(findSQLExpressionFieldByName(name));
        if (!field) field = &add(std::make_unique<RDSQLExpressionFieldDefinition>(this, name));
    });
}

ErrorNumber RDFieldManager::getOrCreateSpecialVarField(QVSpecialVarType type, RDFieldDefinition*& field) {
    return makeField(specialVariableFailed, field, [&] {
        field = findSpecialVarField(type);
        if (!field) field = &add(std::make_unique<RDSpecialVarFieldDefinition>(this, type));
    });
}

ErrorNumber RDFieldManager::getOrCreateGroupNameField(GroupKind kind, WORD groupNumber,
                                                      RDFieldDefinition*& field) {
    return makeField(groupNameFailed, field, [&] {
        field = findGroupNameField(kind, groupNumber);
        if (!field) field = &add(std::make_unique<RDGroupNameFieldDefinition>(this, kind, groupNumber));
    });
}

ErrorNumber RDFieldManager::getOrCreateSummaryField(const SummarySettings& settings,
                                                    RDFieldDefinition*& field) {
    field = findMatchingSummaryField(settings);
    return field ? errors::none : createSummaryField(settings, field);
}

ErrorNumber RDFieldManager::createSummaryField(const SummarySettings& settings, RDFieldDefinition*& field) {
    return makeField(summaryFailed, field,
                     [&] { field = &add(std::make_unique<RDSummaryFieldDefinition>(this, settings)); });
}

ErrorNumber RDFieldManager::getOrCreateRunningTotalField(const RunningTotalSettings& settings,
                                                         RDFieldDefinition*& field) {
    return makeField(runningTotalFailed, field, [&] {
        field = findRunningTotalFieldByName(settings.name);
        if (!field) field = &add(std::make_unique<RDRunningTotalFieldDefinition>(this, settings));
    });
}

RDOlapDimensionFieldDefinition* RDFieldManager::findOlapDimensionField(const RDOlapCubeInfo& cube,
                                                                       const CString& dimensionName) const {
    for (RDFieldDefinition* field : getFields(FieldKind::olapDimension)) {
        auto* dimension = static_cast<RDOlapDimensionFieldDefinition*>(field);
        if (dimension->dimensionName() == dimensionName && dimension->cube() &&
            dimension->cube()->isSameCube(cube)) {
            return dimension;
        }
    }
    return nullptr;
}

ErrorNumber RDFieldManager::getOrCreateOlapDimensionField(RDOlapCubeInfo& cube, const CString& dimensionName,
                                                          RDOlapDimensionFieldDefinition*& field) {
    return makeField(olapFieldFailed, field, [&]() -> ErrorNumber {
        if (dimensionName.empty()) return errors::memoryFull;
        field = findOlapDimensionField(cube, dimensionName);
        if (!field) field = &add(std::make_unique<RDOlapDimensionFieldDefinition>(this, cube, dimensionName));
        return errors::none;
    });
}

ErrorNumber RDFieldManager::getOrCreateOlapGenerationField(RDOlapDimensionFieldDefinition& dimension,
                                                           std::int16_t level,
                                                           RDOlapGenerationFieldDefinition*& field) {
    return makeField(olapFieldFailed, field, [&] {
        for (RDFieldDefinition* known : getFields(FieldKind::olapGeneration)) {
            field = static_cast<RDOlapGenerationFieldDefinition*>(known);
            if (field->dimension() == &dimension && field->level() == level) return;
        }
        field = &add(std::make_unique<RDOlapGenerationFieldDefinition>(this, dimension, level));
    });
}

ErrorNumber RDFieldManager::getOlapGridSummaryField(RDOlapGridSummaryFieldDefinition*& field) {
    return makeField(olapFieldFailed, field, [&] {
        const FieldList& summaries = getFields(FieldKind::olapGridSummary);
        field = summaries.empty() ? &add(std::make_unique<RDOlapGridSummaryFieldDefinition>(this))
                                  : static_cast<RDOlapGridSummaryFieldDefinition*>(summaries.front());
    });
}

// --- Deleting and counting fields

RDDatabaseFieldDefinition* RDFieldManager::findFieldOfColumn(const DatabaseColumn& column) const {
    for (RDFieldDefinition* field : getFields(FieldKind::database)) {
        auto& showing = static_cast<RDDatabaseFieldDefinition&>(*field);
        if (showing.getColumn() && showing.getColumn()->isSameColumn(column)) return &showing;
    }
    return nullptr;
}

bool RDFieldManager::deleteDatabaseField(const DatabaseColumn& column) {
    RDDatabaseFieldDefinition* const found = findFieldOfColumn(column);
    if (!found) return false;
    FieldReference field(found);
    if (getReport()) getReport()->removeFieldFromPlaces(*found);
    if (field) field->notifyDependants(hint::deleted);
    if (RDFieldDefinition* last = field.get()) {
        field.set(nullptr);
        deleteField(*last);
    }
    return true;
}

bool RDFieldManager::purgeUnusedRecordSelectionFormulas() {
    std::vector<RDFieldDefinition*> unused;
    for (RDFieldDefinition* field : getFields(FieldKind::formula)) {
        const auto& formula = static_cast<const RDFormulaFieldDefinition&>(*field);
        if (formula.useCount() == 0 && formula.formulaKind() == FormulaKind::recordSelection)
            unused.push_back(field);
    }
    for (RDFieldDefinition* field : unused) deleteField(*field);
    return !unused.empty();
}

void RDFieldManager::purgeUnusedFields() {
    placesInFile_ = {};
    endUnclaimedFields(FieldKind::summary, [this](RDFieldDefinition& field) {
        const auto& summary = static_cast<const RDSummaryFieldDefinition&>(field);
        const bool hasPlace = summary.areaPair() || summary.crossTab();
        if (!hasPlace || !summary.getSummarizedField()) deleteField(field);
    });
    endUnclaimedFields(FieldKind::formula, [this](RDFieldDefinition& field) {
        const auto& formula = static_cast<const RDFormulaFieldDefinition&>(field);
        if (formula.formulaKind() == FormulaKind::condition) deleteField(field);
    });
}

LONG RDFieldManager::getSummaryCountOutsideCrossTabs() const {
    return static_cast<LONG>(
        std::ranges::count_if(getFields(FieldKind::summary), [](const RDFieldDefinition* field) {
            return !static_cast<const RDSummaryFieldDefinition*>(field)->crossTab();
        }));
}

RDFieldDefinition* RDFieldManager::getSummaryOutsideCrossTabs(LONG index) const {
    for (RDFieldDefinition* field : getFields(FieldKind::summary)) {
        if (!static_cast<RDSummaryFieldDefinition*>(field)->crossTab() && index-- == 0) return field;
    }
    return nullptr;
}

bool RDFieldManager::collectSharedVariables(std::vector<FLFormulaVariable*>* variables) const {
    bool found = false;
    for (const RDFieldDefinition* field : getFields(FieldKind::formula)) {
        const auto& formula = static_cast<const RDFormulaFieldDefinition&>(*field);
        const FormulaKind kind = formula.formulaKind();
        if ((kind != FormulaKind::ordinary && kind != FormulaKind::condition) || formula.useCount() == 0)
            continue;
        for (FLFormulaVariable* variable : formula.variables()) {
            if (variable->scope() != FLScope::shared) continue;
            found = true;
            if (!variables || std::ranges::find(*variables, variable) != variables->end()) continue;
            variable->addReference();
            variables->push_back(variable);
        }
    }
    return found;
}

}  // namespace varnock
