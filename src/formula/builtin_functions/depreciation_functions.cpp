/*
 * Computes what an asset loses in value in a period or a span of time. Each function body reads
 * its arguments from the call, reports the first bad one it finds, and otherwise sets the result.
 * Money read with `amount` is still times 100 and has to leave through `amountResult`, while money
 * read with `quantity` leaves through `quantityResult`. `Declining` and `FirstPeriod` hold the
 * arguments between the checks and the formulas. The table at the end offers the bodies to the
 * function table.
 */
#include <algorithm>
#include <cmath>

#include "formula/builtin_functions/financial_calls.h"
#include "formula/builtin_functions/function_table.h"
#include "formula/evaluator/arithmetic.h"
#include "foundation/dates/day_numbers.h"

namespace varnock {

namespace {

// Rounds a number to decimal places, with halves away from zero.
double rounded(double value, int decimals) {
    return roundEngineNumber(value * 100, decimals) / 100;
}

// The first year counts only `months`. A cost of 1000, a salvage value of 100 and a life of 5 give
// a rate of 0.369. With 6 months, year 1 loses 184.5 and year 2 loses (1000 - 184.5) * 0.369 =
// 300.92.
bool fixedDeclining(FLFunctionCall& call) {
    const double cost = call.quantity(0);
    const double life = call.quantity(2);
    const double period = call.wholeQuantity(3);
    const double months = call.wholeQuantity(4, 12);
    // Has to come before the rate, which divides by the cost.
    if (cost == 0) return call.quantityResult(0);
    if (!requireNotNegative(call, 0) || !requireNotNegative(call, 1) || !requirePositive(call, 2))
        return false;
    // A partial first year leaves its other months to one more year after the life. After a full
    // 12 months nothing is left, so that year is refused.
    const bool isStub = period == life + 1;
    if (period <= 0 || period > life + 1 || (isStub && months == 12)) return call.argumentOutOfRange(3);

    const double rate = rounded(1 - std::pow(call.quantity(1) / cost, 1 / life), 3);
    double depreciation = cost * rate * months / 12;
    // Computes the depreciation of a later year from the remaining value.
    if (period > 1) depreciation = (cost - depreciation) * std::pow(1 - rate, period - 2) * rate;
    return call.quantityResult(isStub ? depreciation * (12 - months) / 12 : depreciation);
}

bool doubleDeclining(FLFunctionCall& call) {
    const double cost = call.amount(0);
    const double salvage = call.amount(1);
    const double life = call.quantity(2);
    const double period = call.quantity(3);
    const double factor = call.quantityOr(4, 2);
    const double checks[] = {cost, salvage, life, period, factor};
    // `checks` keeps the order of the arguments, since `i` is also the number that gets reported.
    for (LONG i = 0; i < 5; ++i) {
        const bool mayBeZero = i < 2;
        if (checks[i] < 0 || (!mayBeZero && checks[i] == 0)) return call.argumentOutOfRange(i);
    }
    if (period > life || cost < salvage) return badCombination(call);
    const double rate = factor / life;
    double book = cost;
    // A rate of 1 or more uses up the book value in period 1. Above 1, the power would have a
    // negative base.
    if (period > 1) book = rate >= 1 ? 0 : cost * std::pow(1 - rate, period - 1);
    // Stops at the salvage value: with 1000, 100, 5 years and factor 2, period 5 begins at 129.6
    // and loses 29.6, not 51.84.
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
    // The digits of 5 years add up to 6 * 5 / 2 = 15, so year 1 takes 5 / 15 of the loss.
    return call.amountResult(2 * (call.amount(0) - call.amount(1)) * (life - period + 1) /
                             ((life + 1) * life));
}

// Both methods need 0 <= start <= end <= life and a rate of at most 1, which `variableDeclining`
// ensures before it calls them.
struct Declining {
    double cost;
    double salvage;
    double life;
    double start;
    double end;
    double rate;
    bool mayNotSwitch;

    double most() const { return cost - salvage; }
    double left() const { return 1 - rate; }

    // Subtracts the depreciation accumulated at `start` from that at `end`, and interpolates
    // within a period. For 1000 at a rate of 0.4, time 1.5 gives 400 + (640 - 400) * 0.5 = 520.
    double closedForm() const {
        const auto after = [this](double periods) {
            return std::min((1 - std::pow(left(), periods)) * cost, most());
        };
        const auto between = [&](double time) {
            const double whole = std::floor(time);
            return after(whole) + (after(std::ceil(time)) - after(whole)) * (time - whole);
        };
        return std::max(0.0, between(end) - between(start));
    }

    // Begins at period 0 even if `start` is later, because the switch and the cap depend on the
    // earlier periods. With 1000, no salvage value, life 5 and rate 0.4, the periods lose 400,
    // 240, 144, 108 and 108: in the fourth, 86.4 is less than 216 / 2.
    double periodByPeriod() const {
        double straight = most() / life;
        double total = 0;
        double accumulated = 0;
        bool hasSwitched = false;
        for (double i = 0; i < end; ++i) {
            double amount = straight;
            if (!hasSwitched) {
                const double declining = cost * rate * std::pow(left(), i);
                hasSwitched = declining < straight;
                if (!hasSwitched) {
                    amount = declining;
                    // Spreads the rest over the time after this period. In the last period the
                    // divisor is zero or negative, but the loop ends before the value is used.
                    straight = (cost * std::pow(left(), i + 1) - salvage) / (life - i - 1);
                }
            }
            // The last period may be shorter than the others.
            const double length = std::min(1.0, life - i);
            amount = std::min(amount * length, most() - accumulated);
            accumulated += amount;
            // Takes the share of the period that lies between `start` and `end`.
            total += amount * std::max(0.0, std::min(end, i + 1) - std::max(start, i)) / length;
        }
        return total;
    }
};

bool variableDeclining(FLFunctionCall& call) {
    Declining asset{
        call.quantity(0), call.quantity(1), call.quantity(2), call.quantity(3), call.quantity(4), 0, false};
    // A boolean in the factor's place is the switch flag, and the factor is then 2. A flag in the
    // next argument takes precedence.
    const bool hasFactor = call.has(5) && call.argument(5).kind() != FLValueKind::boolean;
    const double factor = hasFactor ? call.quantity(5) : 2;
    if (call.has(6)) {
        asset.mayNotSwitch = call.truth(6);
    } else if (call.has(5) && !hasFactor) {
        asset.mayNotSwitch = call.truth(5);
    }
    if (!requireNotNegative(call, 0) || !requireNotNegative(call, 1) || !requirePositive(call, 2) ||
        !requireNotNegative(call, 3)) {
        return false;
    }
    if (asset.start > asset.end) return call.argumentNotSmaller(3, 4);
    if (asset.end > asset.life) return call.argumentOutOfRange(4);
    if (factor < 0) return call.argumentOutOfRange(5);
    if (asset.start == asset.end) return call.quantityResult(0);

    // The cap keeps `left()` from becoming negative.
    asset.rate = std::min(factor / asset.life, 1.0);
    // The method switches to straight-line depreciation once that is higher. This never happens if the
    // declining balance reaches the salvage value before the asset's life ends.
    const double reaches = std::floor(std::log(asset.salvage / asset.cost) / std::log(asset.left()) + 1);
    // Bounds the loop in `periodByPeriod`. Longer spans use the closed form, which doesn't switch.
    constexpr double maxPeriods = 1e6;
    const bool inOneStep = asset.mayNotSwitch || reaches < asset.life || asset.end > maxPeriods;
    return call.quantityResult(inOneStep ? asset.closedForm() : asset.periodByPeriod());
}

// The arguments for depreciation that begins with a part of a year.
struct FirstPeriod {
    double cost;
    // The limit for the depreciation of all periods together.
    double most;
    // Counted from 0, which is the partial first period.
    double period;
    double rate;
    double fraction;
};

bool readFirstPeriod(FLFunctionCall& call, bool isDegressive, FirstPeriod& asset) {
    DayCountBasis basis{};
    asset = {call.quantity(0), call.quantity(0) - call.quantity(3), call.wholeQuantity(4), call.quantity(5),
             0};
    const LONG bought = call.argument(1).day();
    const LONG end = call.argument(2).day();
    if (!requirePositive(call, 0)) return false;
    if (bought > end) return call.argumentOutOfRange(2);
    if (asset.most < 0) return call.argumentOutOfRange(3);
    if (asset.period < 0) return call.argumentOutOfRange(4);
    // Below 0.5, a degressive life is longer than 2 years, so `wholeLife - 2` can't be negative.
    if (asset.rate <= 0 || (isDegressive && asset.rate >= 0.5)) return call.argumentOutOfRange(5);
    if (!readBasis(call, 6, basis)) return false;
    if (basis == DayCountBasis::actual360) return call.argumentOutOfRange(6);
    const DayCount count = countDays(bought, end, basis);
    // Here the year of purchase sets the length: 183 days from 1 July 2024 are 183 / 366 = 0.5.
    asset.fraction = basis == DayCountBasis::actualActual
                         ? double(count.days) / daysInYear(splitDayNumber(bought).year)
                         : count.fraction();
    return true;
}

bool linear(FLFunctionCall& call) {
    FirstPeriod asset{};
    if (!readFirstPeriod(call, false, asset)) return false;
    const double full = asset.rate * asset.cost;
    const double first = asset.fraction * full;
    if (asset.period == 0) return call.quantityResult(std::min(first, asset.most));
    // With a cost of 2400, salvage value 300, rate 0.15 and half a first year, 180 and then 360 a
    // year are lost. Period 6 gets the remaining 120, and period 7 gets 0.
    const double rest = asset.most - first - (asset.period - 1) * full;
    return call.quantityResult(std::max(0.0, std::min(full, rest)));
}

bool degressive(FLFunctionCall& call) {
    FirstPeriod asset{};
    if (!readFirstPeriod(call, true, asset)) return false;
    const double life = 1 / asset.rate;
    // A rate of 0.15 means a life of 6.67 years and so becomes 0.375.
    const double rate = asset.rate * (life <= 4 ? 1.5 : life < 6 ? 2 : 2.5);
    const double first = rounded(std::min(asset.fraction * asset.cost * rate, asset.most), 0);
    if (asset.period >= std::ceil(life)) return call.quantityResult(0);
    if (asset.period == 0) return call.quantityResult(first);

    const double wholeLife = std::floor(life);
    // The book value stops declining by the rate before the last periods, which split it in
    // halves. For a life of 6.67, periods 5 and 6 both start from the value after period 4.
    const double years = std::min(asset.period - 1, wholeLife - 2);
    double book = (asset.cost - first) * std::pow(1 - rate, years);
    double amount = 0;
    if (asset.period < wholeLife - 1) {
        amount = book * rate;
    } else if (asset.period < wholeLife) {
        amount = book * 0.5;
    } else {
        // Only a life that isn't whole gets here. With a life of 5, period 5 has already returned
        // 0.
        book *= 0.5;
        amount = book;
    }
    const double rest = rounded(asset.most - (asset.cost - book), 0);
    return call.quantityResult(std::max(0.0, std::min(rounded(amount, 0), rest)));
}

constexpr FunctionEntry depreciationTable[] = {
#define FUNCTION_FAMILY DEPRECIATION_FUNCTIONS
#include "formula/builtin_functions/family_bodies.inc"
};

}  // namespace

std::span<const FunctionEntry> depreciationFunctions() {
    return depreciationTable;
}

}  // namespace varnock
