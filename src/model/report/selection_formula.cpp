// The record selection that a run of the report uses and its file keeps.
#include "foundation/errors/error_chain.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

// A comment at the end of a text reaches up to the next line.
CString inParentheses(const CString& text) {
    const TextView lastLine = text.view().substr(text.view().find_last_of(u"\r\n") + 1);
    return u"(" + text + (lastLine.find(u"//") == TextView::npos ? u")" : u"\r\n)");
}

}  // namespace

ErrorNumber RDReportDefinition::buildSelectionFormula(RDFormulaFieldDefinition*& formula,
                                                      OwnFormula& joined) const {
    formula = recordSelection_.get();
    joined.set(nullptr);
    const bool hasAdditional =
        additionalSelection_ && additionalSelection_->hasCode() && !additionalSelection_->text().empty();
    if (!hasAdditional) return errors::none;
    // A selection that wasn't compiled yet selects all the same.
    if (!formula || formula->text().empty()) {
        formula = additionalSelection_.get();
        return errors::none;
    }
    return guarded([&]() -> ErrorNumber {
        joined.set(makeFormula(FormulaKind::recordSelection));
        joined->setFormulaText(
            inParentheses(recordSelection_->text()) + u" AND " + inParentheses(additionalSelection_->text()),
            QVFormulaSyntax::varnock);
        const ErrorNumber error = joined->compile();
        if (error) joined->setFormulaText(recordSelection_->text(), recordSelection_->syntax());
        formula = joined.get();
        return error;
    });
}

}  // namespace varnock
