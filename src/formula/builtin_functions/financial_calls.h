// What the financial functions share: reading and refusing their arguments, and answering roots.
#pragma once

#include "formula/builtin_functions/coupon_schedule.h"
#include "formula/builtin_functions/function_call.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/numeric/root_solver.h"

namespace varnock {

inline LONG dayOf(const FLFunctionCall& call, LONG index) {
    return call.argument(index).day();
}

// Frequency, basis and counts are rounded down. Each answers false after the argument was refused.
bool readFrequency(FLFunctionCall& call, LONG index, int& frequency);
bool readBasis(FLFunctionCall& call, LONG index, DayCountBasis& basis);
bool requireEarlier(FLFunctionCall& call, LONG first, LONG second);
bool requirePositive(FLFunctionCall& call, LONG index);
bool requireNotNegative(FLFunctionCall& call, LONG index);
// For arguments that are each sound, but don't go together; always false.
bool badCombination(FLFunctionCall& call);

// The root near the guess; `failure` when there is none.
bool answerRoot(FLFunctionCall& call, const FLRootSolver& solver, double guess,
                ErrorNumber failure = evaluationErrors::noConvergence);

}  // namespace varnock
