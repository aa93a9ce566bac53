// Functions for securities that pay at maturity, treasury bills, rates and day counts.
#include <algorithm>
#include <cmath>

#include "formula/builtin_functions/date_steps.h"
#include "formula/builtin_functions/financial_calls.h"
#include "formula/builtin_functions/function_table.h"

namespace varnock {

namespace {

// Reads the arguments with which most of these functions begin: two dates, two positive amounts or rates, and
// the basis.
bool readSecurity(FLFunctionCall& call, DayCount& count, decltype(countDays)& countBetween = countDays) {
    DayCountBasis basis{};
    if (!requireEarlier(call, 0, 1) || !requirePositive(call, 2) || !requirePositive(call, 3) ||
        !readBasis(call, 4, basis)) {
        return false;
    }
    // Callers that divide by the fraction pass `countSomeDays`; those that multiply by it keep
    // `countDays`.
    count = countBetween(dayOf(call, 0), dayOf(call, 1), basis);
    return true;
}

bool discountRate(FLFunctionCall& call) {
    DayCount count{};
    if (!readSecurity(call, count, countSomeDays)) return false;
    // The discount is relative to the redemption: a price of 97 for 100 in half a year gives 3 /
    // 100 / 0.5 = 0.06.
    return call.quantityResult((call.quantity(3) - call.quantity(2)) / call.quantity(3) / count.fraction());
}

// Returns the gain on the price as a yearly rate, for IntRate and YieldDisc.
bool gainRate(FLFunctionCall& call) {
    DayCount count{};
    if (!readSecurity(call, count, countSomeDays)) return false;
    // Relative to the price instead, the same security gives 3 / 97 / 0.5 = 0.0619.
    return call.quantityResult((call.quantity(3) - call.quantity(2)) / call.quantity(2) / count.fraction());
}

bool received(FLFunctionCall& call) {
    DayCount count{};
    if (!readSecurity(call, count)) return false;
    // The share of the repayment that is paid now. With a discount of 0.06 for half a year it is
    // 0.97, so 970 invested returns 1000.
    const double rest = 1 - call.quantity(3) * count.fraction();
    // A discount of 0.5 over two years leaves 0, and no repayment could match the investment.
    if (rest <= 0) return call.fail(evaluationErrors::numericOverflow);
    return call.quantityResult(call.quantity(2) / rest);
}

bool priceOfDiscounted(FLFunctionCall& call) {
    DayCount count{};
    if (!readSecurity(call, count)) return false;
    // Reverses `discountRate`: 100 - 100 * 0.06 * 0.5 = 97.
    return call.quantityResult(call.quantity(3) - call.quantity(3) * call.quantity(2) * count.fraction());
}

bool accruedAtMaturity(FLFunctionCall& call) {
    DayCountBasis basis{};
    // Equal dates pass here, unlike in `requireEarlier`, and are left to the count.
    if (dayOf(call, 1) < dayOf(call, 0)) return call.argumentNotEarlier(0, 1);
    if (!requirePositive(call, 2) || !requirePositive(call, 3) || !readBasis(call, 4, basis)) return false;
    return call.quantityResult(call.quantity(3) * call.quantity(2) *
                               countDays(dayOf(call, 0), dayOf(call, 1), basis).fraction());
}

// Computes the price or yield of a security that pays its interest with the principal. For all periods, a
// year has the length that `countDays` returns for the time from issue to settlement.
template <bool yieldWanted>
bool atMaturity(FLFunctionCall& call) {
    DayCountBasis basis{};
    // Together these ensure that issue comes before settlement, and settlement before maturity.
    if (!requireEarlier(call, 0, 1) || !requireEarlier(call, 2, 0) || !requireNotNegative(call, 3))
        return false;
    if (!(yieldWanted ? requirePositive(call, 4) : requireNotNegative(call, 4)) ||
        !readBasis(call, 5, basis)) {
        return false;
    }
    const LONG settlement = dayOf(call, 0);
    const LONG maturity = dayOf(call, 1);
    const LONG issue = dayOf(call, 2);
    const double rate = call.quantity(3);
    const DayCount accrued = countDays(issue, settlement, basis);
    const double year = accrued.yearLength;
    const double remaining =
        (yieldWanted ? countSomeDays : countDays)(settlement, maturity, basis).days / year;
    // Interest and repayment are for a face value of 1, while prices are for 100.
    const double interest = accrued.days * rate / year;
    const double repaid = 1 + countDays(issue, maturity, basis).days * rate / year;
    if (yieldWanted) {
        // The buyer also pays the interest accrued since the issue, so it belongs to the amount on
        // which the yield is earned.
        const double paid = call.quantity(4) / 100 + interest;
        return call.quantityResult((repaid - paid) / paid / remaining);
    }
    // Discounts the repayment and takes off the accrued interest. At a rate and yield of 0.06,
    // with 90 days accrued and 180 remaining of 360, this is (1.045 / 1.03 - 0.015) * 100 =
    // 99.956. The other branch turns that price back into 0.06.
    return call.quantityResult((repaid / (1 + remaining * call.quantity(4)) - interest) * 100);
}

// Checks the arguments for a treasury bill, which runs for a year at most, and counts its days.
bool readBill(FLFunctionCall& call, double& days) {
    if (!requireEarlier(call, 0, 1) || !requirePositive(call, 2)) return false;
    LONG anniversary = dayOf(call, 0);
    // `moveByMonths` changes `anniversary` in place, so its call has to come before the
    // comparison. If it fails because the year would pass 9999, the maturity is reported too. For
    // a settlement on 29 February 2024, the latest maturity is 28 February 2025.
    if (moveByMonths(12, anniversary) || dayOf(call, 1) > anniversary) return call.argumentOutOfRange(1);
    // At least 1, as the dates are in order, so `billYield` can divide by it.
    days = dayOf(call, 1) - dayOf(call, 0);
    return true;
}

bool billEquivalent(FLFunctionCall& call) {
    double days = 0;
    if (!readBill(call, days)) return false;
    const double discount = call.quantity(2);
    // Up to half a year, simple interest is enough: a discount of 0.09 for 90 days gives 32.85 /
    // 351.9 = 0.0933.
    if (days <= 182) return call.quantityResult(365 * discount / (360 - discount * days));
    const double years = days / 365;
    // A longer bill is compared with a bond that pays interest after half a year. The yield y
    // solves price * (1 + y / 2) * (1 + y * (years - 0.5)) = 1, a quadratic equation whose
    // positive root is returned. From 183 days on, `2 * years - 1` is above zero, so the division
    // below is possible.
    const double root =
        std::sqrt(years * years - (2 * years - 1) * discount * days / (discount * days - 360));
    return call.quantityResult((2 * root - 2 * years) / (2 * years - 1));
}

bool billPrice(FLFunctionCall& call) {
    double days = 0;
    // The price is for a face value of 100 and a year of 360 days: 0.09 for 90 days gives 97.75.
    return readBill(call, days) && call.quantityResult(100 * (1 - call.quantity(2) * days / 360));
}

bool billYield(FLFunctionCall& call) {
    double days = 0;
    return readBill(call, days) &&
           call.quantityResult((100 - call.quantity(2)) / call.quantity(2) * 360 / days);
}

bool days360(FLFunctionCall& call) {
    const bool isEuropean = call.has(2) && call.truth(2);
    const DayCountBasis basis = isEuropean ? DayCountBasis::european30360 : DayCountBasis::us30360;
    // Passes the dates in the order given, whereas `yearFraction` sorts them.
    return call.quantityResult(countDays(dayOf(call, 0), dayOf(call, 1), basis).days);
}

bool yearFraction(FLFunctionCall& call) {
    DayCountBasis basis{};
    if (!readBasis(call, 2, basis)) return false;
    // Exchanged dates give the same fraction. With a list, `minmax` returns copies, so the names
    // don't refer to expired temporaries.
    const auto [first, last] = std::minmax({dayOf(call, 0), dayOf(call, 1)});
    return call.quantityResult(countDays(first, last, basis).fraction());
}

template <bool effective>
bool convertRate(FLFunctionCall& call) {
    const double rate = call.quantity(0);
    const double periods = call.wholeQuantity(1);
    if (!requirePositive(call, 0)) return false;
    if (periods <= 0) return call.argumentOutOfRange(1);
    // A nominal 0.05 with 2 periods is 1.025 * 1.025 - 1 = 0.050625 effective, and the other
    // branch turns that back into 0.05.
    return call.quantityResult(effective ? std::pow(1 + rate / periods, periods) - 1
                                         : (std::pow(1 + rate, 1 / periods) - 1) * periods);
}

bool straightInterest(FLFunctionCall& call) {
    const double present = call.quantity(3);
    if (call.quantity(2) == 0) return call.argumentOutOfRange(2);
    // The interest is on the part not yet repaid, with the sign reversed: 12000 at 0.01 after 1 of
    // 12 periods gives (1000 - 12000) * 0.01 = -110.
    return call.quantityResult((present * call.quantity(1) / call.quantity(2) - present) * call.quantity(0));
}

// Converts prices whose decimals are fractions, such as 1.02 for one and two sixteenths, to decimal prices or
// back.
template <bool toDecimal>
bool fractionalPrice(FLFunctionCall& call) {
    const double price = call.quantity(0);
    const double fraction = call.wholeQuantity(1);
    if (fraction <= 0) return call.argumentOutOfRange(1);
    // Splitting the magnitude and restoring the sign at the end keeps `floor` from moving negative
    // prices away from zero.
    const double magnitude = std::abs(price);
    const double whole = std::floor(magnitude);
    // The power of ten that gives the numerator enough digits: 100 for sixteenths, 10 for eighths.
    // So 1.02 in sixteenths is 1 + 0.02 * 100 / 16 = 1.125.
    const double scale = std::pow(10, std::ceil(std::log10(fraction)));
    const double rest = magnitude - whole;
    return call.quantityResult(
        std::copysign(whole + (toDecimal ? rest * scale / fraction : rest * fraction / scale), price));
}

constexpr FunctionEntry discountTable[] = {
#define FUNCTION_FAMILY DISCOUNT_FUNCTIONS
#include "formula/builtin_functions/family_bodies.inc"
};

}  // namespace

std::span<const FunctionEntry> discountFunctions() {
    return discountTable;
}

}  // namespace varnock
