// Errors that store which formula failed, the place in its text, and the values that it used.
#pragma once

#include <vector>

#include "foundation/errors/error_chain.h"

namespace varnock {

class RDFieldManagerBase;
class RDFormulaFieldDefinitionBase;

struct FLErrorValueItem {
    enum class Kind : DWORD { field = 0, variable = 1, expression = 3 };

    CString name;  // name of the field or variable, or the text of the expression
    CString value;
    Kind kind = Kind::field;

    const CString& getName() const noexcept { return name; }
};

class FLFormulaErrorInfo : public CZErrorInfo {
    VARNOCK_RUNTIME_CLASS(FLFormulaErrorInfo)

    FLFormulaErrorInfo(ErrorNumber code, const RDFormulaFieldDefinitionBase* formula, LONG start, LONG end,
                       CZErrorInfoPtr cause, CString detail);

    // Only for comparing pointers: the formula and its owner may be deleted before the error is read.
    const RDFormulaFieldDefinitionBase* formula() const noexcept { return formula_; }
    const RDFieldManagerBase* formulaOwner() const noexcept { return formulaOwner_; }
    // Empty if the error has no formula.
    const CString& formulaName() const noexcept { return formulaName_; }
    LONG sourceStart() const noexcept { return sourceStart_; }
    LONG sourceEnd() const noexcept { return sourceEnd_; }

    // Sets the part of the message that says where the formula's text is wrong.
    void setPlace(CString text) { place_ = {std::move(text), formula_, formulaName_}; }
    // Notes that this error is the cause of `outer`, which may be in another formula. Users see the message
    // of the innermost error, so it must name the formula whose text is wrong.
    void noteOuter(const FLFormulaErrorInfo& outer);
    CString formatMessage() const override;

    void addValueItem(FLErrorValueItem item) { valueItems_.push_back(std::move(item)); }
    const std::vector<FLErrorValueItem>& valueItems() const noexcept { return valueItems_; }

private:
    const RDFormulaFieldDefinitionBase* formula_;
    const RDFieldManagerBase* formulaOwner_ = nullptr;
    CString formulaName_;
    LONG sourceStart_;
    LONG sourceEnd_;
    struct Place {
        CString text;
        const RDFormulaFieldDefinitionBase* formula = nullptr;  // only for comparing pointers
        CString formulaName;
    };
    Place place_;
    // Whether the message must name the formula of `place_`.
    bool isOfOther_ = false;
    std::vector<FLErrorValueItem> valueItems_;
};

CZErrorInfoPtr createFormulaError(ErrorNumber error, const RDFormulaFieldDefinitionBase* formula, LONG start,
                                  LONG end, const CZErrorInfoPtr& cause, const CString& detail);
// Makes a formula error with this `cause` the thread's current error, and returns its number.
ErrorNumber setFormulaError(ErrorNumber error, const RDFormulaFieldDefinitionBase* formula, LONG start,
                            LONG end, ErrorNumber cause = errors::none, const CString& detail = {});
// Like `setFormulaError`, but for an error in the formula's text. The message says where the text is wrong.
ErrorNumber setFormulaTextError(ErrorNumber error, const RDFormulaFieldDefinitionBase* formula, TextView text,
                                LONG start, LONG end, ErrorNumber cause, const CString& detail);

// The errors that the parser reports.
namespace formulaErrors {
inline constexpr ErrorNumber singleQuoteMissing{29121};
inline constexpr ErrorNumber doubleQuoteMissing{29122};
inline constexpr ErrorNumber braceMissing{29123};
inline constexpr ErrorNumber stringTooLong{29124};
inline constexpr ErrorNumber fieldNameTooLong{29125};
inline constexpr ErrorNumber nameTooLong{29127};
inline constexpr ErrorNumber keywordMissing{29128};
inline constexpr ErrorNumber openParenthesisExpected{29129};
inline constexpr ErrorNumber openBracketExpected{29130};
inline constexpr ErrorNumber closeParenthesisMissing{29131};
inline constexpr ErrorNumber closeBracketMissing{29132};
inline constexpr ErrorNumber valueExpected{29133};
inline constexpr ErrorNumber fieldUnknown{29134};
inline constexpr ErrorNumber booleanRangeVariable{29135};
inline constexpr ErrorNumber redeclaredWithOtherType{29136};
inline constexpr ErrorNumber variableNameExpected{29137};
inline constexpr ErrorNumber remainingText{29138};
inline constexpr ErrorNumber variableTypeMissing{29139};
inline constexpr ErrorNumber dateTimeTooLong{29140};
inline constexpr ErrorNumber dateTimeNotUnderstood{29141};
inline constexpr ErrorNumber hashMissing{29142};
inline constexpr ErrorNumber statementExpected{29143};
inline constexpr ErrorNumber functionNameExpected{29144};
inline constexpr ErrorNumber equalsExpected{29145};
inline constexpr ErrorNumber redeclared{29146};
inline constexpr ErrorNumber newLineExpected{29147};
inline constexpr ErrorNumber counterNamesDiffer{29148};
inline constexpr ErrorNumber assignmentExpected{29149};
inline constexpr ErrorNumber colonExpected{29150};
inline constexpr ErrorNumber asClauseRequired{29151};
inline constexpr ErrorNumber comparisonExpected{29152};
inline constexpr ErrorNumber customFunctionNameExpected{29154};
inline constexpr ErrorNumber onlyLocalVariables{29155};
inline constexpr ErrorNumber positiveIntegerExpected{29156};
inline constexpr ErrorNumber functionLibraryMissing{29157};
inline constexpr ErrorNumber automationLibraryMissing{29158};
inline constexpr ErrorNumber blockEndExpected{29159};
inline constexpr ErrorNumber tooComplex{29322};
}  // namespace formulaErrors

}  // namespace varnock
