/*
 * Joins the record selection and the additional selection of a report into one formula.
 * `buildSelectionFormula` returns a formula of the report itself if at most one of them applies;
 * otherwise it builds a new one that `JoinedSelection` owns. Conditions in the Basic syntax become
 * temporary formulas in the field manager, and the joined text refers to them by name. The caller
 * must therefore keep the `JoinedSelection` for as long as it uses the result.
 */
#include "model/report/selection_formula.h"

#include <algorithm>

#include "fields/definitions/field_collector.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/number_text.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

// Tries `Basic_Selection`, then `Basic_Selection_2`, `Basic_Selection_3` and so on, until no
// formula has the name.
CString freeFormulaName(const RDFieldManager& fields) {
    const CString base = u"Basic_Selection";
    CString name = base;
    for (LONG number = 2; fields.nameExistsInKind(name, FieldKind::formula); ++number) {
        CString digits;
        formatLong(digits, number);
        name = base + u"_" + digits;
    }
    return name;
}

}  // namespace

bool dependsOnVariables(RDFormulaFieldDefinition& formula) {
    FieldCollector used;
    formula.collectFields(used);
    return std::ranges::any_of(used.fields(), [](const RDFieldDefinition* field) {
        return field->isFormulaBased() &&
               static_cast<const RDFormulaFieldDefinitionBase*>(field)->reachesVariables();
    });
}

CString inParentheses(const CString& text) {
    // Looks for a comment in the last line, because it would swallow the closing parenthesis. `{a}
    // > 1 // big` therefore gets it on a new line. Without a line break in the text, `npos + 1` is
    // 0 and the whole text is the last line.
    const TextView lastLine = text.view().substr(text.view().find_last_of(u"\r\n") + 1);
    return u"(" + text + (lastLine.find(u"//") == TextView::npos ? u")" : u"\r\n)");
}

JoinedSelection::~JoinedSelection() {
    // The joined formula goes first, because it refers to the conditions that are deleted next.
    formula.set(nullptr);
    for (const FieldReference& condition : conditions_) {
        if (condition) fields_->deleteField(*condition.get());
    }
}

// Turns a condition in the Basic syntax into a separate formula, because Basic statements can't be part of an
// expression.
ErrorNumber JoinedSelection::takeCondition(RDFieldManager& fields, const RDFormulaFieldDefinition& condition,
                                           CString& expression) {
    if (condition.syntax() != QVFormulaSyntax::basic) {
        expression = inParentheses(condition.text());
        return errors::none;
    }
    const CString name = freeFormulaName(fields);
    RDFormulaFieldDefinition* formula = nullptr;
    // Makes room before the field is created, so that adding it to the list can't fail and leave
    // the field behind in the manager.
    conditions_.reserve(conditions_.size() + 1);
    if (ErrorNumber error = fields.createFormulaField(name, formula)) return error;
    fields_ = &fields;
    conditions_.emplace_back(formula, FieldClaim::observe);
    formula->setFormulaText(condition.text(), condition.syntax());
    expression = u"{@" + name + u"}";
    return errors::none;
}

ErrorNumber RDReportDefinition::buildSelectionFormula(RDFormulaFieldDefinition*& formula,
                                                      JoinedSelection& joined) const {
    formula = recordSelection_.get();
    const bool hasAdditional =
        additionalSelection_ && additionalSelection_->hasCode() && !additionalSelection_->text().empty();
    if (!hasAdditional) return errors::none;
    // Checks for a text and not for code, because a record selection applies even if it isn't compiled yet.
    if (!formula || formula->text().empty()) {
        formula = additionalSelection_.get();
        return errors::none;
    }
    return guarded([&]() -> ErrorNumber {
        CString first;
        CString second;
        if (ErrorNumber error = joined.takeCondition(*fieldManager_, *recordSelection_.get(), first))
            return error;
        if (ErrorNumber error = joined.takeCondition(*fieldManager_, *additionalSelection_.get(), second))
            return error;
        joined.formula.set(makeFormula(FormulaKind::recordSelection));
        // Is set before compiling, so that the caller has the joined formula even if it fails to
        // compile. `save` relies on this.
        formula = joined.formula.get();
        formula->setFormulaText(first + u" AND " + second, QVFormulaSyntax::varnock);
        return formula->compile();
    });
}

}  // namespace varnock
