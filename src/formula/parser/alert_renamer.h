// Changes the name of an alert in the texts of the formulas that refer to it.
#pragma once

#include "fields/definitions/formula_field.h"
#include "fields/report/report_alert.h"

namespace varnock {

class FLAlertNameRewriter {
public:
    // Must be created while the alert still has its old name.
    FLAlertNameRewriter(const CString& newName, ReportAlert& alert, FLFormulaInterface& environment);

    // Adds the formula if it refers to the alert. Compiles a formula without code first, because the compiler
    // lists its alerts.
    void addFormula(RDFormulaFieldDefinition& formula);
    // Changes the name in the added formulas, but only where it is the argument of an alert function. Leaves
    // formulas that can't be parsed unchanged.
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
