// Variables, and the time in a report's run at which a formula can be evaluated.
#include "formula/compiler/compiler.h"
#include "formula/environment/formula_interface.h"
#include "formula/lexer/word_table.h"

namespace varnock {

using namespace compilerErrors;

namespace {

// An array whose element type is still open counts as untyped too, so a first assignment can
// settle it.
bool isUntyped(FLType::Code type) {
    return type == FLType::noValue || type == FLType::noValueArray;
}

}  // namespace

// Fills in a missing type, first from `type` and then from what earlier assignments stored under
// the folded name. A type that the variable already has is never changed, and an unknown variable
// stays untyped. Callers that pass the variable's own type ask only for the stored one.
void FLFormulaCompiler::settleVariableType(FLParseNode& variable, FLType::Code type) {
    if (!isUntyped(variable.type)) return;
    if (!isUntyped(type)) {
        variable.type = type;
        return;
    }
    const auto known = variableTypes_.find(foldedName(variable.text));
    if (known != variableTypes_.end()) variable.type = known->second;
}

// A shared variable sets both facts, any other variable that isn't local only the first.
void FLFormulaCompiler::noteVariableUse(const FLParseNode& variable) {
    if (variable.scope != FLScope::local) facts_.usesNonLocalVariables = true;
    if (variable.scope == FLScope::shared) facts_.usesSharedVariables = true;
}

// The first assignment to an untyped variable decides its type, and later ones must supply a value
// that can be converted to it. The right side must have been checked before, because its type is
// used. A target that is a sequence stands for its last variable.
bool FLFormulaCompiler::checkAssignment(FLParseNode& node) {
    FLParseNode* target = node.left.get();
    while (target && target->kind == FLNodeKind::sequence) target = target->right.get();
    if (!target || target->kind != FLNodeKind::variable) return fail(variableRequired, node.left.get());
    noteVariableUse(*target);
    settleVariableType(*target, target->type);
    if (isUntyped(target->type)) {
        FLType::Code type = node.right->type;
        // An array variable without an element type takes the array type of the value: a number
        // makes it a number array.
        if (target->type == FLType::noValueArray) type = FLType::toArrayType(type);
        // The variable that holds the formula's result may not be an array or a range, except in
        // custom functions.
        const bool isResult = !resultVariable_.empty() &&
                              foldedName(target->text) == foldedName(resultVariable_) && formula_ &&
                              formula_->getKind() != FieldKind::customFunction;
        if (isResult && FLType::isArray(type)) return fail(resultIsArray, &node);
        if (isResult && FLType::isRangeType(type)) return fail(resultIsRange, &node);
        variableTypes_[foldedName(target->text)] = type;
        target->type = type;
    }
    node.type = target->type;
    return requireType(node.right, node.type);
}

// The left side is a pair of variable and index. The variable must already have an array type,
// because an element assignment doesn't settle one. Texts are no arrays, so single characters
// can't be assigned.
bool FLFormulaCompiler::checkElementAssignment(FLParseNode& node) {
    FLParseNode& variable = *node.left->left;
    if (variable.kind != FLNodeKind::variable || !FLType::isArray(variable.type)) {
        return fail(arrayVariableRequired, &variable);
    }
    noteVariableUse(variable);
    if (!requireNumber(*node.left->right)) return false;
    node.type = FLType::elementOf(variable.type);
    return requireType(node.right, node.type);
}

// An untyped counter takes the type of its start value and is remembered with it. Both must then
// be numbers, so a start value in currency is an error.
bool FLFormulaCompiler::checkForCounter(FLParseNode& node) {
    FLParseNode& counter = *node.left;
    noteVariableUse(counter);
    settleVariableType(counter, counter.type);
    if (isUntyped(counter.type)) {
        counter.type = node.right->type;
        variableTypes_[foldedName(counter.text)] = counter.type;
    }
    node.type = FLType::number;
    return requireNumber(counter) && requireNumber(*node.right);
}

bool FLFormulaCompiler::collectVariable(FLParseNode& node) {
    settleVariableType(node, node.type);
    // Asking for print time also records the need for it, so this happens only for shared
    // variables.
    if (node.scope == FLScope::shared && !allowPrintTime()) return fail(sharedVariableTooEarly, &node);
    if (isAlertFormula() && node.scope != FLScope::local) return fail(alertVariablesLocal, &node);

    FLFormulaVariableManager& manager = environment_.variableManager();
    FLFormulaVariable* variable = manager.find(node.text, node.scope, formula_);
    // A variable of the same name may have been left by another declaration with a different type.
    // It can be replaced only while nobody uses it.
    if (variable && variable->type() != node.type) {
        if (variable->isUsed()) return fail(redeclaredWithOtherType, &node);
        // Hides the old variable, which is deleted when nothing refers to it any more.
        variable->forgetName();
        variable = nullptr;
    }
    if (!variable) variable = manager.create(node.text, node.type, node.scope, formula_);
    if (!variable) return fail(variableFailed, &node);
    // A variable that occurs several times is stored and held just once per compilation, so that
    // each hold has one entry in `variables_`.
    if (!seenVariables_.insert(variable).second) return true;
    // Keeps the variable alive until the compiled formula refers to it, because other formulas may drop their
    // references before.
    variables_.push_back(variable);
    variable->hold();
    return true;
}

bool FLFormulaCompiler::declareTime(Node& call) {
    // The functions that declare the evaluation time have the numbers 0, 1 and 2, in the order of
    // `EvaluationTime`.
    const auto declared = static_cast<EvaluationTime>(call->left->functionId);
    // The first declaration sets the time and the facts that follow from it. Repeating the same
    // declaration is allowed, but `whileReading` after `beforeReading` is an error. The call
    // itself becomes the constant 0.
    if (time_ == EvaluationTime::unknown) {
        time_ = declared;
        if (declared == EvaluationTime::whileReading) facts_.usesRecordData = true;
        if (declared == EvaluationTime::whilePrinting) facts_.needsPrintTime = true;
    } else if (time_ != declared) {
        return fail(wrongTime, call.get());
    }
    return replaceByConstant(call, 0);
}

bool FLFormulaCompiler::isAlertFormula() const {
    return formula_ && (formula_->formulaKind() == FormulaKind::alertCondition ||
                        formula_->formulaKind() == FormulaKind::alertMessage);
}

// Records the use even when the answer is no. Record data is refused only to formulas that are
// evaluated before reading.
bool FLFormulaCompiler::allowRecordData() {
    facts_.usesRecordData = true;
    return time_ != EvaluationTime::beforeReading;
}

bool FLFormulaCompiler::allowSummaries() {
    facts_.usesSummaries = true;
    return canWaitForPrinting();
}

bool FLFormulaCompiler::allowRunningTotals() {
    facts_.usesRunningTotals = true;
    return canWaitForPrinting();
}

// Alert formulas are refused before the fact is recorded, so a rejected request doesn't mark them
// as needing print time.
bool FLFormulaCompiler::allowPrintTime() {
    if (isAlertFormula()) return false;
    facts_.needsPrintTime = true;
    return canWaitForPrinting();
}

bool FLFormulaCompiler::allowAlerts() {
    if (isAlertFormula()) return false;
    facts_.usesAlerts = true;
    return canWaitForPrinting();
}

bool FLFormulaCompiler::allowTotalPageCount() {
    facts_.usesTotalPageCount = true;
    return canWaitForPrinting();
}

// Whether the formula may use page numbers, or ask for the first or last record. Group selections may not:
// they run before there are pages, and see one record at a time, which would always be both the first and the
// last.
bool FLFormulaCompiler::allowPageState() {
    // The kind of formula is tested first, so a group selection is refused without being marked as
    // needing print time. A compilation without a formula goes on to `allowPrintTime`.
    return !(formula_ && formula_->formulaKind() == FormulaKind::groupSelection) && allowPrintTime();
}

bool FLFormulaCompiler::allowPageTimeSpecials() {
    facts_.usesPageTimeSpecials = true;
    return canWaitForPrinting();
}

}  // namespace varnock
