// Helpers of financial functions. They read arguments, and find the rate that solves an equation.
#pragma once

#include "formula/builtin_functions/coupon_schedule.h"
#include "formula/builtin_functions/function_call.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/numeric/root_solver.h"

namespace varnock {

inline LONG dayOf(const FLFunctionCall& call, LONG index) {
    return call.argument(index).day();
}

// Read or check arguments, and return false after reporting an error. Frequency and basis are rounded down.
bool readFrequency(FLFunctionCall& call, LONG index, int& frequency);
bool readBasis(FLFunctionCall& call, LONG index, DayCountBasis& basis);
bool requireEarlier(FLFunctionCall& call, LONG first, LONG second);
bool requirePositive(FLFunctionCall& call, LONG index);
bool requireNotNegative(FLFunctionCall& call, LONG index);
// Reports arguments that are valid by themselves but not together. Always returns false.
bool badCombination(FLFunctionCall& call);

// Returns the root near the guess as the function's result, or reports `failure` if there is none.
bool answerRoot(FLFunctionCall& call, const FLRootSolver& solver, double guess,
                ErrorNumber failure = evaluationErrors::noConvergence);

}  // namespace varnock
