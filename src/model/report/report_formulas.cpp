// Compiles and changes the formulas of a report, and updates them when fields are renamed.
#include "fields/definitions/sql_expression_field.h"
#include "foundation/errors/error_chain.h"
#include "model/analysis/analysis_object.h"
#include "model/changes/change_records.h"
#include "model/grids/grid_object.h"
#include "model/objects/link_formulas.h"
#include "model/report/report_definition.h"
#include "model/text/text_object.h"

namespace varnock {

// --- Compiling

ErrorNumber RDReportDefinition::compileAllFormulas() {
    // Keeps the latest failure. One bad formula doesn't stop the others from being compiled, and a
    // later success doesn't erase the error.
    ErrorNumber last;
    const auto compile = [&last](RDFormulaFieldDefinitionBase& formula) {
        // Leaves out a formula whose compilation is already under way, so that it isn't entered a
        // second time.
        if (formula.isRecompiling()) return;
        if (ErrorNumber error = formula.compile()) last = error;
    };
    const auto visit = [&](RDFieldDefinition& field) {
        auto& formula = static_cast<RDFormulaFieldDefinitionBase&>(field);
        // Formulas that nothing uses aren't compiled, so their errors don't show up in the result.
        if (formula.useCount() > 0) {
            compile(formula);
        } else if (formula.formulaKind() == FormulaKind::recordSelection) {
            // Clears a formula that is left over from a replaced selection.
            formula.setFormulaText({}, QVFormulaSyntax::varnock);
        }
        return true;
    };
    // Custom functions come before the formulas that can call them. An early return is harmless
    // here because the name index and the caching aren't switched on yet.
    if (!fieldManager_->forEachCustomFunction(visit)) return setError(errors::notSupported);
    fieldManager_->buildFormulaNameIndex();
    fieldManager_->setNameCaching(true);
    // These three are compiled whatever their use count is, unless they are null.
    for (const OwnFormula* formula : {&recordSelection_, &groupSelection_, &additionalSelection_}) {
        if (*formula) compile(*formula->get());
    }
    const bool visited = fieldManager_->forEachFormulaField(visit);
    // Both the index and the caching end here on every normal path: compile errors are only noted
    // in `last`, and a failed visit is looked at afterwards. A new early return above would leave
    // them on.
    fieldManager_->setNameCaching(false);
    fieldManager_->clearFormulaNameIndex();
    // An incomplete visit outweighs compile errors and gives `notSupported`.
    return visited ? last : setError(errors::notSupported);
}

ErrorNumber RDReportDefinition::prepareSQLExpressionFields() {
    // As in `compileAllFormulas`, the latest failure is returned and the remaining expressions are
    // still prepared.
    ErrorNumber last;
    const bool visited =
        fieldManager_->forEachField(FieldKind::sqlExpression, [&last](RDFieldDefinition& field) {
            auto& expression = static_cast<RDSQLExpressionFieldDefinition&>(field);
            // Skips expressions that are already prepared, because `prepare` needs the database, and a report
            // must open without it.
            if (expression.useCount() == 0 || expression.isPrepared()) return true;
            if (ErrorNumber error = expression.prepare()) last = error;
            return true;
        });
    return visited ? last : setError(errors::notSupported);
}

void RDReportDefinition::recompileObjectFormulas() {
    if (linkFormulas_) linkFormulas_->recompile();
    forEachObject([](RDReportObject& object) { object.recompileLinkFormulas(); });
}

// --- Changing texts

void RDReportDefinition::setFormulaText(RDFormulaFieldDefinition& formula, const CString& text,
                                        QVFormulaSyntax syntax) {
    // The change record is built from the formula before the new text is set. After
    // `setFormulaText` the former state could no longer be taken from it.
    RDFormulaTextChangeData record(formula);
    formula.setFormulaText(text, syntax);
    // Applies only to group and additional selections, and below only in a subreport, where
    // `getMainReport` isn't null. A changed record selection doesn't mark the data sources here.
    const bool selectsInSubreport = formula.formulaKind() == FormulaKind::groupSelection ||
                                    formula.formulaKind() == FormulaKind::additionalSelection;
    if (getMainReport() && selectsInSubreport) document_->markDataSourcesChanged();
    changed(ReportChange::formulaText, nullptr, &record);
}

void RDReportDefinition::setFormulaTextIfChanged(RDFormulaFieldDefinition& formula, const CString& text,
                                                 QVFormulaSyntax syntax) {
    // The same text in another syntax counts as a change. If both are equal, no record is made and
    // nobody is told.
    if (formula.text() == text && formula.syntax() == syntax) return;
    RDFormulaTextChangeData record(formula);
    formula.setFormulaText(text, syntax);
    // Listeners get `formulaEdited`, not `formulaText` as from `setFormulaText`, and the data
    // sources aren't marked.
    changed(ReportChange::formulaEdited, nullptr, &record);
}

void RDReportDefinition::setSQLExpressionText(RDSQLExpressionFieldDefinition& field, const CString& text) {
    // Built before the text is replaced, for the same reason as in `setFormulaText`.
    RDSQLExpressionChangeData record(field);
    field.setSQLText(text);
    changed(ReportChange::sqlExpressionText, nullptr, &record);
}

// --- Names in the formulas of groups

template <class Visit>
void RDReportDefinition::forEachGroupOptions(Visit&& visit) {
    // Covers the groups of the report, of cross-tabs and of the details of analysis objects. OLAP
    // grids aren't visited. The options are passed by reference, so a visitor can change them in
    // place.
    for (RDGroupAreaPair* group : groups()) visit(group->groupOptions());
    for (RDGridObject* grid : grids_.crossTabs()) {
        for (RDGroupOptions* options : grid->groupOptions()) visit(*options);
    }
    for (RDAnalysisObject* object : grids_.analysisObjects()) {
        for (RDGroupOptions* options : object->detailGroupOptions()) visit(*options);
    }
}

void RDReportDefinition::rewriteSpecifiedGroups(const ReferenceRewrite& rewrite) {
    forEachGroupOptions([&](RDGroupOptions& options) { options.rewriteSpecifiedGroupFormulas(rewrite); });
}

void RDReportDefinition::renameParameterInGrids(const CString& oldName, const CString& newName) {
    for (RDGridObject* grid : grids_.olapGrids()) grid->renameParameter(oldName, newName);
}

void RDReportDefinition::renameHeadings(const CString& oldColumn, const CString& newColumn) {
    // Headings are only collected at first, because whether the new name is taken is known only
    // after the last object has been visited.
    std::vector<RDTextObject*> headings;
    bool isTaken = false;
    forEachObject([&](RDReportObject& object) {
        if (!object.isTextObject()) return;
        auto& text = static_cast<RDTextObject&>(object);
        if (!text.isPlainText()) return;
        // The whole text must match. With two texts "City" and the new name "Town", both are
        // renamed, but a third text "Town" prevents both. If old and new name are equal, a
        // matching heading itself sets `isTaken` and nothing is touched.
        if (text.getText() == oldColumn) headings.push_back(&text);
        isTaken |= text.getText() == newColumn;
    });
    // Renames no heading if another text already says `newColumn`: that text would then look like a heading
    // of the column, and the next renaming would change it, too.
    if (isTaken) return;
    for (RDTextObject* heading : headings) heading->setText(newColumn);
}

}  // namespace varnock
