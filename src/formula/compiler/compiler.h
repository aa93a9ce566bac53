// The compiler for one formula, which turns its tree into instructions and finds out when it can run.
//
// The parser (formula/parser/formula_parser.h) makes a tree of the formula's text. In it, a "+" may add
// numbers, amounts of money or dates, or join texts. There is a separate instruction for each of these, so
// that no types have to be checked while a million records are read. The report also needs to know in advance
// which fields a formula uses, and whether it must wait for totals or page numbers. The idea is to go through
// the same tree several times, and to rewrite it until each operator has its instruction. For example, where
// Amount is a currency field:
//
//     {Orders.Amount} + 2 * 5
//
//     parsed               with types              folded                 instructions
//     add                  add: currency           add: currency          PushFieldValue {Orders.Amount}
//       {Orders.Amount}      {Orders.Amount}         {Orders.Amount}      PushConstant 10
//       multiply             toCurrency              10: currency         AddCurrency
//         2                    multiply: number                           End
//         5                      2
//                                5
//
// 1. `checkNode` gives each node its type, operands first, and inserts conversions such as `toCurrency`. It
//    replaces a call such as `Sum ({Orders.Amount})` by the report's field for this total, which it creates
//    if necessary. Other formulas that this one uses are compiled first.
// 2. `visitReferences` collects the fields and variables. Together with functions such as `Previous`, they
//    decide when the formula runs: `2 * 5` before records are read, `{Orders.Amount} + 10` for each record
//    that is read, and `Sum ({Orders.Amount})` only while printing. The record selection, for example, runs
//    while records are read, so it can't use totals.
// 3. `FLTreeFolder` computes what can't change during a run, such as `2 * 5`.
// 4. `FLEncoder` writes the instructions for a stack machine (formula/code/code.h).
// 5. If the result is a text, `FLStringLengthAnalyser` finds its maximum length, which determines how many
//    bytes each record reserves for it (rows/layout/record_image.h).
//
// What must always hold:
// - `checkNode` leaves only operators for which the encoder has instructions (formula/code/operators.h).
// - Fields are collected before folding, which may remove the nodes that refer to them. Otherwise, the report
//   wouldn't know that the formula's text names these fields.
// - Folding replaces a node only by one of the same type, because the nodes above it are already checked.
#pragma once

#include <deque>
#include <set>
#include <string>
#include <unordered_map>

#include "fields/definitions/formula_field_base.h"
#include "fields/manager/field_manager_base.h"
#include "formula/code/encoder.h"
#include "formula/compiler/compiler_errors.h"
#include "formula/compiler/conversions.h"
#include "formula/errors/formula_error.h"
#include "formula/tree/parse_node.h"
#include "formula/variables/variable.h"

namespace varnock {

class FLFormulaInterface;
class RDSQLExpressionFieldDefinition;

class FLFormulaCompiler {
public:
    using Node = FLParseNode::Ptr;

    explicit FLFormulaCompiler(FLFormulaInterface& environment) : environment_(environment) {}
    virtual ~FLFormulaCompiler() = default;
    FLFormulaCompiler(const FLFormulaCompiler&) = delete;
    FLFormulaCompiler& operator=(const FLFormulaCompiler&) = delete;

    ErrorNumber compile(RDFormulaFieldDefinitionBase& formula);
    ErrorNumber compileWithResultType(RDFormulaFieldDefinitionBase& formula, ValueType type);
    ErrorNumber compileSelection(RDFormulaFieldDefinitionBase& formula);
    ErrorNumber createSummaryFromCall(RDFormulaFieldDefinitionBase& formula, Node& call);

protected:
    // Reports an error, unless one was reported before, and returns false. All checks return false after an
    // error.
    bool fail(ErrorNumber error, const FLParseNode* at, const CString& text = {}, ErrorNumber cause = 0);
    bool checked(ErrorNumber error, const FLParseNode* at) { return !error || fail(error, at); }

    // The type pass (type_rules.cpp).
    virtual bool checkNode(Node& node);
    bool checkOperands(Node& node);
    bool checkList(Node& list);
    // If the node is a variable, puts a node above it that reads the variable's value.
    void readAsValue(Node& node);
    bool applyRule(Node& node);
    bool checkArrayLiteral(FLParseNode& node);
    bool checkSubscript(FLParseNode& node);
    bool checkIf(FLParseNode& node);
    bool checkBranches(FLParseNode& pair);
    // Requires that both or none are arrays, and that conversions can give them the same type.
    bool requireSameShape(const FLParseNode& first, const FLParseNode& other);
    bool checkFor(FLParseNode& node);
    bool checkRedim(FLParseNode& node);
    bool requireBoolean(const FLParseNode& value);
    bool requireNumber(const FLParseNode& value);
    bool requireType(Node& value, FLType::Code type) {
        return checked(convertToType(value, type), value.get());
    }
    // Converts all values to a common type, and returns it in `type`.
    bool unify(const std::vector<Node*>& values, bool ofArray, FLType::Code& type);

    // Operators (operator_rules.cpp).
    bool checkOperator(Node& node);
    bool checkNot(Node& node);
    bool checkPrefix(Node& node);
    bool checkAdd(FLParseNode& node);
    bool checkSubtract(FLParseNode& node);
    bool checkProduct(FLParseNode& node);
    bool checkPercent(FLParseNode& node);
    bool checkEqual(FLParseNode& node);
    bool checkOrder(FLParseNode& node);
    bool checkIn(FLParseNode& node);
    bool checkRangeMaker(FLParseNode& node);
    // Sets the node's result type. False if the operator doesn't take operands of these types.
    bool findOperatorType(FLParseNode& node);
    bool requireAmount(const FLParseNode& value);
    bool convertBoth(FLParseNode& node, ErrorNumber (*convert)(Node&));
    // Converts both operands to currency or date-time if one of them has this type.
    bool shareBase(FLParseNode& node);

    // Variables and evaluation time (variable_rules.cpp).
    bool checkAssignment(FLParseNode& node);
    bool checkElementAssignment(FLParseNode& node);
    bool checkForCounter(FLParseNode& node);
    void noteVariableUse(const FLParseNode& variable);
    void settleVariableType(FLParseNode& variable, FLType::Code type);
    bool collectVariable(FLParseNode& variable);
    bool declareTime(Node& call);
    // Whether the formula may still wait until records are printed.
    bool canWaitForPrinting() const noexcept {
        return time_ == EvaluationTime::unknown || time_ == EvaluationTime::whilePrinting;
    }
    // These functions record in `facts_` what the formula uses, such as summaries. They return false if the
    // formula can't use it, for instance because it runs too early.
    bool allowRecordData();
    bool allowSummaries();
    bool allowRunningTotals();
    bool allowPrintTime();
    bool allowAlerts();
    bool allowTotalPageCount();
    bool allowPageTimeSpecials();
    bool allowPageState();
    bool isAlertFormula() const;

    // Functions (function_checks.cpp).
    virtual bool checkFunctionCall(Node& call);
    bool applyFunctionRule(Node& call, LONG id);
    bool checkCount(const FLParseNode& call, const std::vector<Node*>& arguments, std::size_t least,
                    std::size_t most);
    bool checkArguments(Node& call, std::string_view shape);
    bool checkChoice(Node& call, LONG id);
    bool checkBoundTest(Node& call, LONG id);
    bool checkArrayFunction(Node& call, LONG id);
    bool checkDateFunction(Node& call, LONG id);
    bool checkConversion(Node& call, LONG id);
    bool checkToText(Node& call);
    bool checkInStr(Node& call);
    bool checkFieldFunction(Node& call, LONG id);
    bool checkFormattingFunction(Node& call, LONG id);
    bool checkAlertFunction(Node& call, LONG id);
    bool checkUserFunction(Node& call);
    bool checkCustomFunction(Node& call);
    bool replaceByConstant(Node& call, double engineNumber);

    // Fields and functions of fields (field_uses.cpp, summary_calls.cpp).
    bool checkField(FLParseNode& node);
    bool compileReferenced(RDFormulaFieldDefinitionBase& formula, const FLParseNode& at);
    virtual bool typeFromField(const RDFieldDefinition& field, FLParseNode& node);
    bool typeFromValueType(ValueType type, DWORD length, FLParseNode& node);
    bool visitReferences(FLParseNode* node);
    bool visitField(FLParseNode& node);
    // Adds a field to those that the formula uses. False if it was already added.
    bool useField(RDFieldDefinition& field);
    bool takeFormulaFacts(const RDFormulaFieldDefinitionBase& formula, const FLParseNode& at);
    bool checkSummarizedField(const RDFieldDefinition& field, const FLParseNode& at);
    bool checkSummary(Node& call, LONG id);
    bool checkPercentageSummary(Node& call, LONG id);
    bool makeSummary(Node& call, const SummarySettings& settings);
    bool checkGroupName(Node& call);
    bool makeSpecialVariable(Node& call, QVSpecialVarType type);
    bool summarizable(const FLParseNode& argument, bool numeric);
    bool resolveGroup(const FLParseNode* field, const FLParseNode* condition, ReportAreaPair*& group);
    void replaceByField(Node& call, RDFieldDefinition* field);

    FLFormulaInterface& environment_;
    RDFormulaFieldDefinitionBase* formula_ = nullptr;
    ErrorNumber firstError_;
    FormulaFacts facts_;
    EvaluationTime time_ = EvaluationTime::unknown;
    CString resultVariable_;

private:
    ErrorNumber run(RDFormulaFieldDefinitionBase& formula, const CString& basicResult);
    bool runPasses(Node& tree, std::shared_ptr<const FLCode>& code);
    bool setResultType(const FLParseNode& tree);
    bool storeSignature(Node& tree);
    void storeFacts(std::shared_ptr<const FLCode> code);
    // Returns the error with which the database refuses an SQL expression of the formula, if any. The type of
    // such an expression is unknown, which causes misleading errors in the formula.
    ErrorNumber findRefusedExpression() const;

    FLType::Code treeType_ = FLType::none;
    ValueType resultType_ = ValueType::string;
    DWORD resultLength_ = maxStringLength;
    DWORD usualLength_ = maxStringLength;
    std::vector<RDFieldDefinition*> usedFields_;
    std::vector<const RDSQLExpressionFieldDefinition*> unpreparedExpressions_;
    // References that keep the used fields alive, because folding may remove the nodes that refer to them.
    std::deque<FieldReference> claims_;
    std::set<const RDFieldDefinition*> seenFields_;
    std::vector<CountedPtr<ReportAlert>> alerts_;
    std::vector<FLFormulaVariable*> variables_;
    std::set<const FLFormulaVariable*> seenVariables_;
    std::set<WORD> libraryFunctions_;
    // The types that variables without a declared type got from their first assignment.
    std::unordered_map<std::u16string, FLType::Code> variableTypes_;
};

// Returns pointers to the arguments of a call, through which they can be replaced.
inline std::vector<FLParseNode::Ptr*> argumentsOf(FLParseNode& call) {
    return listPlaces(call.right);
}

}  // namespace varnock
