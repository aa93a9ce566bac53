#include "model/report/viewer_selection.h"

#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr ErrorNumber viewersVariables{31445};

// Suppresses the document's notifications while it exists. A viewer's formula uses fields only for a while,
// which doesn't change the report, so its pages stay valid.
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

std::unique_ptr<RDFormulaFieldDefinition> makeSelection(const RDReportDefinition& report) {
    return std::make_unique<RDFormulaFieldDefinition>(report.getFieldManager(), CString(),
                                                      FormulaKind::recordSelection);
}

}  // namespace

ViewerSelection::Question::Question(RDReportDefinition& report, const CString& condition)
    : report_(report), own_(std::make_unique<JoinedSelection>()) {
    ViewerSelection& selection = report.viewerSelection();
    if (!selection.formula_) selection.formula_ = makeSelection(report);
    const Unannounced quiet(*report.document());
    CString joined;
    const ErrorNumber error = guarded([&] { return selection.join(condition, *own_, joined); });
    selection.error_ = ensureCurrentError(error);
    selection.formula_->setFormulaText(error ? CString(u"false") : joined, QVFormulaSyntax::varnock);
    use_.set(selection.formula_.get());
    selection.turn(true);
}

ViewerSelection::Question::~Question() {
    report_.viewerSelection().turn(false);
    const Unannounced quiet(*report_.document());
    use_.set(nullptr);
    own_.reset();
}

ErrorNumber ViewerSelection::join(const CString& condition, JoinedSelection& own, CString& joined) const {
    // Compiles the condition alone first, because unbalanced brackets in it could bypass the report's
    // selection.
    OwnFormula viewers;
    viewers.set(makeSelection(report_));
    viewers->setFormulaText(condition, QVFormulaSyntax::varnock);
    if (ErrorNumber error = viewers->compile()) return error;
    // Refuses global and shared variables, because the condition could change variables that the report's
    // formulas use.
    if (viewers->facts().usesNonLocalVariables || viewers->facts().usesSharedVariables)
        return setError(viewersVariables);
    joined = viewers->code() ? condition : u"true";

    // Ignores a selection without code, which is only a comment and filters nothing.
    RDFormulaFieldDefinition* const selection = report_.ownRecordSelection();
    if (!selection) return errors::none;
    if (ErrorNumber error = selection->isCompiled() ? errors::none : selection->compile()) return error;
    if (!selection->code()) return errors::none;
    // Refuses the condition if both it and the report's selection use formulas with variables, because the
    // condition could change the selection's variables.
    if (dependsOnVariables(*viewers.get()) && dependsOnVariables(*selection))
        return setError(viewersVariables);
    CString reports;
    if (ErrorNumber error = own.takeCondition(*report_.getFieldManager(), *selection, reports)) return error;
    joined = reports + u" AND " + inParentheses(joined);
    return errors::none;
}

RDFormulaFieldDefinition* ViewerSelection::formula() const noexcept {
    return formula_ && formula_->useCount() > 0 ? formula_.get() : nullptr;
}

void ViewerSelection::turn(bool on) {
    isOn_ = on;
    report_.document()->markDataSourcesChanged();
}

ErrorNumber ViewerSelection::check() const {
    return setCurrentError(error_);
}

}  // namespace varnock
