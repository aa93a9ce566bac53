// Joins two selections of records in one temporary formula, and finds selections that depend on variables.
#pragma once

#include <vector>

#include "model/report/own_formula.h"

namespace varnock {

class RDFieldManager;

// Whether the formula, or a formula that it uses, has global or shared variables.
bool dependsOnVariables(RDFormulaFieldDefinition& formula);

// Puts a formula's text in brackets. If its last line has a comment, the closing bracket goes on the next
// line.
CString inParentheses(const CString& text);

class JoinedSelection {
public:
    JoinedSelection() = default;
    JoinedSelection(const JoinedSelection&) = delete;
    JoinedSelection& operator=(const JoinedSelection&) = delete;
    ~JoinedSelection();

    // Sets `expression` to the text that represents the condition in the joined formula.
    ErrorNumber takeCondition(RDFieldManager& fields, const RDFormulaFieldDefinition& condition,
                              CString& expression);

    OwnFormula formula;

private:
    RDFieldManager* fields_ = nullptr;
    // Formulas made for conditions in the Basic syntax. They are deleted with this object.
    std::vector<FieldReference> conditions_;
};

}  // namespace varnock
