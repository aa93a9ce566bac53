/*
 * Takes one formula from its text to stored instructions and facts. The entry points set the
 * expected type and evaluation time, then `run` parses the text and `runPasses` leads the tree
 * through the passes, each of which may rewrite it for the next. A pass that fails returns false
 * and leaves its error in `firstError_`, which stops the rest. Only after all passes succeed does
 * `storeFacts` hand the collected results to the formula. The members keep the state of one
 * compilation, so each formula needs a new compiler object.
 */
#include "formula/compiler/compiler.h"

#include <algorithm>
#include <cassert>
#include <ranges>

#include "fields/definitions/sql_expression_field.h"
#include "formula/compiler/compiler_front.h"
#include "formula/compiler/string_lengths.h"
#include "formula/custom_functions/function_signature.h"
#include "formula/environment/formula_interface.h"
#include "formula/experts/custom_function_call.h"
#include "formula/folding/tree_folder.h"
#include "formula/parser/formula_parser.h"
#include "foundation/errors/error_chain.h"
#include "foundation/errors/error_description.h"

namespace varnock {

using namespace compilerErrors;

namespace {

// A type without a stored length of its own gets the upper limit for texts.
DWORD lengthOfType(ValueType type) {
    const DWORD length = storedLength(type);
    return length ? length : maxStringLength;
}

}  // namespace

// Keeps the first error, since later ones are often its consequences. The result is false even if
// `error` is 0, so callers test the error first, as `checked` does. Without a node, the position
// is 0 to 0.
bool FLFormulaCompiler::fail(ErrorNumber error, const FLParseNode* at, const CString& text,
                             ErrorNumber cause) {
    if (firstError_ || !error) return false;
    // Reports the error at the last statement of a sequence, which determines the value of the sequence.
    while (at && at->kind == FLNodeKind::sequence && at->right) at = at->right.get();
    // Runs only for the first error, so the SQL expressions are prepared again at most once for
    // each compilation.
    if (!cause) cause = findRefusedExpression();
    firstError_ = setFormulaError(error, formula_, at ? at->start : 0, at ? at->end : 0, cause, text);
    return false;
}

ErrorNumber FLFormulaCompiler::findRefusedExpression() const {
    for (const RDSQLExpressionFieldDefinition* expression : unpreparedExpressions_) {
        // Prepares a copy, so that the formula's own definition keeps its state.
        RDSQLExpressionFieldDefinition copy(expression->owner(), expression->storedName());
        copy.setSQLText(expression->sqlText());
        if (const ErrorNumber error = copy.prepare()) {
            // The reason is taken as text before `setError` sets the new error that contains it.
            const CString reason = describeError(*ensureCurrentError(error));
            return setError(error, errors::none, expression->getFormulaForm() + u": " + reason);
        }
    }
    return errors::none;
}

ErrorNumber FLFormulaCompiler::compile(RDFormulaFieldDefinitionBase& formula) {
    // The name of the variable that holds the result in Basic syntax: a custom function's own
    // name, or `Formula` for others. `run` ignores it for other syntaxes.
    const CString result =
        formula.getKind() == FieldKind::customFunction ? formula.storedName() : CString(u"Formula");
    // An empty formula ends before `setResultType`, so it keeps the type and length that it has
    // here.
    resultType_ = formula.valueType();
    resultLength_ = formula.valueLength();
    // A fixed time makes the checks refuse what isn't available then. With `unknown`, the passes
    // find the time from what the formula uses.
    switch (formula.formulaKind()) {
        case FormulaKind::recordSelection:
        case FormulaKind::groupName:
            time_ = EvaluationTime::whileReading;
            break;
        case FormulaKind::groupSelection:
            time_ = EvaluationTime::whilePrinting;
            break;
        default:
            time_ = EvaluationTime::unknown;
            break;
    }
    return run(formula, result);
}

ErrorNumber FLFormulaCompiler::compileWithResultType(RDFormulaFieldDefinitionBase& formula, ValueType type) {
    // Set before compiling, so that an empty formula passes the comparison below with the wanted
    // type.
    formula.setValueType(type);
    formula.setValueLength(lengthOfType(type));
    if (ErrorNumber error = compile(formula)) return error;
    if (formula.valueType() == type) return errors::none;
    // Number and currency share one error.
    const bool isNumeric = type == ValueType::number || type == ValueType::currency;
    // The formula compiled without an error, so `storeFacts` has already given it the type of its
    // tree. If a number is wanted and the text is a string, the code is dropped and the type goes
    // back to number.
    formula.discardCompiledCode();
    formula.setValueType(type);
    formula.setValueLength(lengthOfType(type));
    fail(isNumeric ? resultNoNumber : type == ValueType::boolean ? resultNoBoolean : resultNoString, nullptr);
    return firstError_;
}

// Works like `compileWithResultType` for a boolean, but reports an error of its own. An empty
// selection succeeds and has no code.
ErrorNumber FLFormulaCompiler::compileSelection(RDFormulaFieldDefinitionBase& formula) {
    formula.setValueType(ValueType::boolean);
    formula.setValueLength(storedLength(ValueType::boolean));
    if (ErrorNumber error = compile(formula)) return error;
    if (formula.valueType() == ValueType::boolean) return errors::none;
    formula.discardCompiledCode();
    formula.setValueType(ValueType::boolean);
    formula.setValueLength(storedLength(ValueType::boolean));
    fail(selectionNoBoolean, nullptr);
    return firstError_;
}

// Checks only this call, without parsing or encoding. `call` may be replaced in place. As
// `formula_` is set afterwards, the same object can't compile a formula any more.
ErrorNumber FLFormulaCompiler::createSummaryFromCall(RDFormulaFieldDefinitionBase& formula, Node& call) {
    formula_ = &formula;
    checkFunctionCall(call);
    return firstError_;
}

ErrorNumber FLFormulaCompiler::run(RDFormulaFieldDefinitionBase& formula, const CString& basicResult) {
    assert(!formula_);
    FLFormulaCompilerFront& front = environment_.compiler();
    // If A uses B and B uses A, compiling B leads back to A while A is still in progress. This
    // test ends the circle.
    if (front.isCompiling(formula)) return refersToItself;
    if (ErrorNumber error = front.findFailure(formula)) return error;
    formula_ = &formula;
    resultVariable_ = formula.syntax() == QVFormulaSyntax::basic ? basicResult : CString();

    // Keeps the formula's old variables alive until the new ones are set, because some may be in both lists.
    const std::vector<FLFormulaVariable*> held = formula.variables();
    for (FLFormulaVariable* variable : held) variable->hold();
    // Declared here and not in `runPasses`, because the tree's references keep fields alive until the formula
    // refers to them.
    Node tree;
    std::shared_ptr<const FLCode> code;
    // Taken before anything is discarded, so that `announceChanges` can compare it with the new
    // shape.
    const FormulaShape oldShape = formula.shape();

    ErrorNumber failure = front.begin(formula);
    if (failure) {
        fail(failure, nullptr);
    } else {
        failure = guarded([&]() -> ErrorNumber {
            formula.discardCompiledCode();
            formula.setVariables({});
            firstError_ = FLFormulaParser(environment_).parse(formula, tree);
            if (!firstError_) runPasses(tree, code);
            return firstError_;
        });
        // Pairs with `begin`, so it is left out if `begin` failed.
        front.end(failure);
    }
    if (!failure) failure = guarded([&] { storeFacts(std::move(code)); });
    if (failure) {
        // An error that `guarded` returned without a call of `fail` is recorded here too.
        firstError_ = failure;
        formula.discardCompiledCode();
    }

    // Releases the last variable first, because the variable manager searches from its end.
    for (FLFormulaVariable* variable : held | std::views::reverse) variable->unhold();
    for (FLFormulaVariable* variable : variables_ | std::views::reverse) variable->unhold();
    // On success, `storeFacts` has passed the used fields to the formula by now, so the references
    // in the tree and in `claims_` can go.
    tree.reset();
    claims_.clear();
    front.announceChanges(formula, oldShape);
    return failure;
}

bool FLFormulaCompiler::runPasses(Node& tree, std::shared_ptr<const FLCode>& code) {
    // An empty formula is valid and leaves `code` null.
    if (!tree) return true;
    if (!checkNode(tree)) return false;
    // If the whole formula is a variable, the root must become a node that reads its value. This
    // changes the root, so it comes before the type is taken from it.
    readAsValue(tree);
    if (!setResultType(*tree) || !visitReferences(tree.get())) return false;

    FLTreeFolder folder(environment_);
    if (formula_->getKind() == FieldKind::formula) {
        std::unique_ptr<FormulaExpertCustomFunctionCall> call;
        if (!checked(recognizeCustomFunctionCall(*formula_, tree, folder, call), nullptr)) return false;
        formula_->setExpertValue(std::move(call));
    }
    // Doesn't call `fail` for an error, because `FLTreeFolder` has already set the thread's current error.
    firstError_ = folder.run(formula_, formula_->isRecompiling(), true, tree);
    if (firstError_) return false;
    firstError_ = FLEncoder(environment_).encode(formula_, tree.get(), code);
    if (firstError_) return false;

    // Comes after encoding, because `storeSignature` may move the tree away.
    if (formula_->getKind() == FieldKind::customFunction) return storeSignature(tree);
    // Other types have their final length from `setResultType`. Texts are analysed twice, for the
    // longest and the usual length.
    if (resultType_ != ValueType::string) return true;
    using Lengths = FLStringLengthAnalyser::Lengths;
    return checked(FLStringLengthAnalyser(environment_, *formula_, variables_, Lengths::longest)
                       .run(tree.get(), resultLength_),
                   nullptr) &&
           checked(FLStringLengthAnalyser(environment_, *formula_, variables_, Lengths::usual)
                       .run(tree.get(), usualLength_),
                   nullptr);
}

bool FLFormulaCompiler::setResultType(const FLParseNode& tree) {
    treeType_ = tree.type;
    if (formula_->getKind() == FieldKind::customFunction) {
        resultType_ = ValueType::none;
        resultLength_ = 0;
        // Tests the base type, so a custom function may return arrays and ranges, unlike other
        // formulas. The full type stays in `treeType_` for the signature.
        if (FLType::isScalar(FLType::baseOf(treeType_))) return true;
        return treeType_ == FLType::noValue ? fail(functionNotAssigned, &tree, formula_->storedName())
                                            : fail(badTree, &tree);
    }
    // Must have the order of the scalar type codes: date is three after number and so takes
    // `types[3]`.
    static constexpr ValueType types[] = {ValueType::number, ValueType::currency, ValueType::boolean,
                                          ValueType::date,   ValueType::time,     ValueType::dateTime,
                                          ValueType::string};
    if (FLType::isScalar(treeType_)) {
        resultType_ = types[treeType_ - FLType::number];
        resultLength_ = lengthOfType(resultType_);
        return true;
    }
    if (FLType::isArray(treeType_)) return fail(resultIsArray, &tree);
    if (FLType::isRangeType(treeType_)) return fail(resultIsRange, &tree);
    const bool isUnassigned = treeType_ == FLType::noValue || treeType_ == FLType::noValueArray;
    return fail(isUnassigned ? resultNotAssigned : badTree, &tree);
}

bool FLFormulaCompiler::storeSignature(Node& tree) {
    FLParseNode* definition = tree.get();
    // The definition is either the root or its left child. Nothing deeper is searched.
    if (definition && definition->kind != FLNodeKind::customFunction) definition = definition->left.get();
    if (!definition || definition->kind != FLNodeKind::customFunction) return fail(badTree, definition);
    auto signature = std::make_unique<FLFunctionSignature>();
    signature->resultType = treeType_;
    for (const FLParseNode* parameter : listElements(definition->left.get())) {
        if (!parameter) continue;
        const bool isOptional = parameter->kind == FLNodeKind::optionalParameter;
        // An optional parameter has its declaration on the left and its default on the right. The
        // tree is already folded, so a default such as `2 * 5` went through the folder before this
        // test.
        if (isOptional && !parameter->right->isConstantExpression()) {
            return fail(constantRequired, parameter->right.get());
        }
        const FLParseNode& declaration = isOptional ? *parameter->left : *parameter;
        signature->arguments.push_back({declaration.text, declaration.type, isOptional});
    }
    // Moves the whole tree into the signature, so `run` has nothing left to release. This must
    // stay after the loop, which reads the parameters from it.
    if (FLType::baseOf(treeType_) == FLType::string) signature->definition = std::move(tree);
    formula_->setCompiledSignature(std::move(signature));
    return true;
}

void FLFormulaCompiler::storeFacts(std::shared_ptr<const FLCode> code) {
    const FormulaKind kind = formula_->formulaKind();
    // A group name counts as using record data even if it names no field, unless it has to wait
    // for printing.
    if (kind == FormulaKind::groupName && !facts_.needsPrintTime) facts_.usesRecordData = true;
    if (kind == FormulaKind::alertCondition || kind == FormulaKind::alertMessage)
        facts_.needsPrintTime = true;

    formula_->setCompiled(true);
    formula_->setUsedFields(usedFields_);
    formula_->setAlerts(std::move(alerts_));
    // The numbers come from a set, so they are in ascending order and without duplicates.
    formula_->setUserLibraryFunctions({libraryFunctions_.begin(), libraryFunctions_.end()});
    formula_->setVariables(variables_);
    formula_->setFacts(facts_, resultType_, resultLength_, usualLength_);
    formula_->setCode(std::move(code));
}

}  // namespace varnock
