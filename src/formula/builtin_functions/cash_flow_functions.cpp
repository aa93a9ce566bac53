// Functions for payments in regular periods or at any dates, and for the cost of a loan between two periods.
#include <algorithm>
#include <cmath>

#include "formula/builtin_functions/financial_calls.h"
#include "formula/builtin_functions/function_names.h"
#include "formula/builtin_functions/function_table.h"

namespace varnock {

namespace {

// A zero counts for neither sign, and an empty array has none. Payments of one sign have no rate
// above -1 at which their present value is zero.
bool hasBothSigns(const std::vector<FLValue>& values) {
    return std::ranges::any_of(values, [](const FLValue& value) { return value.engineNumber() > 0; }) &&
           std::ranges::any_of(values, [](const FLValue& value) { return value.engineNumber() < 0; });
}

bool netPresentValue(FLFunctionCall& call) {
    const double factor = 1 + call.quantity(0);
    double discount = 1;
    double sum = 0;
    // Engine numbers are a hundred times the value, a scale that amountResult expects. The first
    // payment is already discounted by one period: 110 and 121 at rate 0.1 give 100 + 100.
    for (const FLValue& value : call.argument(1).asArray().elements)
        sum += value.engineNumber() / (discount *= factor);
    return call.amountResult(sum);
}

bool internalRate(FLFunctionCall& call) {
    const std::vector<FLValue>& values = call.argument(0).asArray().elements;
    if (!hasBothSigns(values)) return call.fail(evaluationErrors::needsBothSigns, functionName(call.id()));
    const FLRootSolver solver([&values](double rate) {
        double sum = 0;
        double discount = 1;
        // Discounting the first payment too divides the whole sum by 1 + rate, which doesn't move
        // its root: -100 and 110 still give 0 at rate 0.1.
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
    // Having both signs takes at least two values, so `last` is at least 1 and can be a divisor
    // below.
    const auto last = static_cast<double>(values.size() - 1);
    double future = 0;
    double present = 0;
    for (std::size_t i = 0; i < values.size(); ++i) {
        const double value = values[i].engineNumber();
        const auto period = static_cast<double>(i);
        // Receipts grow to the last period, and outlays are discounted to the first. Values -100,
        // 0 and 121 with both rates 0.1 give (121 / 100)^(1/2) - 1 = 0.1. The scale of the engine
        // numbers cancels out in the quotient.
        if (value > 0) future += value * std::pow(reinvesting, last - period);
        if (value < 0) present += value / std::pow(financing, period);
    }
    return call.quantityResult(std::pow(-(future / present), 1 / last) - 1);
}

// Payments and their dates, in two arrays of the same size.
class CashFlow {
public:
    // Keeps references only, so the arguments must outlive the object. Callers must check
    // hasEqualSizes before presentValue, which uses one index for both arrays.
    CashFlow(const FLValue& values, const FLValue& dates)
        : values_(values.asArray().elements), dates_(dates.asArray().elements) {}

    bool hasEqualSizes() const { return values_.size() == dates_.size(); }
    // The dates needn't be sorted, but none may precede the first, from which the years are
    // counted.
    bool beginsWithFirstDate() const {
        return std::ranges::all_of(dates_,
                                   [this](const FLValue& date) { return date.day() >= dates_[0].day(); });
    }
    bool isOfOneDay() const {
        return std::ranges::all_of(dates_,
                                   [this](const FLValue& date) { return date.day() == dates_[0].day(); });
    }
    double presentValue(double rate) const {
        double sum = 0;
        for (std::size_t i = 0; i < values_.size(); ++i) {
            // A year has 365 days here, leap years included. The first payment isn't discounted,
            // because its exponent is 0.
            const double years = (dates_[i].day() - dates_[0].day()) / 365.0;
            sum += values_[i].engineNumber() / 100 / std::pow(1 + rate, years);
        }
        return sum;
    }

private:
    const std::vector<FLValue>& values_;
    const std::vector<FLValue>& dates_;
};

bool presentValueByDate(FLFunctionCall& call) {
    const CashFlow flow(call.argument(1), call.argument(2));
    if (!requirePositive(call, 0)) return false;
    if (!flow.hasEqualSizes()) return call.fail(evaluationErrors::arraySizesDiffer, functionName(call.id()));
    if (!flow.beginsWithFirstDate()) return call.argumentOutOfRange(2);
    return call.quantityResult(flow.presentValue(call.quantity(0)));
}

bool internalRateByDate(FLFunctionCall& call) {
    const CashFlow flow(call.argument(0), call.argument(1));
    if (!flow.hasEqualSizes()) return call.fail(evaluationErrors::arraySizesDiffer, functionName(call.id()));
    if (!flow.beginsWithFirstDate()) return call.argumentOutOfRange(1);
    if (!hasBothSigns(call.argument(0).asArray().elements))
        return call.fail(evaluationErrors::needsBothSigns, functionName(call.id()));
    // On a single day every exponent is 0 and the present value doesn't depend on the rate, so
    // there is nothing to search for.
    if (flow.isOfOneDay()) return call.quantityResult(0);
    const FLRootSolver solver([&flow](double rate) { return flow.presentValue(rate); });
    return answerRoot(call, solver, call.quantityOr(2, 0.1));
}

bool futureValueOfSchedule(FLFunctionCall& call) {
    double value = call.quantity(0);
    // 1000 with rates 0.05 and 0.1 grows to 1050 and then 1155. Without rates the amount stays as
    // it is.
    for (const FLValue& rate : call.argument(1).asArray().elements) value *= 1 + rate.engineNumber() / 100;
    return call.quantityResult(value);
}

template <bool principal>
bool cumulative(FLFunctionCall& call) {
    const double rate = call.quantity(0);
    const double periods = call.wholeQuantity(1);
    const double present = call.quantity(2);
    const double first = call.wholeQuantity(3);
    const double last = call.wholeQuantity(4);
    const double timing = call.wholeQuantity(5);
    if (!requirePositive(call, 0)) return false;
    if (periods <= 0) return call.argumentOutOfRange(1);
    if (!requirePositive(call, 2)) return false;
    if (first < 1) return call.argumentOutOfRange(3);
    if (last < first || last > periods) return call.argumentOutOfRange(4);

    const double growth = std::pow(1 + rate, periods);
    const double adjusted = 1 + timing * rate;
    // A rate so small that growth rounds to 1 would make the payment a division by zero.
    if (growth == 1) return call.fail(evaluationErrors::numericOverflow);
    const double payment = growth * present * rate / adjusted / (growth - 1);
    // Interest is the balance left plus the payments made, minus the loan. For 1000 at 0.1 over 2
    // periods, paid at their ends, the payment is 576.19. After one period 523.81 is left, so the
    // interest is 523.81 + 576.19 - 1000 = 100.
    const auto interestThrough = [&](double count) {
        const double grown = std::pow(1 + rate, count);
        const double balance = grown * present * rate / adjusted - (grown - 1) * payment;
        return balance / rate + count * payment - present;
    };
    const double until = last == periods ? payment * periods - present : interestThrough(last);
    // A payment at the very beginning bears no interest. The formula wouldn't give 0 for it,
    // because `adjusted` reduces the balance even for a count of 0.
    const double before = first == 1 && timing == 1 ? 0 : interestThrough(first - 1);
    // Both results are negative, as money paid out: period 1 of the example above gives -100 of
    // interest and 100 - 576.19 = -476.19 of principal.
    return call.quantityResult(principal ? (until - before) - (last - first + 1) * payment : before - until);
}

constexpr FunctionEntry cashFlowTable[] = {
#define FUNCTION_FAMILY CASH_FLOW_FUNCTIONS
#include "formula/builtin_functions/family_bodies.inc"
};

}  // namespace

std::span<const FunctionEntry> cashFlowFunctions() {
    return cashFlowTable;
}

}  // namespace varnock
