// What selections of records may depend on, and two of them in one formula, for as long as it is needed.
#pragma once

#include <vector>

#include "model/report/own_formula.h"

namespace varnock {

class RDFieldManager;

// Global and shared ones, also in formulas that it uses.
bool dependsOnVariables(RDFormulaFieldDefinition& formula);

// For a formula's text. A comment at its end reaches up to the next line, so the bracket goes there.
CString inParentheses(const CString& text);

class JoinedSelection {
public:
    JoinedSelection() = default;
    JoinedSelection(const JoinedSelection&) = delete;
    JoinedSelection& operator=(const JoinedSelection&) = delete;
    ~JoinedSelection();

    // Sets `expression` to what stands for the condition in the joined formula.
    ErrorNumber takeCondition(RDFieldManager& fields, const RDFormulaFieldDefinition& condition,
                              CString& expression);

    OwnFormula formula;

private:
    RDFieldManager* fields_ = nullptr;
    // Formulas made for conditions in the Basic syntax; they leave the report with this object.
    std::vector<FieldReference> conditions_;
};

}  // namespace varnock
