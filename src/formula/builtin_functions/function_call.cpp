/*
 * Turns what a function body decides into the evaluator's state: a result goes into the first
 * argument's slot, and an error goes to the evaluator. The returned value tells the caller whether
 * to go on, so bodies return it directly. Errors about an argument pass through `failAt`, which
 * adds the argument's place in the source.
 */
#include "formula/builtin_functions/function_call.h"

#include <cmath>

#include "formula/builtin_functions/function_names.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/evaluator/arithmetic.h"
#include "formula/evaluator/collections.h"
#include "formula/evaluator/evaluator.h"
#include "foundation/text/message_texts.h"

namespace varnock {

namespace {

// Returns the function's name as error messages write it.
TextView nameInMessages(LONG id) {
    switch (id) {
        case functionIds::CUMIPMT:
            return u"CumIPMT";
        case functionIds::CUMPRINC:
            return u"CumPRINC";
        case functionIds::DayOfWeek:
            return u"Weekday/DayOfWeek";
        default:
            return functionName(id);
    }
}

}  // namespace

double FLFunctionCall::wholeQuantity(LONG index, double missing) const noexcept {
    // `floor` alone would turn a value a hair below 3 into 2, so nearly whole values are settled
    // first.
    return std::floor(wholeIfNear(quantityOr(index, missing)));
}

bool FLFunctionCall::whole(LONG index, LONG& out) const noexcept {
    return getWholeNumber(arguments_[index], out);
}

bool FLFunctionCall::result(FLValue value) {
    // Overwrites argument 0, so a body has to read its arguments before this. The slot has to
    // exist even for a call without arguments.
    arguments_[0] = std::move(value);
    return true;
}

bool FLFunctionCall::finite(FLValue value) {
    // Catches infinity and NaN from any formula, so bodies needn't check for overflow themselves.
    return std::isfinite(value.engineNumber()) ? result(std::move(value))
                                               : fail(evaluationErrors::numericOverflow);
}

bool FLFunctionCall::textResult(CString text) {
    if (text.length() > maxTextLength) return fail(evaluationErrors::stringTooLong);
    return result(FLValue::string(std::move(text)));
}

bool FLFunctionCall::fail(ErrorNumber error, const CString& detail) {
    return evaluator_.raiseError(error, detail);
}

bool FLFunctionCall::failAt(LONG index, const CString& message) {
    return evaluator_.raiseErrorAt(evaluationErrors::argumentMessage, message, arguments_[index].source());
}

bool FLFunctionCall::argumentOutOfRange(LONG index) {
    CString message;
    loadFormattedMessage(message, evaluationErrors::argumentOutOfRange.value(), index + 1,
                         nameInMessages(id_));
    return failAt(index, message);
}

bool FLFunctionCall::argumentNotEarlier(LONG first, LONG second) {
    CString message;
    loadFormattedMessage(message, evaluationErrors::argumentNotEarlier.value(), nameInMessages(id_),
                         first + 1, second + 1);
    // Both arguments are named in the message, but the first one's place is marked.
    return failAt(first, message);
}

bool FLFunctionCall::argumentNotSmaller(LONG first, LONG second) {
    CString message;
    loadFormattedMessage(message, evaluationErrors::argumentNotSmaller.value(), nameInMessages(id_),
                         first + 1, second + 1);
    return failAt(first, message);
}

bool FLFunctionCall::stop() {
    evaluator_.stop();
    // Returns true because false would stand for an error.
    return true;
}

}  // namespace varnock
