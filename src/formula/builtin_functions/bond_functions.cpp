// Functions for securities with periodic coupons.
#include <cmath>

#include "formula/builtin_functions/financial_calls.h"
#include "formula/builtin_functions/function_table.h"

namespace varnock {

namespace {

using Part = CouponSchedule::Part;
using Place = CouponSchedule::Place;

// Returns v + v^2 + ... + v^count for v = 1 / growth.
double discountedSum(double growth, double count) {
    // At growth 1 the closed form would divide zero by zero.
    if (growth == 1) return count;
    const double v = 1 / growth;
    // Sums v^0 to v^count and takes away the leading 1. Growth 1.05 and count 2 give 0.952 + 0.907
    // = 1.859.
    return (1 - std::pow(v, count + 1)) / (1 - v) - 1;
}

enum class CouponDays { sinceLast, untilNext, inPeriod };

// Counts days between settlement and the coupon dates around it, on a schedule anchored at
// argument 1. The next date must be found first, because the previous one is derived from it.
template <CouponDays wanted>
bool couponDays(FLFunctionCall& call) {
    int frequency = 0;
    DayCountBasis basis{};
    if (!requireEarlier(call, 0, 1) || !readFrequency(call, 2, frequency) || !readBasis(call, 3, basis))
        return false;
    const LONG settlement = dayOf(call, 0);
    const CouponSchedule schedule(dayOf(call, 1), frequency);
    LONG next = 0;
    LONG last = 0;
    if (!schedule.next(settlement, next) || !schedule.previous(next, last)) return call.argumentOutOfRange(2);
    if (wanted == CouponDays::sinceLast) return call.quantityResult(countDays(last, settlement, basis).days);
    if (wanted == CouponDays::inPeriod) {
        // Only actual/actual uses the real length of the period. The other bases give an equal
        // share of their year.
        const DayCount period = countDays(last, next, basis);
        return call.quantityResult(basis == DayCountBasis::actualActual ? period.days
                                                                        : period.yearLength / frequency);
    }
    // Under US 30/360 the elapsed days and the rest add up to 360 / frequency: two coupons a year
    // and 50 elapsed days leave 180 - 50 = 130.
    const double rest = basis == DayCountBasis::us30360
                            ? 360.0 / frequency - countDays(last, settlement, basis).days
                            : countDays(settlement, next, basis).days;
    return call.quantityResult(rest);
}

enum class CouponQuestion { next, previous, count };

template <CouponQuestion question>
bool couponDate(FLFunctionCall& call) {
    int frequency = 0;
    if (!requireEarlier(call, 0, 1) || !readFrequency(call, 2, frequency)) return false;
    const CouponSchedule schedule(dayOf(call, 1), frequency);
    LONG coupon = 0;
    if (!schedule.next(dayOf(call, 0), coupon)) return call.argumentOutOfRange(2);
    if (question == CouponQuestion::count) return call.quantityResult(schedule.countUntilAnchor(coupon));
    if (question == CouponQuestion::previous && !schedule.previous(coupon, coupon))
        return call.argumentOutOfRange(2);
    return call.result(FLValue::date(coupon));
}

bool accruedInterest(FLFunctionCall& call) {
    int frequency = 0;
    DayCountBasis basis{};
    if (!requireEarlier(call, 0, 2) || !requirePositive(call, 3) || !requirePositive(call, 4) ||
        !readFrequency(call, 5, frequency) || !readBasis(call, 6, basis)) {
        return false;
    }
    const CouponSchedule schedule(dayOf(call, 1), frequency);
    Place issue;
    Place settlement;
    // The accrual begins with the remaining part of the period of issue and ends with the elapsed
    // part of the period of settlement, so the two dates are placed differently.
    if (!schedule.locate(dayOf(call, 0), basis, Part::remaining, issue) ||
        !schedule.locate(dayOf(call, 2), basis, Part::elapsed, settlement)) {
        return call.argumentOutOfRange(5);
    }
    // Adds both end parts and the whole periods between them. Issue with 3 coupons to come and 0.4
    // remaining, and settlement with 1 coupon to come and 0.25 elapsed, give 0.4 + 1 + 0.25 =
    // 1.65.
    double periods = issue.coupons + settlement.fraction + issue.fraction - settlement.coupons - 1;
    // Within a single period, except under actual/actual, counts the days from issue to settlement
    // directly instead of combining two parts.
    if (issue.coupons == settlement.coupons && basis != DayCountBasis::actualActual) {
        periods = countDays(dayOf(call, 0), dayOf(call, 2), basis).fraction() * frequency;
    }
    return call.quantityResult(call.quantity(4) * call.quantity(3) / frequency * periods);
}

// A bond with regular coupon periods, on the day on which the buyer pays for it.
struct Bond {
    double coupon = 0;  // rate per period
    double redemption = 100;
    int frequency = 1;
    Place place;  // elapsed part of the current coupon period, and number of coupons to come

    // Leaves out the accrued interest. The k-th coupon is paid k - fraction periods from now, so
    // growth^fraction corrects the whole powers in discountedSum. With coupon 0.03, frequency 2,
    // yield 0.06, two coupons to come and fraction 0, redemption and coupons give 94.26 + 5.74 =
    // 100.
    double price(double yield) const {
        const double growth = 1 + yield / frequency;
        const double coupons =
            100 * coupon * std::pow(growth, place.fraction) * discountedSum(growth, place.coupons);
        return redemption / std::pow(growth, place.coupons - place.fraction) + coupons -
               100 * coupon * place.fraction;
    }
    double remaining() const { return 1 - place.fraction; }
};

// Returns the yield at which the search begins: an estimate, or `rate` if the price is too far from the
// redemption for one.
double firstGuess(double years, double rate, double price, double redemption) {
    const double estimate = (years * rate * 100 - price + redemption) /
                            (100 * years + (0.5 * years + 0.25) * (price - redemption));
    // An infinite or undefined estimate, from a divisor of zero, fails this comparison too and
    // gives `rate`.
    return std::abs(estimate) < 1 ? estimate : rate;
}

// Returns the years from settlement to maturity, by which callers divide. With months of 30 days, no time
// passes from the 30th to the 31st: uses calendar days then.
double yearsLeft(const FLFunctionCall& call, double periods, int frequency) {
    const bool isOver = std::abs(periods) < 1e-9;
    return isOver ? (dayOf(call, 1) - dayOf(call, 0)) / 360.0 : periods / frequency;
}

// Computes the price from the yield or the reverse; argument 3 is the one that is given. With
// several coupons to come the yield needs a root search. In the last period simple interest
// applies, and both directions are closed formulas.
template <bool yieldWanted>
bool regularBond(FLFunctionCall& call) {
    Bond bond;
    DayCountBasis basis{};
    if (!requireEarlier(call, 0, 1) || !requireNotNegative(call, 2)) return false;
    if (!(yieldWanted ? requirePositive(call, 3) : requireNotNegative(call, 3) && requirePositive(call, 4)) ||
        !readFrequency(call, 5, bond.frequency) || !readBasis(call, 6, basis)) {
        return false;
    }
    bond.coupon = call.quantity(2) / bond.frequency;
    bond.redemption = call.quantity(4);
    if (!CouponSchedule(dayOf(call, 1), bond.frequency)
             .locate(dayOf(call, 0), basis, Part::elapsed, bond.place)) {
        return call.argumentOutOfRange(5);
    }
    const double given = call.quantity(3);
    // Accrued interest and repayment are held per 1 of face value, not per 100, so prices are
    // scaled by 100 where they meet.
    const double accrued = bond.place.fraction * bond.coupon;
    const double repaid = bond.redemption / 100 + bond.coupon;
    const bool isLastPeriod = bond.place.coupons == 1;
    if (!yieldWanted) {
        if (!isLastPeriod) return call.quantityResult(bond.price(given));
        // With half of a semiannual period left, rate and yield 0.06 and redemption 100, this is
        // 1.03 / 1.015 - 0.015 = 0.99978, a price of 99.978.
        return call.quantityResult((repaid / (1 + bond.remaining() * given / bond.frequency) - accrued) *
                                   100);
    }
    if (isLastPeriod) {
        const double paid = accrued + given / 100;
        return call.quantityResult((repaid - paid) / paid /
                                   yearsLeft(call, bond.remaining(), bond.frequency));
    }
    const double years = (dayOf(call, 1) - dayOf(call, 0)) / 365.0;
    // At a yield of -frequency growth is 0 and the price would divide by it, so the solver is
    // given this value with the function. The years above only serve the first guess.
    return answerRoot(
        call, FLRootSolver([&](double yield) { return given - bond.price(yield); }, -bond.frequency),
        firstGuess(years, call.quantity(2), given, bond.redemption), evaluationErrors::numericMethodFailed);
}

// Averages the times of the payments, weighted by their present values, for a redemption of 100.
// The modified form divides the result by growth.
template <bool modified>
bool duration(FLFunctionCall& call) {
    int frequency = 0;
    DayCountBasis basis{};
    if (!requireEarlier(call, 0, 1) || !requireNotNegative(call, 2) || !requireNotNegative(call, 3) ||
        !readFrequency(call, 4, frequency) || !readBasis(call, 5, basis)) {
        return false;
    }
    Place place;
    if (!CouponSchedule(dayOf(call, 1), frequency).locate(dayOf(call, 0), basis, Part::elapsed, place)) {
        return call.argumentOutOfRange(4);
    }
    const double coupon = call.quantity(2) * 100 / frequency;
    const double growth = 1 + call.quantity(3) / frequency;
    const double count = place.coupons;
    const double remaining = 1 - place.fraction;
    const double elapsedGrowth = std::pow(growth, place.fraction);
    const double coupons = elapsedGrowth * coupon * discountedSum(growth, count);
    // Computes v + 2 v^2 + ... + count v^count for v = 1 / growth in a loop, because the closed form fails
    // for the smallest yields.
    double weighted = 0;
    double discount = 1;
    // `discount` is divided first, so it equals v^i when it is multiplied by i. Growth 1.05 and
    // two coupons give 0.952 + 1.814 = 2.766.
    for (LONG i = 1; i <= place.coupons; ++i) weighted += i * (discount /= growth);
    const double redemption = 100 / std::pow(growth, count - 1 + remaining);
    // Payment i falls i + remaining - 1 periods after settlement. The part remaining - 1 is the
    // same for each coupon and multiplies their sum, while `weighted` holds the part i. The last
    // division turns periods into years.
    const double years = ((remaining - 1) * coupons + (count + remaining - 1) * redemption +
                          elapsedGrowth * coupon * weighted) /
                         (redemption + coupons) / frequency;
    return call.quantityResult(modified ? years / growth : years);
}

// Computes the price or yield of a bond whose first period is longer or shorter than the others.
template <bool yieldWanted>
bool oddFirstPeriod(FLFunctionCall& call) {
    int frequency = 0;
    DayCountBasis basis{};
    if (!requireEarlier(call, 2, 0) || !requireEarlier(call, 0, 3) || !requireEarlier(call, 3, 1) ||
        !requireNotNegative(call, 4) || !requireNotNegative(call, 5) || !requirePositive(call, 6) ||
        !readFrequency(call, 7, frequency) || !readBasis(call, 8, basis)) {
        return false;
    }
    const LONG firstCoupon = dayOf(call, 3);
    Place regular;
    Place issue;
    Place settlement;
    const CouponSchedule odd(firstCoupon, frequency);
    // The schedule anchored at maturity counts the regular coupons after the first one. The
    // schedule anchored at the first coupon measures back to issue and settlement.
    if (!CouponSchedule(dayOf(call, 1), frequency).locate(firstCoupon, basis, Part::elapsed, regular) ||
        !odd.locate(dayOf(call, 2), basis, Part::remaining, issue) ||
        !odd.locate(dayOf(call, 0), basis, Part::remaining, settlement)) {
        return call.argumentOutOfRange(7);
    }
    // The first coupon has to fall on an end of a period counted back from maturity, otherwise the
    // later periods wouldn't be regular.
    if (regular.fraction != 0 && regular.fraction != 1) return call.argumentOutOfRange(3);

    const double redemption = call.quantity(6);
    const double rate = call.quantity(4) / frequency;
    const double coupons = regular.coupons + 1;
    const double untilFirst = settlement.coupons - 1 + settlement.fraction;
    const double firstPeriods = issue.coupons - 1 + issue.fraction;
    // Equals firstPeriods - untilFirst, the periods from issue to settlement. Issue at 2 coupons
    // and 0.5, and settlement at 1 and 0.25, give 1.5 - 0.25 = 1.25.
    const double accrued = issue.fraction - settlement.fraction + issue.coupons - settlement.coupons;
    // Exponents are periods from settlement. With untilFirst 0.25 and 3 coupons, payments fall at
    // 0.25, 1.25 and 2.25, the redemption at 2.25 too. The first coupon is scaled by firstPeriods,
    // the length of its odd period.
    const auto price = [=](double yield) {
        const double growth = 1 + yield / frequency;
        // The value of the coupons after the first one.
        const double others =
            std::pow(growth, 1 - untilFirst) * (discountedSum(growth, coupons) - 1 / growth);
        return redemption / std::pow(growth, untilFirst + coupons - 1) +
               100 * rate * (firstPeriods / std::pow(growth, untilFirst) + others - accrued);
    };
    const double given = call.quantity(5);
    if (!yieldWanted) return call.quantityResult(price(given));
    const double years = (dayOf(call, 1) - dayOf(call, 0)) / 365.25;
    return answerRoot(call, FLRootSolver([&](double yield) { return given - price(yield); }, -frequency),
                      firstGuess(years, call.quantity(4), given, redemption),
                      evaluationErrors::numericMethodFailed);
}

template <bool yieldWanted>
bool oddLastPeriod(FLFunctionCall& call) {
    int frequency = 0;
    DayCountBasis basis{};
    if (!requireEarlier(call, 2, 0) || !requireEarlier(call, 0, 1) || !requireNotNegative(call, 3) ||
        !requireNotNegative(call, 4) || !requirePositive(call, 5) || !readFrequency(call, 6, frequency) ||
        !readBasis(call, 7, basis)) {
        return false;
    }
    const bool counts30 = basis == DayCountBasis::us30360 || basis == DayCountBasis::european30360;
    // Bases without months of 30 days are all measured as actual/actual from here on.
    if (!counts30) basis = DayCountBasis::actualActual;
    // Both other dates lie after this anchor, where `coupons` is 0 in the first period and -1 in
    // the next. Elapsed part minus `coupons` is therefore the number of periods since the anchor.
    const CouponSchedule schedule(dayOf(call, 2), frequency);
    Place settlement;
    Place maturity;
    if (!schedule.locate(dayOf(call, 0), basis, Part::elapsed, settlement) ||
        !schedule.locate(dayOf(call, 1), basis, counts30 ? Part::remaining : Part::elapsed, maturity)) {
        return call.argumentOutOfRange(6);
    }
    const double elapsed = counts30 ? 1 - maturity.fraction : maturity.fraction;
    // Settlement 0.3 periods after the anchor and maturity 1.2 periods after it (coupons -1,
    // elapsed 0.2) give 0 + 1 - 1 + 0.2 + 0.7 = 0.9.
    const double untilMaturity =
        settlement.coupons - maturity.coupons - 1 + elapsed + (1 - settlement.fraction);
    const double rate = 100 * call.quantity(3) / frequency;
    const double accrued = rate * (settlement.fraction - settlement.coupons);
    const double repaid = call.quantity(5) + rate * (elapsed - maturity.coupons);
    const double given = call.quantity(4);
    if (yieldWanted)
        return call.quantityResult((repaid / (accrued + given) - 1) /
                                   yearsLeft(call, untilMaturity, frequency));
    // Discounts once with simple interest, because all interest since the anchor is part of
    // `repaid`. The yield above is the same equation solved the other way.
    return call.quantityResult(repaid / (1 + untilMaturity * given / frequency) - accrued);
}

// FUNCTION_FAMILY selects the rows that the included text makes. The include follows the
// functions, because they must be declared before a row can refer to them.
constexpr FunctionEntry bondTable[] = {
#define FUNCTION_FAMILY BOND_FUNCTIONS
#include "formula/builtin_functions/family_bodies.inc"
};

}  // namespace

std::span<const FunctionEntry> bondFunctions() {
    return bondTable;
}

}  // namespace varnock
