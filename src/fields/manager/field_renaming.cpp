#include "fields/manager/field_renaming.h"

#include <algorithm>

#include "fields/definitions/database_field.h"
#include "fields/definitions/formula_field.h"
#include "fields/manager/field_manager.h"
#include "formula/custom_functions/function_repository.h"
#include "formula/environment/formula_interface.h"
#include "formula/parser/alert_renamer.h"

namespace varnock {

namespace {

// How texts refer to fields of a kind, and whether letter case matters when they are looked up.
struct ReferenceForm {
    FieldKind kind;
    TextView before;
    TextView after;
    bool matchCase;
};
constexpr ReferenceForm referenceForms[] = {
    {FieldKind::database, u"{", u".", true},        {FieldKind::formula, u"{@", u"}", false},
    {FieldKind::parameter, u"{?", u"}", false},     {FieldKind::runningTotal, u"{#", u"}", true},
    {FieldKind::sqlExpression, u"{%", u"}", false},
};

// Replaces the pattern where the text before it passes the test.
template <class Test>
bool replaceWhere(CString& text, const CString& pattern, const CString& replacement, bool matchCase,
                  Test&& test) {
    CString result;
    LONG copied = 0;
    LONG from = 0;
    for (;;) {
        const LONG found = matchCase ? text.find(pattern, from) : text.findNoCase(pattern, from);
        if (found < 0) break;
        if (test(
                text.view().substr(static_cast<std::size_t>(from), static_cast<std::size_t>(found - from)))) {
            result += text.view().substr(static_cast<std::size_t>(copied),
                                         static_cast<std::size_t>(found - copied));
            result += replacement;
            copied = found + pattern.length();
        }
        from = found + pattern.length();
    }
    if (copied == 0) return false;
    result += text.view().substr(static_cast<std::size_t>(copied));
    text = result;
    return true;
}

// Whether a text breaks off inside a reference to a database field.
bool endsInColumnReference(TextView text) {
    const std::size_t brace = text.rfind(u'{');
    if (brace == TextView::npos || brace + 1 == text.size()) return true;
    return TextView(u"?@%!#").find(text[brace + 1]) == TextView::npos;
}

}  // namespace

bool replaceFieldReferences(CString& text, const CString& oldName, const CString& newName, FieldKind kind) {
    if (oldName == newName || oldName.empty()) return false;
    for (const ReferenceForm& form : referenceForms) {
        if (form.kind != kind) continue;
        return replaceWhere(text, form.before + oldName + form.after, form.before + newName + form.after,
                            form.matchCase, [](TextView) { return true; });
    }
    return false;
}

bool replaceColumnInText(CString& text, const CString& oldName, const CString& newName) {
    if (oldName == newName || oldName.empty()) return false;
    return replaceWhere(text, u"." + oldName + u"}", u"." + newName + u"}", false, endsInColumnReference);
}

std::vector<RDFormulaFieldDefinition*> RDFieldManager::formulasWithText() const {
    std::vector<RDFormulaFieldDefinition*> formulas;
    for (const SpecialFormula which : {SpecialFormula::recordSelection, SpecialFormula::groupSelection,
                                       SpecialFormula::additionalSelection}) {
        RDFormulaFieldDefinition* formula = getReport() ? getReport()->getSpecialFormula(which) : nullptr;
        if (formula && !owned_.contains(formula)) formulas.push_back(formula);
    }
    for (RDFieldDefinition* field : getFields(FieldKind::formula)) {
        formulas.push_back(static_cast<RDFormulaFieldDefinition*>(field));
    }
    return formulas;
}

void RDFieldManager::renameInFormulas(const CString& oldName, const CString& newName, FieldKind kind) {
    for (RDFormulaFieldDefinition* formula : formulasWithText()) {
        CString text = formula->text();
        if (replaceFieldReferences(text, oldName, newName, kind))
            formula->setFormulaText(text, formula->syntax());
    }
    if (kind == FieldKind::database) {
        for (RDFieldDefinition* field : getFields(kind)) {
            auto& column = static_cast<RDDatabaseFieldDefinition&>(*field);
            if (column.tableName() == oldName) column.setTableName(newName);
        }
    }
    if (getReport()) getReport()->renameFieldReferences(oldName, newName, kind);
}

void RDFieldManager::renameColumnInFormulas(const CString& oldName, const CString& newName,
                                            bool updateTexts) {
    for (RDFormulaFieldDefinition* formula : formulasWithText()) {
        CString text = formula->text();
        if (replaceColumnInText(text, oldName, newName)) formula->setFormulaText(text, formula->syntax());
    }
    if (getReport()) getReport()->renameColumnReferences(oldName, newName, updateTexts);
}

bool RDFieldManager::renameAlertInFormulas(const CString& newName, ReportAlert& alert) {
    if (alert.alertName() == newName) return true;
    FLFormulaInterface* engine = getFormulaEngine();
    if (!engine) return false;
    FLAlertNameRewriter rewriter(newName, alert, *engine);
    for (RDFieldDefinition* field : getFields(FieldKind::formula)) {
        rewriter.addFormula(static_cast<RDFormulaFieldDefinition&>(*field));
    }
    rewriter.run();
    return true;
}

ErrorNumber RDFieldManager::refreshCustomFunctions() {
    bool changed = false;
    const ErrorNumber error = refreshFromRepository(*this, changed);
    if (changed && getReport()) getReport()->setModified();
    return error;
}

ErrorNumber RDFieldManager::remapDatabaseField(const DatabaseColumn& oldColumn,
                                               const DatabaseColumnPtr& newColumn, bool updateTexts) {
    const FieldList& fields = getFields(FieldKind::database);
    const auto found = std::ranges::find_if(fields, [&](RDFieldDefinition* field) {
        const DatabaseColumn* shown = static_cast<RDDatabaseFieldDefinition*>(field)->getColumn();
        return shown && shown->isSameColumn(oldColumn);
    });
    if (found == fields.end()) return errors::none;
    auto& field = static_cast<RDDatabaseFieldDefinition&>(**found);
    const CString oldName = field.storedName();
    const ValueType oldType = field.valueType();
    const DWORD oldLength = field.valueLength();
    field.rebind(newColumn);
    renameColumnInFormulas(oldName, field.storedName(), updateTexts);
    if (field.valueType() != oldType) {
        field.notifyDependants(hint::valueTypeChanged, static_cast<WordParam>(oldType));
    } else if (field.valueLength() != oldLength) {
        field.notifyDependants(hint::stateChanged, oldLength);
    }
    return errors::none;
}

bool RDFieldManager::nameExistsInKind(const CString& name, FieldKind kind) const {
    switch (kind) {
        case FieldKind::formula:
        case FieldKind::parameter:
        case FieldKind::runningTotal:
        case FieldKind::sqlExpression:
        case FieldKind::customFunction:
            return findFieldByName(kind, name) != nullptr;
        default:
            return false;
    }
}

ErrorNumber RDFieldManager::validateCustomFunctionName(const CString& name) const {
    const FLFormulaInterface* engine = getFormulaEngine();
    return engine ? engine->checkNewFunctionName(name) : errors::notImplemented;
}

}  // namespace varnock
