#include "fields/manager/field_manager_interface.h"

#include <algorithm>

#include "fields/definitions/custom_function_field.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/group_name_field.h"
#include "fields/definitions/parameter_field.h"
#include "fields/definitions/summary_field.h"
#include "fields/manager/stored_references.h"
#include "foundation/text/text_compare.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDFieldManagerInterface, RDFieldManagerBase)

namespace {

constexpr WORD specialFormulaBit = 0x8000;

bool isSpecialFormula(FormulaKind kind) {
    return (kind >= FormulaKind::recordSelection && kind <= FormulaKind::groupSearch) ||
           kind == FormulaKind::additionalSelection;
}

FormulaKind formulaKindOf(const RDFieldDefinition& field) {
    return static_cast<const RDFormulaFieldDefinition&>(field).formulaKind();
}

const ParameterOptions& optionsOf(const RDFieldDefinition& field) {
    return static_cast<const RDPromptingVarFieldDefinition&>(field).options();
}

bool countsAsFormula(const RDFieldDefinition& field, bool ordinaryOnly, bool withGroupNames) {
    const FormulaKind kind = formulaKindOf(field);
    return !ordinaryOnly || kind == FormulaKind::ordinary ||
           (withGroupNames && kind == FormulaKind::groupName);
}

bool countsAsParameter(const RDFieldDefinition& field, bool usedOnly, bool withStoredProcedures) {
    return !usedOnly || field.useCount() > 0 ||
           (withStoredProcedures && optionsOf(field).parameterType == QVParameterFieldType::storedProcedure);
}

// Returns the field at `index` among those that pass the test, or null.
template <class Test>
RDFieldDefinition* findNth(const std::vector<RDFieldDefinition*>& fields, WORD index, Test&& test) {
    for (RDFieldDefinition* field : fields) {
        if (test(*field) && index-- == 0) return field;
    }
    return nullptr;
}

// Finds the first formula in the sorted index whose name comes after `name` or, with `orAt`, is equal to it
// or comes after it.
template <class Index>
auto findPlace(Index& index, TextView name, bool orAt) {
    return std::ranges::partition_point(index, [&](const RDFormulaFieldDefinition* field) {
        return compareStringsNoCase(field->storedName(), name) < (orAt ? 0 : 1);
    });
}

}  // namespace

FieldDatabase* RDFieldManagerInterface::getDatabase() const {
    return report_ ? report_->getDatabase() : nullptr;
}

FLFormulaInterface* RDFieldManagerInterface::getFormulaEngine() const {
    return report_ ? report_->getFormulaInterface() : nullptr;
}

const RDFieldManagerInterface::FieldList& RDFieldManagerInterface::getFields(FieldKind kind) const noexcept {
    static const FieldList none;
    const auto index = static_cast<std::size_t>(kind);
    return index < kindCount ? lists_[index] : none;
}

bool RDFieldManagerInterface::isSaved(const RDFieldDefinition& field) {
    return field.getKind() != FieldKind::database || field.isClaimed();
}

bool RDFieldManagerInterface::takeOut(const RDFieldDefinition& field) {
    const auto kind = static_cast<std::size_t>(field.getKind());
    if (kind >= kindCount) return false;
    if (field.getKind() == FieldKind::formula) std::erase(formulaNameIndex_, &field);
    return std::erase(lists_[kind], &field) > 0;
}

// --- Finding fields by index

LONG RDFieldManagerInterface::getDatabaseFieldPosition(const RDFieldDefinition& field) const {
    const FieldList& fields = getFields(FieldKind::database);
    const auto found = std::ranges::find(fields, &field);
    return found == fields.end() ? -1 : static_cast<LONG>(found - fields.begin());
}

WORD RDFieldManagerInterface::getFieldIndex(const RDFieldDefinition& field) const {
    const FieldKind kind = field.getKind();
    if (kind == FieldKind::formula && isSpecialFormula(formulaKindOf(field))) {
        return static_cast<WORD>(specialFormulaBit + static_cast<DWORD>(formulaKindOf(field)));
    }
    std::size_t index = 0;
    for (const RDFieldDefinition* other : getFields(kind)) {
        if (other == &field)
            return isSaved(field) && index < StoredFieldReference::noIndex ? static_cast<WORD>(index)
                                                                           : StoredFieldReference::noIndex;
        index += isSaved(*other);
    }
    return StoredFieldReference::noIndex;
}

RDFieldDefinition* RDFieldManagerInterface::getFieldByKindAndIndex(FieldKind kind, WORD index) const {
    if (kind == FieldKind::formula) return getFormulaField(index, false, false);
    const FieldList& fields = getFields(kind);
    return index < fields.size() ? fields[index] : nullptr;
}

LONG RDFieldManagerInterface::getFormulaFieldCount(bool ordinaryOnly, bool withGroupNames) const {
    return static_cast<LONG>(
        std::ranges::count_if(getFields(FieldKind::formula), [&](const RDFieldDefinition* field) {
            return countsAsFormula(*field, ordinaryOnly, withGroupNames);
        }));
}

RDFormulaFieldDefinition* RDFieldManagerInterface::getFormulaField(WORD index, bool ordinaryOnly,
                                                                   bool withGroupNames) const {
    if (!ordinaryOnly && (index & specialFormulaBit)) {
        const auto kind = static_cast<FormulaKind>(index & ~specialFormulaBit);
        if (!report_ || !isSpecialFormula(kind)) return nullptr;
        return report_->getSpecialFormula(static_cast<SpecialFormula>(kind));
    }
    return static_cast<RDFormulaFieldDefinition*>(
        findNth(getFields(FieldKind::formula), index, [&](const RDFieldDefinition& field) {
            return countsAsFormula(field, ordinaryOnly, withGroupNames);
        }));
}

LONG RDFieldManagerInterface::getParameterFieldCount(bool usedOnly, bool withStoredProcedures) const {
    return static_cast<LONG>(
        std::ranges::count_if(getFields(FieldKind::parameter), [&](const RDFieldDefinition* field) {
            return countsAsParameter(*field, usedOnly, withStoredProcedures);
        }));
}

RDPromptingVarFieldDefinition* RDFieldManagerInterface::getParameterField(WORD index, bool usedOnly,
                                                                          bool withStoredProcedures) const {
    return static_cast<RDPromptingVarFieldDefinition*>(
        findNth(getFields(FieldKind::parameter), index, [&](const RDFieldDefinition& field) {
            return countsAsParameter(field, usedOnly, withStoredProcedures);
        }));
}

RDPromptingVarFieldDefinition* RDFieldManagerInterface::getParameterFieldByNumber(WORD number) const {
    return static_cast<RDPromptingVarFieldDefinition*>(
        findNth(getFields(FieldKind::parameter), 0, [number](const RDFieldDefinition& field) {
            return static_cast<const RDPromptingVarFieldDefinition&>(field).parameterNumber() == number;
        }));
}

// --- Finding fields by name

RDFieldDefinition* RDFieldManagerInterface::findFieldByName(FieldKind kind, const CString& name) const {
    if (kind == FieldKind::formula) return findFormulaFieldByName(name);
    return findNth(getFields(kind), 0, [&](const RDFieldDefinition& field) {
        return compareStringsNoCase(field.storedName(), name) == 0;
    });
}

RDFormulaFieldDefinition* RDFieldManagerInterface::findFormulaFieldByName(const CString& name) const {
    if (!formulaNameIndex_.empty()) {
        const auto found = findPlace(formulaNameIndex_, name, true);
        const bool matches =
            found != formulaNameIndex_.end() && compareStringsNoCase((*found)->storedName(), name) == 0;
        return matches ? *found : nullptr;
    }
    // Finds only ordinary formulas, because users never see the names of others, such as conditions and
    // selections.
    return static_cast<RDFormulaFieldDefinition*>(
        findNth(getFields(FieldKind::formula), 0, [&](const RDFieldDefinition& field) {
            return formulaKindOf(field) == FormulaKind::ordinary &&
                   compareStringsNoCase(field.storedName(), name) == 0;
        }));
}

RDCustomFunctionFieldDefinition* RDFieldManagerInterface::findCustomFunctionByName(
    const CString& name) const {
    return static_cast<RDCustomFunctionFieldDefinition*>(findFieldByName(FieldKind::customFunction, name));
}

RDPromptingVarFieldDefinition* RDFieldManagerInterface::findParameterFieldByName(const CString& name) const {
    return static_cast<RDPromptingVarFieldDefinition*>(findFieldByName(FieldKind::parameter, name));
}

RDFieldDefinition* RDFieldManagerInterface::findSQLExpressionFieldByName(const CString& name) const {
    return findFieldByName(FieldKind::sqlExpression, name);
}

RDFieldDefinition* RDFieldManagerInterface::findRunningTotalFieldByName(const CString& name) const {
    return findNth(getFields(FieldKind::runningTotal), 0,
                   [&](const RDFieldDefinition& field) { return field.storedName() == name; });
}

RDFieldDefinition* RDFieldManagerInterface::findDatabaseFieldByName(const CString& text) const {
    return findNth(getFields(FieldKind::database), 0, [&](const RDFieldDefinition& field) {
        return compareStringsNoCase(field.getBraceName(), text) == 0 ||
               compareStringsNoCase(field.getName(), text) == 0;
    });
}

RDFieldDefinition* RDFieldManagerInterface::findSpecialVarField(QVSpecialVarType type) const {
    return findNth(getFields(FieldKind::specialVariable), 0,
                   [type](const RDFieldDefinition& field) { return field.getSpecialVarType() == type; });
}

RDFieldDefinition* RDFieldManagerInterface::findGroupNameField(GroupKind kind, WORD groupNumber) const {
    return findNth(getFields(FieldKind::groupName), 0, [&](const RDFieldDefinition& field) {
        const auto& name = static_cast<const RDGroupNameFieldDefinition&>(field);
        return name.getGroupKind() == kind && name.getGroupNumber() == groupNumber;
    });
}

RDFieldDefinition* RDFieldManagerInterface::findMatchingSummaryField(const SummarySettings& settings) const {
    return findNth(getFields(FieldKind::summary), 0, [&](const RDFieldDefinition& field) {
        const auto& summary = static_cast<const RDSummaryFieldDefinition&>(field);
        return !summary.isStandIn() && summary.settings() == settings;
    });
}

void RDFieldManagerInterface::buildFormulaNameIndex() {
    formulaNameIndex_.clear();
    for (RDFieldDefinition* field : getFields(FieldKind::formula)) indexFormula(*field);
}

void RDFieldManagerInterface::indexFormula(RDFieldDefinition& field) {
    if (formulaKindOf(field) != FormulaKind::ordinary) return;
    formulaNameIndex_.insert(findPlace(formulaNameIndex_, field.storedName(), false),
                             static_cast<RDFormulaFieldDefinition*>(&field));
}

void RDFieldManagerInterface::setNameCaching(bool on) {
    nameCaching_ = on;
    if (on) return;
    for (const FieldList& fields : lists_) {
        for (RDFieldDefinition* field : fields) field->clearCachedName();
    }
}

bool RDFieldManagerInterface::forEachField(FieldKind kind, const FieldVisitor& visit) {
    const bool unusedToo =
        kind == FieldKind::formula || kind == FieldKind::customFunction || kind == FieldKind::parameter;
    const FieldList& fields = getFields(kind);
    // Checks the size each time, because the visitor may delete fields.
    for (std::size_t left = fields.size(); left > 0; left = std::min(left - 1, fields.size())) {
        RDFieldDefinition& field = *fields[left - 1];
        if ((unusedToo || field.useCount() > 0) && !visit(field)) return false;
    }
    return true;
}

}  // namespace varnock
