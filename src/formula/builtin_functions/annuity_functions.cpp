// Annuity functions. Amounts are engine numbers, which store a value times 100; rates and periods are plain
// numbers.
#include <cmath>

#include "formula/builtin_functions/financial_calls.h"
#include "formula/builtin_functions/function_table.h"

namespace varnock {

namespace {

// Reads when payments are made: 1 for the beginning of each period, 0 for its end.
bool readTiming(FLFunctionCall& call, LONG index, double& timing) {
    // Stays 0 if the argument is absent, so payments are then made at the end of each period.
    LONG value = 0;
    if (call.has(index) && (!call.whole(index, value) || value < 0 || value > 1)) {
        return call.argumentOutOfRange(index);
    }
    timing = value;
    return true;
}

double amountOr(const FLFunctionCall& call, LONG index, double missing) {
    return call.has(index) ? call.amount(index) : missing;
}

// Solves growth * present + (1 + timing * rate) * payment * (growth - 1) / rate + future = 0 for
// the future value. Paying -100 twice at rate 0.1 gives growth 1.21 and the result 210. Amounts
// enter linearly, so their factor of 100 carries over to the result.
bool futureValue(FLFunctionCall& call) {
    const double rate = call.quantity(0);
    const double periods = call.quantity(1);
    const double payment = call.amount(2);
    const double present = amountOr(call, 3, 0);
    double timing = 0;
    if (!readTiming(call, 4, timing)) return false;
    if (periods <= 0) return call.argumentOutOfRange(1);
    // The general formula divides by the rate, so without interest the payments are simply added
    // up.
    if (rate == 0) return call.amountResult(-(payment * periods) - present);
    const double growth = std::pow(1 + rate, periods);
    return call.amountResult(-(growth * present) - (1 + timing * rate) * payment / rate * (growth - 1));
}

bool presentValue(FLFunctionCall& call) {
    const double rate = call.quantity(0);
    const double periods = call.quantity(1);
    const double payment = call.amount(2);
    const double future = amountOr(call, 3, 0);
    double timing = 0;
    // If both arguments are bad, the one tested first is reported: the periods here, but the
    // timing in `futureValue`.
    if (periods <= 0) return call.argumentOutOfRange(1);
    if (!readTiming(call, 4, timing)) return false;
    if (rate == 0) return call.amountResult(-(payment * periods) - future);
    const double growth = std::pow(1 + rate, periods);
    return call.amountResult((-((1 + timing * rate) * payment / rate * (growth - 1)) - future) / growth);
}

// The same balance solved for the payment. A present value of 1000 over 2 periods at 0.1 gives
// -(1210 * 0.1 / 0.21), about -576.19. Callers must have made sure that `periods` is positive,
// because it is a divisor at rate 0.
double paymentOf(double rate, double periods, double present, double future, double timing) {
    if (rate == 0) return -((future + present) / periods);
    const double growth = std::pow(1 + rate, periods);
    return -((growth * present + future) * rate / (1 + timing * rate) / (growth - 1));
}

bool payment(FLFunctionCall& call) {
    double timing = 0;
    if (!readTiming(call, 4, timing)) return false;
    if (call.quantity(1) <= 0) return call.argumentOutOfRange(1);
    return call.amountResult(
        paymentOf(call.quantity(0), call.quantity(1), call.amount(2), amountOr(call, 3, 0), timing));
}

bool numberOfPeriods(FLFunctionCall& call) {
    const double rate = call.quantity(0);
    const double paid = call.amount(1);
    const double present = call.amount(2);
    const double future = amountOr(call, 3, 0);
    double timing = 0;
    if (!readTiming(call, 4, timing)) return false;
    if (rate == 0) return call.quantityResult(-((future + present) / paid));
    const double adjusted = (1 + timing * rate) * paid;
    // Amounts occur only as a ratio, so their factor of 100 cancels and the result is a plain
    // quantity. With -576.19 paid on 1000 at 0.1, the ratio is -576.19 / -476.19, about 1.21, and
    // log 1.21 / log 1.1 gives 2 periods.
    return call.quantityResult(std::log((adjusted - future * rate) / (present * rate + adjusted)) /
                               std::log(1 + rate));
}

double interestPart(double rate, double period, double periods, double present, double future,
                    double timing) {
    // A payment at the very beginning of the first period comes before any interest has accrued.
    if (rate == 0 || (timing == 1 && period == 1)) return 0;
    const double before = std::pow(1 + rate, period - 1);
    // Interest on the original sum, less what earlier payments save. For 1000 over 2 periods at
    // 0.1, period 1 gives -100 and period 2 gives -110 + 57.62, about -52.38.
    return -(before * present * rate / (1 + timing * rate)) -
           (before - 1) * paymentOf(rate, periods, present, future, timing);
}

// The principal is the whole payment less its interest, so the two variants add up to `paymentOf`:
// in the example, -576.19 + 100 = -476.19 for period 1.
template <bool principal>
bool partOfPayment(FLFunctionCall& call) {
    const double rate = call.quantity(0);
    const double period = call.quantity(1);
    const double periods = call.quantity(2);
    double timing = 0;
    // The variants read the timing at different points, which decides the error reported when
    // several arguments are bad: interest reports the timing first, principal the periods.
    if (!principal && !readTiming(call, 5, timing)) return false;
    if (period <= 0) return call.argumentOutOfRange(1);
    if (periods <= 0) return call.argumentOutOfRange(2);
    if (period > periods) return badCombination(call);
    if (principal && !readTiming(call, 5, timing)) return false;
    const double present = call.amount(3);
    const double future = amountOr(call, 4, 0);
    const double interest = interestPart(rate, period, periods, present, future, timing);
    return call.amountResult(principal ? paymentOf(rate, periods, present, future, timing) - interest
                                       : interest);
}

bool rateOfAnnuity(FLFunctionCall& call) {
    const double periods = call.quantity(0);
    // Scaling all three sums by one factor doesn't move the root, so plain quantities serve here
    // instead of amounts.
    const double paid = call.quantity(1);
    const double present = call.quantity(2);
    const double future = call.quantityOr(3, 0);
    double timing = 0;
    if (periods <= 0) return call.argumentOutOfRange(0);
    if (!readTiming(call, 4, timing)) return false;
    const FLRootSolver solver([=](double rate) {
        // The limit of the formula below as the rate nears 0, where (growth - 1) / rate tends to
        // `periods`. It spares the solver a division of 0 by 0.
        if (rate == 0) return paid * periods + future + present;
        const double growth = std::pow(1 + rate, periods);
        return (1 + rate * timing) * (growth - 1) * paid / rate + growth * present + future;
    });
    return answerRoot(call, solver, call.quantityOr(5, 0.1));
}

// The included file expands to the entries of the family named by the macro, so the functions they
// refer to must be defined above.
constexpr FunctionEntry annuityTable[] = {
#define FUNCTION_FAMILY ANNUITY_FUNCTIONS
#include "formula/builtin_functions/family_bodies.inc"
};

}  // namespace

std::span<const FunctionEntry> annuityFunctions() {
    return annuityTable;
}

}  // namespace varnock
