// References to fields: their types, and what they mean for the time at which the formula can run.
#include "fields/definitions/special_variable_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "formula/builtin_functions/function_ids.h"
#include "formula/compiler/compiler.h"
#include "formula/compiler/compiler_front.h"
#include "formula/custom_functions/function_signature.h"
#include "formula/environment/formula_interface.h"
#include "formula/function_libraries/library_types.h"
#include "formula/function_libraries/manager_module.h"

namespace varnock {

using namespace compilerErrors;

// Sets the node's type from a field's value type, and for strings also the size. Value types
// without a formula type fail.
bool FLFormulaCompiler::typeFromValueType(ValueType type, DWORD length, FLParseNode& node) {
    switch (plainType(type)) {
        case ValueType::number:
            node.type = FLType::number;
            return true;
        case ValueType::currency:
            node.type = FLType::currency;
            return true;
        case ValueType::boolean:
            node.type = FLType::boolean;
            return true;
        case ValueType::date:
            node.type = FLType::date;
            return true;
        case ValueType::time:
            node.type = FLType::time;
            return true;
        case ValueType::dateTime:
            node.type = FLType::dateTime;
            return true;
        case ValueType::string:
            node.type = FLType::string;
            // Tests the original `type`, because `plainType` has already merged memos with
            // strings. A string field of length 40 gets size 40, while a memo gets the maximum, as
            // its length isn't fixed.
            node.size = static_cast<LONG>(isMemoType(type) ? maxStringLength : length);
            return true;
        case ValueType::blob:
            return fail(blobField, &node);
        default:
            return fail(badTree, &node);
    }
}

// Builds the type from the inside out: a number field that allows both ranges and multiple values
// goes from `number` to `numberRange` to `numberRangeArray`.
bool FLFormulaCompiler::typeFromField(const RDFieldDefinition& field, FLParseNode& node) {
    if (!typeFromValueType(field.recordValueType(), field.valueLength(), node)) return false;
    if (field.allowsRangeValues()) node.type = FLType::toRangeType(node.type);
    if (field.allowsMultipleValues()) node.type = FLType::toArrayType(node.type);
    return true;
}

// Makes sure that a formula or custom function is compiled before its type, facts or signature are
// read, and refuses cycles and chains that are too long.
bool FLFormulaCompiler::compileReferenced(RDFormulaFieldDefinitionBase& formula, const FLParseNode& at) {
    const bool isFunction = formula.getKind() == FieldKind::customFunction;
    // Catches a cycle among formulas that are being compiled now. If A uses B and B uses A, the
    // compile of B finds A on the stack.
    if (&formula == formula_ || environment_.compiler().isCompiling(formula))
        return fail(refersToItself, &at);
    if (!formula.isCompiled()) {
        // Uses a new compiler because this one is in the middle of its own formula. A cycle found
        // further down keeps its error, so that it is reported as a cycle and not as an error in
        // the other formula.
        if (ErrorNumber error = FLFormulaCompiler(environment_).compile(formula)) {
            if (error == refersToItself) return fail(refersToItself, &at);
            return isFunction ? fail(errorInCustomFunction, &at) : fail(errorInFormula, &at, {}, error);
        }
    }
    // Catches a cycle through a formula that was compiled earlier and so isn't on the stack: A is
    // changed to use B, while B already uses A.
    if (formula_ && formula.dependsOnAnyOf({formula_})) return fail(refersToItself, &at);
    // `begin` counts just the formulas being compiled now, so the chain below an already compiled
    // formula has to be counted here. With the limit of 200, a nesting of 198 is accepted and 199
    // is refused.
    if (formula.nesting() + 1 >= FLFormulaCompilerFront::maxNestedFormulas)
        return fail(formulaErrors::tooComplex, &at);
    return true;
}

bool FLFormulaCompiler::checkField(FLParseNode& node) {
    if (formula_ && formula_->getKind() == FieldKind::customFunction)
        return fail(noFieldsInCustomFunction, &node);
    RDFieldDefinition& field = *node.field.get();
    // Must come before `typeFromField`, because the type of a formula is known only once it is
    // compiled.
    if (field.isFormulaBased() &&
        !compileReferenced(static_cast<RDFormulaFieldDefinitionBase&>(field), node)) {
        return false;
    }
    const auto* const expression = objectCast<RDSQLExpressionFieldDefinition>(&field);
    // Collects SQL expressions that the database hasn't checked yet. They count as texts until then, which
    // may cause misleading errors (see `findRefusedExpression`).
    if (expression && !expression->isPrepared() && expression->valueType() == ValueType::string)
        unpreparedExpressions_.push_back(expression);
    return typeFromField(field, node);
}

// Walks the tree after the types are known and collects the fields, variables and alerts it uses,
// stopping at the first failure. It recurses into left children but loops along right ones, so a
// long chain to the right takes no extra stack.
bool FLFormulaCompiler::visitReferences(FLParseNode* node) {
    while (node) {
        switch (node->kind) {
            case FLNodeKind::field:
                return visitField(*node);
            case FLNodeKind::variable:
                return collectVariable(*node);
            case FLNodeKind::alert:
                // An alert that is used several times is listed once.
                for (const auto& alert : alerts_) {
                    if (alert == node->alertObject) return true;
                }
                alerts_.push_back(node->alertObject);
                facts_.usesAlerts = true;
                return true;
            case FLNodeKind::functionName:
                // The name node of a custom function carries the function as its field. It counts
                // as used, but needs none of the timing checks in `visitField`.
                if (node->field) useField(*node->field.get());
                return true;
            case FLNodeKind::sequence:
                for (FLParseNode* statement : sequenceElements(node)) {
                    if (!visitReferences(statement)) return false;
                }
                return true;
            default:
                if (node->isValueNode()) return true;
                if (!visitReferences(node->left.get())) return false;
                node = node->right.get();
                break;
        }
    }
    return true;
}

// Checks whether this formula may use everything that a referenced formula uses, since it inherits
// the other's limits on when it can run. The other formula must already be compiled, or its facts
// aren't valid.
bool FLFormulaCompiler::takeFormulaFacts(const RDFormulaFieldDefinitionBase& formula, const FLParseNode& at) {
    const FormulaFacts& facts = formula.facts();
    const FormulaKind kind = formula_ ? formula_->formulaKind() : FormulaKind::ordinary;
    // These kinds refuse any formula that is evaluated while printing, even if the single facts
    // below would all be allowed.
    const bool refusesPrintTime =
        kind == FormulaKind::groupSelection || kind == FormulaKind::groupName || isAlertFormula();
    // Each pair asks for a permission only if the other formula has the fact, so what it doesn't
    // use can't cause a refusal.
    const bool isAllowed =
        (!facts.usesRecordData || allowRecordData()) && (!facts.usesSummaries || allowSummaries()) &&
        (!facts.needsPrintTime || allowPrintTime()) && (!facts.usesRunningTotals || allowRunningTotals()) &&
        (!facts.usesTotalPageCount || allowTotalPageCount()) && (!facts.usesAlerts || allowAlerts()) &&
        (!facts.usesPageTimeSpecials || allowPageTimeSpecials()) &&
        !(refusesPrintTime && formula.isEvaluatedWhilePrinting());
    // These facts restrict nothing here and are simply passed on, so that they reach formulas
    // further up the chain.
    facts_.usesMemoFields |= facts.usesMemoFields;
    facts_.usesCurrentDateTime |= facts.usesCurrentDateTime;
    return isAllowed || fail(formulaTooLate, &at);
}

// Notes the use of record data without asking `allowRecordData`, unlike `visitField` for a direct
// reference: the summary reads the records, not this formula. If the summarized field is itself a
// formula, its facts are checked in full.
bool FLFormulaCompiler::checkSummarizedField(const RDFieldDefinition& field, const FLParseNode& at) {
    if (field.isEvaluatedWhileReading()) facts_.usesRecordData = true;
    if (isMemoType(field.valueType())) facts_.usesMemoFields = true;
    return !field.isFormulaBased() ||
           takeFormulaFacts(static_cast<const RDFormulaFieldDefinitionBase&>(field), at);
}

// Returns whether this is the first use of the field; false is no error. The set makes the test
// quick, and the vector keeps the fields in the order of their first use.
bool FLFormulaCompiler::useField(RDFieldDefinition& field) {
    if (!seenFields_.insert(&field).second) return false;
    usedFields_.push_back(&field);
    claims_.emplace_back(&field);
    return true;
}

// Decides whether the formula may use a field, given when the field gets its value and when the
// formula runs.
bool FLFormulaCompiler::visitField(FLParseNode& node) {
    RDFieldDefinition& field = *node.field.get();
    // Updates the used fields of an alert's formula, because the checks below need the fields of its new
    // text.
    if (isAlertFormula() && !seenFields_.contains(&field)) formula_->setUsedFields(usedFields_);
    // A repeated field needs no second check: the first visit either passed or ended the walk. The
    // alert step above has to come before this call, which adds the field to `seenFields_`.
    if (!useField(field)) return true;

    const bool isRecordTime = field.isEvaluatedWhileReading();
    if (isRecordTime && !allowRecordData()) return fail(fieldTooLate, &node);
    if (isMemoType(field.valueType())) facts_.usesMemoFields = true;
    if (isAlertFormula()) {
        if (!environment_.checkFieldUse(field, *formula_)) {
            return fail(isRecordTime ? fieldNotConstant : previousFieldNotConstant, &node);
        }
        if (!environment_.checkFieldUseByAlert(field, *formula_)) {
            return fail(isRecordTime ? otherFormulaNotConstant : otherFormulaFieldNotConstant, &node);
        }
    }
    switch (field.getKind()) {
        case FieldKind::formula:
            return takeFormulaFacts(static_cast<RDFormulaFieldDefinitionBase&>(field), node);
        case FieldKind::specialVariable: {
            // The permissions add up: a `pageNofM` evaluated while printing needs page state,
            // page-time specials and the total page count. A variable that isn't evaluated while
            // printing and involves no page total needs none.
            const QVSpecialVarType type = field.getSpecialVarType();
            bool isAllowed = true;
            if (field.isEvaluatedWhilePrinting())
                isAllowed = (type == QVSpecialVarType::recordNumber ? allowPrintTime() : allowPageState()) &&
                            allowPageTimeSpecials();
            if (type == QVSpecialVarType::totalPageCount || type == QVSpecialVarType::pageNofM)
                isAllowed = isAllowed && allowTotalPageCount();
            return isAllowed || fail(functionTooLate, &node);
        }
        case FieldKind::summary: {
            if (!allowSummaries()) return fail(functionTooLate, &node);
            const RDFieldDefinition* summarized = field.getSummarizedField();
            // A summary without a summarized field is accepted, whereas a running total without
            // one fails below.
            return !summarized || checkSummarizedField(*summarized, node);
        }
        case FieldKind::runningTotal: {
            if (formula_ && formula_->formulaKind() == FormulaKind::groupSelection)
                return fail(fieldTooLate, &node);
            // Reported separately from other cycles: the running total would need the result of
            // the very formula that reads it.
            if (formula_ && field.dependsOnAnyOf({formula_})) return fail(runningTotalUsesFormula, &node);
            const RDFieldDefinition* summarized = field.getSummarizedField();
            if (!summarized) return fail(summaryFailed, &node);
            if (!allowRunningTotals()) return fail(fieldTooLate, &node);
            return checkSummarizedField(*summarized, node);
        }
        case FieldKind::groupName:
            if (formula_ && field.dependsOnAnyOf({formula_})) return fail(refersToItself, &node);
            return allowPrintTime() || fail(functionTooLate, &node);
        case FieldKind::parameter:
            // Parameters have no timing limit of their own here; their use is just noted.
            facts_.usesParameters = true;
            return true;
        default:
            return true;
    }
}

// Checks a function whose argument must be a field, such as Previous or IsNull.
bool FLFormulaCompiler::checkFieldFunction(Node& call, LONG id) {
    using namespace functionIds;
    // A single argument hangs directly on the right of the call, and several hang there as a list,
    // so anything but a list is exactly one argument.
    if (!call->right) return fail(notEnoughArguments, call.get());
    if (call->right->kind == FLNodeKind::list) return fail(tooManyArguments, call->right->right.get());
    FLParseNode& argument = *call->right;
    if (argument.kind != FLNodeKind::field) return fail(fieldRequired, &argument);
    const RDFieldDefinition& field = *argument.field.get();

    static constexpr FLNodeKind kinds[] = {FLNodeKind::evaluateAfter, FLNodeKind::previous,
                                           FLNodeKind::next,          FLNodeKind::previousIsNull,
                                           FLNodeKind::isNull,        FLNodeKind::nextIsNull};
    // Relies on the six ids from `EvaluateAfter` to `NextIsNull` being consecutive and in the
    // order of `kinds`; another id would read outside the array. The call becomes an operation of
    // its own kind, so the name node is dropped and the field stays on the right.
    call->kind = kinds[id - EvaluateAfter];
    call->left.reset();
    if (id == EvaluateAfter) {
        call->type = FLType::number;
        return true;
    }
    if (id == IsNull) {
        call->type = FLType::boolean;
        // Other fields can be tested for null at any time, but a picture only in a formula that
        // may run while printing.
        return !isBlobType(field.valueType()) || allowPrintTime() || fail(functionTooLate, call.get());
    }
    // A field has a value in the previous or next record if it is fixed before reading or read
    // with the records. `Previous` and `Next` return that value and so need a scalar, while the
    // null tests give a boolean for any type.
    const bool hasNeighbours = field.isEvaluatedBeforeReading() || field.isEvaluatedWhileReading();
    if (!hasNeighbours || (id <= Next && !FLType::isScalar(argument.type)))
        return fail(noPreviousOrNext, &argument);
    const bool isGroupSelection = formula_ && formula_->formulaKind() == FormulaKind::groupSelection;
    if (isGroupSelection || !allowPrintTime()) return fail(functionTooLate, call.get());
    facts_.usesPreviousOrNext = true;
    (id == Previous || id == PreviousIsNull ? facts_.looksBack : facts_.looksAhead) = true;
    // `Previous` of a string of size 40 is again a string of size 40.
    call->type = id <= Next ? argument.type : FLType::boolean;
    call->size = argument.size;
    return true;
}

bool FLFormulaCompiler::checkCustomFunction(Node& call) {
    auto& function = static_cast<RDFormulaFieldDefinitionBase&>(*call->left->field.get());
    // Comes first because the signature exists only after the function is compiled.
    if (!compileReferenced(function, *call)) return false;
    // Takes over these facts directly instead of through `takeFormulaFacts`; `checkField` refuses
    // fields in custom functions.
    facts_.usesCurrentDateTime |= function.facts().usesCurrentDateTime;
    facts_.usesStringComparison |= function.facts().usesStringComparison;
    const FLFunctionSignature* signature = function.getCompiledSignature();
    if (!signature) return fail(badTree, call.get());
    const std::vector<Node*> arguments = argumentsOf(*call);
    // Arguments at the end may be left out: with two required out of three, a call may have two or
    // three.
    if (!checkCount(*call, arguments, signature->requiredArguments(), signature->arguments.size()))
        return false;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        if (!requireType(*arguments[i], signature->arguments[i].type)) return false;
    }
    call->type = signature->resultType;
    return true;
}

bool FLFormulaCompiler::checkUserFunction(Node& call) {
    const auto index = static_cast<WORD>(call->left->libraryFunction);
    UserFunctionInfo info;
    if (!getUserFunctionInfo(index, info)) return fail(badTree, call.get());
    // Recorded once per function, however often the formula calls it.
    libraryFunctions_.insert(index);
    if (info.needsPrintTime && !allowPrintTime()) return fail(functionTooLate, call.get());
    if (info.keepsState) facts_.usesNonLocalVariables = true;
    const std::vector<Node*> arguments = argumentsOf(*call);
    // Library functions have no optional arguments, so the smallest and largest counts are the
    // same.
    if (!checkCount(*call, arguments, info.parameterTypes.size(), info.parameterTypes.size())) return false;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        // Gets just the type of the argument, not its node, so no conversion node can be added
        // here as `requireType` can for custom functions.
        const ErrorNumber error = checkUserArgument(info.parameterTypes[i], (*arguments[i])->type);
        if (!checked(error, arguments[i]->get())) return false;
    }
    call->type = toFormulaTypeCode(info.returnType);
    // A return type without a counterpart among the formula types makes the call unusable.
    return call->type != FLType::none || fail(badTree, call.get());
}

}  // namespace varnock
