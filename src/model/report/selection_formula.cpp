#include "model/report/selection_formula.h"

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
    CString joined = text;
    if (const auto* selection = report.recordSelection_.get(); selection && !selection->text().empty()) {
        CString own;
        // Without it the joined text doesn't compile, and the question fails.
        own_->takeCondition(*report.fieldManager_, *selection, own).ignore();
        joined = own + u" AND " + inParentheses(text);
    }
    report.viewerSelection_->setFormulaText(joined, QVFormulaSyntax::varnock);
    use_.set(report.viewerSelection_.get());
    report.selectForViewer(true);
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

void RDReportDefinition::selectForViewer(bool on) {
    selectsForViewer_ = on;
    document_->markDataSourcesChanged();
}

}  // namespace varnock
