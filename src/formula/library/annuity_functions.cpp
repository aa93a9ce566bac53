// Annuities, cash flows and plain depreciation. Rates and periods are plain numbers, amounts stay in engine
// units.
#include <algorithm>
#include <cmath>

#include "formula/errors/evaluation_errors.h"
#include "formula/library/function_names.h"
#include "formula/library/function_table.h"
#include "formula/numeric/root_solver.h"

namespace varnock {

namespace {

// For arguments that are valid one by one but contradict each other, such as a period beyond the
// life.
bool badCombination(FLFunctionCall& call) {
    return call.fail(evaluationErrors::argumentCombination, functionName(call.id()));
}

// 1 when payments are made at the beginning of each period.
bool readTiming(FLFunctionCall& call, LONG index, double& timing) {
    // Stays 0 if the argument is missing, which means payments at the end of each period.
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

bool futureValue(FLFunctionCall& call) {
    const double rate = call.quantity(0);
    const double periods = call.quantity(1);
    const double payment = call.amount(2);
    const double present = amountOr(call, 3, 0);
    double timing = 0;
    if (!readTiming(call, 4, timing)) return false;
    if (periods <= 0) return call.argumentOutOfRange(1);
    // At a rate of 0 the general formula would divide 0 by 0. The payments then simply add up.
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
    // Periods are checked before the timing here, but after it in `futureValue`, which decides the
    // argument that the error names if both are wrong.
    if (periods <= 0) return call.argumentOutOfRange(1);
    if (!readTiming(call, 4, timing)) return false;
    if (rate == 0) return call.amountResult(-(payment * periods) - future);
    const double growth = std::pow(1 + rate, periods);
    return call.amountResult((-((1 + timing * rate) * payment / rate * (growth - 1)) - future) / growth);
}

// Callers must make sure that `periods` is positive, since 0 would make a divisor 0 in both
// branches. A loan of 1000 over 2 periods at 0.1 gives -(1210 * 0.1 / 0.21), about -576.19.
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
    // Solving the equation for `growth` gives the quotient below, and the logarithms turn it into
    // periods. With 1000 present, -576.19 paid and a rate of 0.1, it is -576.19 / -476.19 = 1.21,
    // hence 2 periods. The units of the amounts cancel out.
    const double adjusted = (1 + timing * rate) * paid;
    return call.quantityResult(std::log((adjusted - future * rate) / (present * rate + adjusted)) /
                               std::log(1 + rate));
}

double interestPart(double rate, double period, double periods, double present, double future,
                    double timing) {
    // A payment at the very start of the first period carries no interest, because no time has
    // passed.
    if (rate == 0 || (timing == 1 && period == 1)) return 0;
    // The growth over the periods before this one. For the loan of 1000 at 0.1 over 2 periods,
    // period 1 gives -100; in period 2 `before` is 1.1, so the result is -110 + 0.1 * 576.19,
    // about -52.38.
    const double before = std::pow(1 + rate, period - 1);
    return -(before * present * rate / (1 + timing * rate)) -
           (before - 1) * paymentOf(rate, periods, present, future, timing);
}

// Both parts share this body, because the principal is the payment less the interest: -576.19 +
// 100 = -476.19 in the first period of that loan.
template <bool principal>
bool partOfPayment(FLFunctionCall& call) {
    const double rate = call.quantity(0);
    const double period = call.quantity(1);
    const double periods = call.quantity(2);
    double timing = 0;
    // The timing is checked first for the interest but last for the principal. This only affects
    // which error is reported when several arguments are wrong.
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

bool netPresentValue(FLFunctionCall& call) {
    const double factor = 1 + call.quantity(0);
    // Multiplied by the factor before each division, so even the first value is discounted by a
    // full period: 110 and 121 at 0.1 give 100 + 100.
    double discount = 1;
    double sum = 0;
    for (const FLValue& value : call.argument(1).asArray().elements)
        sum += value.engineNumber() / (discount *= factor);
    return call.amountResult(sum);
}

// Zeros count for neither sign. At least two values exist if this holds, which
// `modifiedInternalRate` relies on for its divisions.
bool hasBothSigns(const std::vector<FLValue>& values) {
    return std::ranges::any_of(values, [](const FLValue& value) { return value.engineNumber() > 0; }) &&
           std::ranges::any_of(values, [](const FLValue& value) { return value.engineNumber() < 0; });
}

bool answerRoot(FLFunctionCall& call, const FLRootSolver& solver, double guess) {
    double root = 0;
    return solver.solve(root, guess) ? call.quantityResult(root) : call.fail(evaluationErrors::noConvergence);
}

bool internalRate(FLFunctionCall& call) {
    const std::vector<FLValue>& values = call.argument(0).asArray().elements;
    if (!hasBothSigns(values)) return call.fail(evaluationErrors::needsBothSigns, functionName(call.id()));
    const FLRootSolver solver([&values](double rate) {
        double sum = 0;
        double discount = 1;
        // Neither the division by 100 nor the discount on the first value moves the root, since
        // both scale the whole sum. For -100 and 110, the sum is 0 at a rate of 0.1.
        for (const FLValue& value : values) sum += value.engineNumber() / 100.0 / (discount *= 1 + rate);
        return sum;
    });
    return answerRoot(call, solver, call.quantityOr(1, 0.1));
}

bool modifiedInternalRate(FLFunctionCall& call) {
    const std::vector<FLValue>& values = call.argument(0).asArray().elements;
    if (!hasBothSigns(values)) return call.fail(evaluationErrors::needsBothSigns, functionName(call.id()));
    const double financing = 1 + call.quantity(1);
    const double reinvesting = 1 + call.quantity(2);
    const auto last = static_cast<double>(values.size() - 1);
    double future = 0;
    double present = 0;
    // Gains grow to the last period at the reinvesting rate, and losses are discounted to the
    // first at the financing rate. For -100, 0 and 121 with both rates 0, the result is the square
    // root of 1.21, less 1, or 0.1.
    for (std::size_t i = 0; i < values.size(); ++i) {
        const double value = values[i].engineNumber();
        const auto period = static_cast<double>(i);
        if (value > 0) future += value * std::pow(reinvesting, last - period);
        if (value < 0) present += value / std::pow(financing, period);
    }
    return call.quantityResult(std::pow(-(future / present), 1 / last) - 1);
}

bool rateOfAnnuity(FLFunctionCall& call) {
    const double periods = call.quantity(0);
    const double paid = call.quantity(1);
    const double present = call.quantity(2);
    const double future = call.quantityOr(3, 0);
    double timing = 0;
    if (periods <= 0) return call.argumentOutOfRange(0);
    if (!readTiming(call, 4, timing)) return false;
    const FLRootSolver solver([=](double rate) {
        // The solver may try a rate of exactly 0, where the formula below would divide by 0. This
        // is its limit, so the function has no gap there.
        if (rate == 0) return paid * periods + future + present;
        const double growth = std::pow(1 + rate, periods);
        return (1 + rate * timing) * (growth - 1) * paid / rate + growth * present + future;
    });
    return answerRoot(call, solver, call.quantityOr(5, 0.1));
}

bool doubleDeclining(FLFunctionCall& call) {
    const double cost = call.amount(0);
    const double salvage = call.amount(1);
    const double life = call.quantity(2);
    const double period = call.quantity(3);
    const double factor = call.quantityOr(4, 2);
    const double checks[] = {cost, salvage, life, period, factor};
    // The order of `checks` must match the argument order, because `i` also names the argument in
    // the error. Only cost and salvage may be 0.
    for (LONG i = 0; i < 5; ++i) {
        const bool mayBeZero = i < 2;
        if (checks[i] < 0 || (!mayBeZero && checks[i] == 0)) return call.argumentOutOfRange(i);
    }
    if (period > life || cost < salvage) return badCombination(call);
    const double rate = factor / life;
    double book = cost;
    // A rate of 1 or more uses up the whole cost in the first period; without this case `pow`
    // would get a base of 0 or less.
    if (period > 1) book = rate >= 1 ? 0 : cost * std::pow(1 - rate, period - 1);
    // Never goes below the salvage value. With cost 1000, salvage 100, life 5 and factor 2, the
    // rate is 0.4: period 2 gives 600 * 0.4 = 240, but period 5 starts at 129.6 and gives 29.6
    // instead of 51.84.
    return call.amountResult(std::max(0.0, std::min(book * rate, book - salvage)));
}

bool straightLine(FLFunctionCall& call) {
    if (call.quantity(2) == 0) return call.argumentOutOfRange(2);
    return call.amountResult((call.amount(0) - call.amount(1)) / call.quantity(2));
}

bool sumOfYearsDigits(FLFunctionCall& call) {
    const double life = call.quantity(2);
    const double period = call.quantity(3);
    if (life <= 0) return call.argumentOutOfRange(2);
    if (period <= 0) return call.argumentOutOfRange(3);
    if (period > life) return badCombination(call);
    // The divisor is twice the sum of the years. For 900 to write off over 3 years, the periods
    // give 450, 300 and 150.
    return call.amountResult(2 * (call.amount(0) - call.amount(1)) * (life - period + 1) /
                             ((life + 1) * life));
}

using namespace functionIds;

constexpr FunctionEntry functions[] = {
    {DDB, doubleDeclining},       {FV, futureValue},       {IPmt, partOfPayment<false>}, {IRR, internalRate},
    {MIRR, modifiedInternalRate}, {NPer, numberOfPeriods}, {NPV, netPresentValue},       {Pmt, payment},
    {PPmt, partOfPayment<true>},  {PV, presentValue},      {Rate, rateOfAnnuity},        {SLN, straightLine},
    {SYD, sumOfYearsDigits}};

}  // namespace

std::span<const FunctionEntry> annuityFunctions() {
    return functions;
}

}  // namespace varnock
