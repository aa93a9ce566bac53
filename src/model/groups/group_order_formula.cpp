// The two fields that group options maintain in their report, the group's name and the order formula, and the
// formulas of specified groups.
#include "fields/definitions/formula_field.h"
#include "fields/manager/field_manager.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/number_text.h"
#include "model/groups/group_options.h"

namespace varnock {

namespace {

CString numberText(LONG number) {
    CString text;
    formatLong(text, number);
    return text;
}

CString orderFormulaName(GroupKind kind, WORD groupNumber) {
    const char16_t* owner = kind == GroupKind::report       ? u"Group #"
                            : kind == GroupKind::gridColumn ? u"Column #"
                            : kind == GroupKind::gridRow    ? u"Row #"
                                                            : u"Detail Value Grid #";
    return owner + numberText(groupNumber + 1) + u" Order";
}

}  // namespace

void RDGroupOptions::deriveGroupNameField() {
    RDFieldManager* manager = derivesFields() ? report_->getFieldManager() : nullptr;
    if (!manager) return;
    if (!groupNameField_) {
        RDFieldDefinition* field = nullptr;
        if (ErrorNumber error = manager->getOrCreateGroupNameField(ownerKind_, groupNumber_, field)) {
            return report_->setDocumentError(error);
        }
        replaceFieldReference(groupNameField_, field);
    }
    auto& name = static_cast<RDGroupNameFieldDefinition&>(*groupNameField_.get());
    name.setGroupKind(ownerKind_);
    name.setGroupNumber(groupNumber_);
    name.setConditionFormula(groupNameFormula());
}

// Returns the order formula with this name, or creates it. Ignores users' formulas, which may have the same
// name.
RDFormulaFieldDefinition* RDGroupOptions::findOrMakeOrderFormula(const CString& name) {
    RDFieldManager& manager = *report_->getFieldManager();
    for (RDFieldDefinition* field : manager.getFields(FieldKind::formula)) {
        auto* formula = static_cast<RDFormulaFieldDefinition*>(field);
        if (formula->formulaKind() == FormulaKind::groupOrder && formula->storedName() == name)
            return formula;
    }
    RDFormulaFieldDefinition* made = nullptr;
    if (ErrorNumber error = manager.createFormulaField(name, made, FormulaKind::groupOrder)) {
        report_->setDocumentError(error);
    }
    return made;
}

void RDGroupOptions::updateOrderFormula() {
    if (!derivesFields() || !report_->getFieldManager()) return;
    const CString name = orderFormulaName(ownerKind_, groupNumber_);
    if (!orderFormula_) replaceFieldReference(orderFormula_, findOrMakeOrderFormula(name));
    RDFormulaFieldDefinition* formula = orderFormula();
    if (!formula) return;
    if (formula->storedName() != name) formula->setName(name);
    const CString text = orderFormulaText();
    if (formula->text() == text) return;
    formula->setFormulaText(text, QVFormulaSyntax::varnock);
    if (ErrorNumber error = formula->compile()) report_->setDocumentError(error);
    formula->notifyDependants(hint::usedFormulaChanged);
}

// Returns the text of a formula that ranks records: first the specified groups in their order, then the
// records that are in none of them.
CString RDGroupOptions::orderFormulaText() const {
    const CString others = numberText(static_cast<LONG>(othersMode()));
    if (!conditionField_) return others;
    // Tests the field for null unless it is a total, which is never null.
    CString text;
    if (conditionField_->getKind() != FieldKind::summary) {
        const CString field = conditionField_->getFormulaForm();
        // No formula can name a field that has a brace in its name.
        const bool canBeNamed = field.view().find(u'}') + 1 == field.view().size();
        text = canBeNamed ? u"if IsNull (" + field + u")\r\nthen " + others + u"\r\nelse "
                          : CString(u"WhileReadingRecords;\r\n");
    }
    LONG rank = specifiedGroups_ ? -static_cast<LONG>(specifiedGroups_->ranges.size()) - 1 : 0;
    if (specifiedGroups_) {
        for (const RDValueRange& range : specifiedGroups_->ranges) {
            text += u"if " + range.formula + u"\r\nthen " + numberText(rank++) + u"\r\nelse ";
        }
    }
    return text + others;
}

std::unique_ptr<RDFormulaFieldDefinition> RDGroupOptions::makeSpecifiedGroupsFilter() const {
    CString text;
    if (specifiedGroups_) {
        for (const RDValueRange& range : specifiedGroups_->ranges) {
            text += u"if " + range.formula + u"\r\nthen TRUE\r\nelse ";
        }
    }
    text += u"FALSE";
    std::unique_ptr<RDFormulaFieldDefinition> filter;
    if (!report_) return filter;
    const ErrorNumber error = guarded([&] {
        filter = std::make_unique<RDFormulaFieldDefinition>(report_->getFieldManager(), CString(),
                                                            FormulaKind::groupSelection);
        filter->setFormulaText(text, QVFormulaSyntax::varnock);
        return filter->compile();
    });
    if (error) {
        filter.reset();
        report_->setDocumentError(error);
    }
    return filter;
}

void RDGroupOptions::rewriteSpecifiedGroupFormulas(const ReferenceRewrite& rewrite) {
    if (!specifiedGroups_) return;
    bool changed = false;
    for (RDValueRange& range : specifiedGroups_->ranges)
        changed |= rewriteReferences(range.formula, QVFormulaSyntax::varnock, rewrite);
    if (changed) updateOrderFormula();
}

void RDGroupOptions::renameConditionFieldInSpecifiedGroups() {
    if (!conditionField_ || conditionField_->getKind() != FieldKind::database) return;
    // Assumes that the first column in the formulas is the earlier condition field.
    CString oldName;
    rewriteSpecifiedGroupFormulas([&](TextView reference) -> std::optional<CString> {
        const std::optional<ColumnReference> column = readColumnReference(reference);
        if (column && oldName.empty()) oldName = column->column;
        if (!column || column->column != oldName) return std::nullopt;
        return CString(reference.substr(0, reference.size() - column->column.size())) +
               conditionField_->storedName();
    });
}

}  // namespace varnock
