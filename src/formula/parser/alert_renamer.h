// Gives an alert another name in the texts of the formulas that ask for it.
#pragma once

#include "fields/definitions/formula_field.h"
#include "fields/report/report_alert.h"

namespace varnock {

class FLAlertNameRewriter {
public:
    // While the alert still has its old name.
    FLAlertNameRewriter(const CString& newName, ReportAlert& alert, FLFormulaInterface& environment);

    // Compiles a formula that has no code, so that it is known whether it asks for the alert.
    void addFormula(RDFormulaFieldDefinition& formula);
    // Changes the name where it is the argument of an alert function, and nothing else; formulas that can't
    // be parsed stay as they are.
    void run();

private:
    void rewriteFormula(RDFormulaFieldDefinition& formula);

    FLFormulaInterface& environment_;
    CountedPtr<ReportAlert> alert_;
    CString name_;
    CString literal_;
    std::vector<std::unique_ptr<FieldReference>> formulas_;
};

}  // namespace varnock
