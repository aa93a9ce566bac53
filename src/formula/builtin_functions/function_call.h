// A call of a built-in function, with its arguments and its result.
#pragma once

#include "formula/value.h"
#include "foundation/errors/error_number.h"

namespace varnock {

class FLEvaluator;

// Every function body has the form `bool body(FLFunctionCall& call)`: it reads its arguments by number,
// counted from 0, checks them, and ends with `return call.result(...)` or `return call.fail(...)`. Error
// messages count arguments from 1.
class FLFunctionCall {
public:
    FLFunctionCall(FLEvaluator& evaluator, LONG functionId, FLValue* arguments, LONG count)
        : evaluator_(evaluator), arguments_(arguments), id_(functionId), count_(count) {}

    FLEvaluator& evaluator() const noexcept { return evaluator_; }
    LONG id() const noexcept { return id_; }
    LONG count() const noexcept { return count_; }
    bool has(LONG index) const noexcept { return index < count_; }
    FLValue& argument(LONG index) const noexcept { return arguments_[index]; }

    // `amount` returns an argument as an engine number, which stores the value times 100. `quantity` returns
    // a plain number, for rates, counts and angles.
    double amount(LONG index) const noexcept { return arguments_[index].engineNumber(); }
    double quantity(LONG index) const noexcept { return arguments_[index].engineNumber() / 100.0; }
    double quantityOr(LONG index, double missing) const noexcept {
        return has(index) ? quantity(index) : missing;
    }
    // Returns a quantity rounded down to a whole number.
    double wholeQuantity(LONG index, double missing = 0) const noexcept;
    // Reads an argument as a whole number of 32 bits. Returns false without an error if it isn't one, so that
    // the caller can raise its own.
    bool whole(LONG index, LONG& out) const noexcept;
    bool truth(LONG index) const noexcept { return arguments_[index].truth(); }
    const CString& text(LONG index) const noexcept { return arguments_[index].text(); }

    // Set the result, which replaces the arguments. `amountResult` and `quantityResult` raise error 29313 if
    // the number isn't finite.
    bool result(FLValue value);
    bool amountResult(double engineNumber) { return finite(FLValue::number(engineNumber)); }
    bool quantityResult(double plain) { return finite(FLValue::number(plain * 100.0)); }
    bool textResult(CString text);  // fails with error 29319 if the text has more than 65534 characters

    // Raise an error. Always return false.
    bool fail(ErrorNumber error, const CString& detail = {});
    bool argumentOutOfRange(LONG index);
    bool argumentNotEarlier(LONG first, LONG second);
    bool argumentNotSmaller(LONG first, LONG second);
    // Ends the whole evaluation without a result and without an error, because the function has no value in
    // this context. Always returns true.
    bool stop();

private:
    bool finite(FLValue value);
    bool failAt(LONG index, const CString& message);

    FLEvaluator& evaluator_;
    FLValue* arguments_;
    LONG id_;
    LONG count_;
};

using FLFunctionBody = bool (*)(FLFunctionCall& call);

}  // namespace varnock
