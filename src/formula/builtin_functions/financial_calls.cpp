/*
 * Checks arguments for the financial functions and reports the one at fault. A check returns true
 * or passes on the false of the error call, so callers can chain checks with `||` and leave at the
 * first failure.
 */
#include "formula/builtin_functions/financial_calls.h"

#include <cmath>

#include "formula/builtin_functions/function_names.h"

namespace varnock {

bool readFrequency(FLFunctionCall& call, LONG index, int& frequency) {
    const double value = call.wholeQuantity(index);
    // Only yearly, half-yearly and quarterly payments pass.
    if (value != 1 && value != 2 && value != 4) return call.argumentOutOfRange(index);
    frequency = static_cast<int>(value);
    return true;
}

bool readBasis(FLFunctionCall& call, LONG index, DayCountBasis& basis) {
    const double value = call.wholeQuantity(index);
    // Written as a negation so that NaN is refused too, before the cast to an integer.
    if (!(value >= 0 && value <= 4)) return call.argumentOutOfRange(index);
    basis = static_cast<DayCountBasis>(static_cast<int>(value));
    return true;
}

bool requireEarlier(FLFunctionCall& call, LONG first, LONG second) {
    return call.argument(first).day() < call.argument(second).day() || call.argumentNotEarlier(first, second);
}

bool requirePositive(FLFunctionCall& call, LONG index) {
    return call.quantity(index) > 0 || call.argumentOutOfRange(index);
}

bool requireNotNegative(FLFunctionCall& call, LONG index) {
    return call.quantity(index) >= 0 || call.argumentOutOfRange(index);
}

bool badCombination(FLFunctionCall& call) {
    return call.fail(evaluationErrors::argumentCombination, functionName(call.id()));
}

bool answerRoot(FLFunctionCall& call, const FLRootSolver& solver, double guess, ErrorNumber failure) {
    double root = 0;
    // `root` is used only if the solver succeeds.
    return solver.solve(root, guess) ? call.quantityResult(root) : call.fail(failure);
}

}  // namespace varnock
