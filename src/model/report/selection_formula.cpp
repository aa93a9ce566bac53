#include "model/report/selection_formula.h"

#include <algorithm>

#include "fields/definitions/field_collector.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/number_text.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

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

CString inParentheses(const CString& text) {
    const TextView lastLine = text.view().substr(text.view().find_last_of(u"\r\n") + 1);
    return u"(" + text + (lastLine.find(u"//") == TextView::npos ? u")" : u"\r\n)");
}

JoinedSelection::~JoinedSelection() {
    formula.set(nullptr);
    for (const FieldReference& condition : conditions_) {
        if (condition) fields_->deleteField(*condition.get());
    }
}

// Statements can't stand inside an expression: a condition in the Basic syntax becomes a formula of its own.
ErrorNumber JoinedSelection::takeCondition(RDFieldManager& fields, const RDFormulaFieldDefinition& condition,
                                           CString& expression) {
    if (condition.syntax() != QVFormulaSyntax::basic) {
        expression = inParentheses(condition.text());
        return errors::none;
    }
    const CString name = freeFormulaName(fields);
    RDFormulaFieldDefinition* formula = nullptr;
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
    // Unlike the additional selection, the record selection counts before it is compiled.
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
        formula = joined.formula.get();
        formula->setFormulaText(first + u" AND " + second, QVFormulaSyntax::varnock);
        return formula->compile();
    });
}

// --- For viewers

namespace {

constexpr ErrorNumber viewersVariables{31445};

// Global and shared ones, also in formulas that it uses.
bool dependsOnVariables(RDFormulaFieldDefinition& formula) {
    FieldCollector used;
    formula.collectFields(used);
    return std::ranges::any_of(used.fields(), [](const RDFieldDefinition* field) {
        return field->isFormulaBased() &&
               static_cast<const RDFormulaFieldDefinitionBase*>(field)->reachesVariables();
    });
}

// The fields of a viewer's formula are in use for its question alone. That is no change of the report: hosts
// don't hear of it, and pages stay.
class Unannounced {
public:
    explicit Unannounced(RDReportDocument& document)
        : document_(document), wasSilent_(document.areNotificationsSuppressed()) {
        document.suppressNotifications(true);
    }
    ~Unannounced() { document_.suppressNotifications(wasSilent_); }
    Unannounced(const Unannounced&) = delete;
    Unannounced& operator=(const Unannounced&) = delete;

private:
    RDReportDocument& document_;
    const bool wasSilent_;
};

}  // namespace

RDReportDefinition::ViewerSelection::ViewerSelection(RDReportDefinition& report, const CString& text)
    : report_(report), own_(std::make_unique<JoinedSelection>()) {
    // Kept from question to question: the records that it has selected are known by it.
    if (!report.viewerSelection_) report.viewerSelection_ = report.makeFormula(FormulaKind::recordSelection);
    const Unannounced quiet(*report.document());
    CString joined;
    const ErrorNumber error = guarded([&] { return join(text, joined); });
    report.viewerSelectionError_ = ensureCurrentError(error);
    report.viewerSelection_->setFormulaText(error ? CString(u"false") : joined, QVFormulaSyntax::varnock);
    use_.set(report.viewerSelection_.get());
    report.selectForViewer(true);
}

ErrorNumber RDReportDefinition::ViewerSelection::join(const CString& text, CString& joined) {
    // By itself: a text with brackets of its own could otherwise lead out of the report's selection.
    OwnFormula viewers;
    viewers.set(report_.makeFormula(FormulaKind::recordSelection));
    viewers->setFormulaText(text, QVFormulaSyntax::varnock);
    if (ErrorNumber error = viewers->compile()) return error;
    // The report may select by them, or show more where one has a certain value.
    if (viewers->facts().usesNonLocalVariables || viewers->facts().usesSharedVariables)
        return setError(viewersVariables);
    joined = viewers->code() ? text : u"true";

    // One that is only a comment has no code, and selects nothing.
    RDFormulaFieldDefinition* const selection = report_.recordSelection_.get();
    if (!selection) return errors::none;
    if (ErrorNumber error = selection->isCompiled() ? errors::none : selection->compile()) return error;
    if (!selection->code()) return errors::none;
    // A formula of the report that the viewer names may set those by which the report selects.
    if (dependsOnVariables(*viewers.get()) && dependsOnVariables(*selection))
        return setError(viewersVariables);
    CString own;
    if (ErrorNumber error = own_->takeCondition(*report_.fieldManager_, *selection, own)) return error;
    joined = own + u" AND " + inParentheses(joined);
    return errors::none;
}

RDReportDefinition::ViewerSelection::~ViewerSelection() {
    report_.selectForViewer(false);
    const Unannounced quiet(*report_.document());
    use_.set(nullptr);
    own_.reset();
}

RDFormulaFieldDefinition* RDReportDefinition::viewerSelection() const noexcept {
    return viewerSelection_ && viewerSelection_->useCount() > 0 ? viewerSelection_.get() : nullptr;
}

ErrorNumber RDReportDefinition::checkViewerSelection() const {
    return setCurrentError(viewerSelectionError_);
}

void RDReportDefinition::selectForViewer(bool on) {
    selectsForViewer_ = on;
    document_->markDataSourcesChanged();
}

}  // namespace varnock
