// Calls of built-in functions, library functions and custom functions.
#include "formula/builtin_functions/function_names.h"
#include "formula/builtin_functions/function_table.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/evaluator/run.h"
#include "formula/function_libraries/library_call.h"
#include "platform/threads/job_cancel.h"
#include "platform/threads/stack_room.h"

namespace varnock {

using functionIds::customFunctionCall;
using functionIds::libraryFunctionCall;

namespace {

// Only a long chain of custom functions reaches this limit, because they can't call themselves.
constexpr int maxNestedFunctions = 200;

}  // namespace

bool FLEvaluator::Run::callFunction(const FLInstruction& one) {
    const std::size_t count = one.count;
    if (count > static_cast<std::size_t>(top_ - frame_.base)) return raiseError(evaluationErrors::badCode);
    const auto id = static_cast<LONG>(one.operand);
    if (id == customFunctionCall) {
        return callCustomFunction(
            static_cast<RDFormulaFieldDefinitionBase&>(*frame_.code->references[one.extra]), count);
    }
    if (top_ == limit_) return raiseError(evaluationErrors::tooComplex);
    // Checks now and then whether the job is cancelled, because a loop may call slow functions.
    if (++functionCalls_ % 16 == 0 && isJobCancelled()) return raiseError(errors::userCancelled);

    FLValue* const arguments = top_ - count;
    FLFunctionCall call(evaluator_, id, arguments, static_cast<LONG>(count));
    bool succeeded = false;
    if (id == libraryFunctionCall) {
        succeeded = callUserFunction(call, static_cast<WORD>(one.extra));
    } else if (const FLFunctionBody body = functionInfo(id).body) {
        succeeded = body(call);
    } else {
        return raiseError(evaluationErrors::badCode);
    }
    if (!succeeded) {
        // Raises an error if the function has failed without one, so that the failure isn't taken for a
        // success.
        return lastError_ ? false : raiseError(evaluationErrors::badCode);
    }
    if (stopped_) return false;
    // Pops the arguments except the first one, which the result has replaced.
    if (count == 0) {
        ++top_;
    } else {
        pop(count - 1);
    }
    settle(top_[-1]);
    return true;
}

bool FLEvaluator::Run::callCustomFunction(RDFormulaFieldDefinitionBase& function, std::size_t count) {
    const std::shared_ptr<const FLCode> code = function.code();
    if (!code) return raiseError(evaluationErrors::badCode);
    if (functionDepth_ == maxNestedFunctions || !hasStackRoom())
        return raiseError(evaluationErrors::tooComplex);

    RDFormulaFieldDefinitionBase* const caller = formula_;
    const FLValue::Source callSource = source_;
    const std::size_t callerArguments = givenArguments_;
    formula_ = &function;
    givenArguments_ = count;
    ++functionDepth_;
    resetLocalVariables(function);
    // The place of the first argument. The function's code removes its arguments and must leave only the
    // result here.
    FLValue* const base = top_ - count;
    const bool succeeded = execute(*code);
    --functionDepth_;
    givenArguments_ = callerArguments;
    formula_ = caller;
    source_ = callSource;

    if (stopped_ || !succeeded || top_ != base + 1) {
        popDownTo(base);
        if (succeeded) {
            stopped_ = false;
            return raiseError(evaluationErrors::badCode);
        }
        return raiseError(evaluationErrors::customFunctionFailed, function.storedName());
    }
    settle(top_[-1]);
    return true;
}

bool FLEvaluator::Run::enterFunction(const FLInstruction& one) {
    // The stack contains the given arguments, and above them the default values of all optional parameters.
    // The loops set the parameters from the last to the first, with defaults only for missing arguments.
    const std::size_t parameters = one.count;
    const std::size_t optional = one.extra;
    const std::size_t given = givenArguments_;
    if (given > parameters || parameters - given > optional) return raiseError(evaluationErrors::badCode);
    const std::size_t missing = parameters - given;
    std::size_t next = one.operand;
    for (std::size_t i = 0; i < missing; ++i) {
        if (!storeVariable(frame_.code->parameters[next++])) return false;
        pop();
    }
    pop(optional - missing);
    frame_.base -= given;
    for (std::size_t i = 0; i < given; ++i) {
        if (!storeVariable(frame_.code->parameters[next++])) return false;
        pop();
    }
    return true;
}

}  // namespace varnock
