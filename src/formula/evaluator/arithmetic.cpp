#include "formula/evaluator/arithmetic.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "formula/errors/evaluation_errors.h"
#include "formula/evaluator/comparison.h"
#include "foundation/dates/day_numbers.h"
#include "platform/base/decimal_sum.h"

namespace varnock {

namespace {

// All powers of ten that a double represents exactly.
constexpr double powersOfTen[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8,  1e9,  1e10, 1e11,
                                  1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};

bool isNear(double value, double meant) noexcept {
    return std::abs(value - meant) <= 1e-10 || compareNumbers(value, meant) == 0;
}

double toPlaces(double engineNumber, int decimals, bool rounds) {
    constexpr double maxDigits = 1e15;  // digits after the first 15 are ignored
    const double scale = powersOfTen[std::min(std::abs(decimals - 2), 22)];
    const double magnitude = std::abs(engineNumber);
    const double scaled = decimals > 2 ? magnitude * scale : magnitude / scale;
    if (!(scaled < maxDigits)) return engineNumber;
    double whole = std::trunc(wholeIfNear(scaled));
    const double half = whole + 0.5;
    if (rounds && (scaled >= half || isNear(scaled, half))) ++whole;
    return std::copysign(decimals > 2 ? whole / scale : whole * scale, engineNumber);
}

// Whether a value is a multiple of the divisor apart from a rounding error, with which `fmod` may return
// nearly the whole divisor instead of 0. False for two whole numbers, because they have no rounding errors.
bool isNearMultiple(double value, double divisor) noexcept {
    const double quotient = value / divisor;
    const bool isExact = value == std::trunc(value) && divisor == std::trunc(divisor);
    return !isExact && isNear(quotient, std::round(quotient));
}

// Converts an engine number to the plain number, which is 100 times smaller. Rounds the result if it is
// nearly whole, because large engine numbers aren't exact.
double plainIfWhole(double engineNumber) noexcept {
    return wholeIfNear(engineNumber / 100.0);
}

double remainderOf(double value, double divisor) noexcept {
    const double plainValue = plainIfWhole(value);
    const double plainDivisor = plainIfWhole(divisor);
    if (plainDivisor != 0 && plainValue == std::trunc(plainValue) &&
        plainDivisor == std::trunc(plainDivisor)) {
        return std::fmod(plainValue, plainDivisor) * 100.0;
    }
    return isNearMultiple(value, divisor) ? 0 : std::fmod(value, divisor);
}

constexpr LONG maxDays = 3659634;
// The seconds in a unit of an engine number, which stores days times 100.
constexpr double secondsPerUnit = secondsPerDay / 100.0;

double difference(LONG a, LONG b) {
    return static_cast<double>(std::int64_t{a} - b);
}

LONG intoDay(std::int64_t seconds) {
    const std::int64_t rest = seconds % secondsPerDay;
    return static_cast<LONG>(rest < 0 ? rest + secondsPerDay : rest);
}

}  // namespace

double wholeIfNear(double plain) noexcept {
    const double nearest = std::round(plain);
    return isNear(plain, nearest) ? nearest : plain;
}

double roundEngineNumber(double value, int decimals) {
    return toPlaces(value, decimals, true);
}

double truncateEngineNumber(double value, int decimals) {
    return toPlaces(value, decimals, false);
}

LONG toLongClamped(double plain) noexcept {
    constexpr double least = std::numeric_limits<LONG>::min();
    constexpr double greatest = std::numeric_limits<LONG>::max();
    if (!(plain > least)) return std::isnan(plain) ? 0 : std::numeric_limits<LONG>::min();
    return plain < greatest ? static_cast<LONG>(plain) : std::numeric_limits<LONG>::max();
}

ErrorNumber computeBinary(FLArithmetic operation, double left, double right, double& result) {
    if (operation == FLArithmetic::integerDivide || operation == FLArithmetic::modulo) {
        left = roundEngineNumber(left, 0);
        right = roundEngineNumber(right, 0);
    }
    if (operation >= FLArithmetic::divide && right == 0) return evaluationErrors::divisionByZero;
    switch (operation) {
        case FLArithmetic::add:
            result = sumOfDecimals(left, right);
            break;
        case FLArithmetic::subtract:
            result = sumOfDecimals(left, -right);
            break;
        case FLArithmetic::multiply:
            result = left * right / 100.0;
            break;
        case FLArithmetic::divide:
            result = 100.0 * left / right;
            break;
        case FLArithmetic::integerDivide:
            result = std::trunc(plainIfWhole(left) / plainIfWhole(right)) * 100.0;
            break;
        case FLArithmetic::modulo:
        case FLArithmetic::remainder:
            result = remainderOf(left, right);
            break;
        case FLArithmetic::percent:
            result = 100.0 * (100.0 * left) / right;
            break;
    }
    return std::isfinite(result) ? errors::none : evaluationErrors::numericOverflow;
}

ErrorNumber computePower(double base, double exponent, double& result) {
    result = std::pow(base / 100.0, exponent / 100.0) * 100.0;
    return std::isfinite(result) ? errors::none : evaluationErrors::numericOverflow;
}

bool getWholeNumber(const FLValue& value, LONG& out) {
    if (value.kind() == FLValueKind::integer) {
        out = value.integerValue();
        return true;
    }
    const double plain = wholeIfNear(value.engineNumber() / 100.0);
    out = toLongClamped(plain);
    return out == plain;
}

LONG getRoundedInteger(const FLValue& value) {
    if (value.kind() == FLValueKind::integer) return value.integerValue();
    return toLongClamped(roundEngineNumber(value.engineNumber(), 0) / 100.0);
}

bool isDateInRange(LONG day) {
    static const LONG first = makeDayNumber(1, 1, 1);
    static const LONG last = makeDayNumber(9999, 12, 31);
    return day >= first && day <= last;
}

ErrorNumber addDays(const FLValue& date, const FLValue& days, int sign, FLValue& result) {
    LONG count = 0;
    if (!getWholeNumber(days, count) || count < -maxDays || count > maxDays) {
        return evaluationErrors::daysOutOfRange;
    }
    const LONG day = date.day() == noDay ? noDay : date.day() + sign * count;
    if (day != noDay && !isDateInRange(day)) return evaluationErrors::dateOutOfRange;
    result = FLValue::date(day);
    return errors::none;
}

ErrorNumber addSeconds(const FLValue& time, const FLValue& seconds, int sign, FLValue& result) {
    LONG count = 0;
    if (!getWholeNumber(seconds, count)) return evaluationErrors::numericOverflow;
    const std::int64_t sum = time.seconds() + std::int64_t{sign} * count;
    result = FLValue::time(time.seconds() == noTime ? noTime : intoDay(sum));
    return errors::none;
}

ErrorNumber addToDateTime(const FLValue& dateTime, const FLValue& days, int sign, FLValue& result) {
    // Converts whole days and their fraction to seconds together, because the fraction alone isn't exact
    // enough to determine the second.
    const double duration = std::trunc(wholeIfNear(sign * days.engineNumber() * secondsPerUnit));
    if (!(std::abs(duration) <= double{maxDays} * secondsPerDay)) return evaluationErrors::dateOutOfRange;
    std::int64_t seconds = static_cast<std::int64_t>(duration);
    LONG day = dateTime.day();
    LONG time = dateTime.seconds();
    if (time != noTime) {
        seconds += time;
        time = intoDay(seconds);
        seconds -= time;
    }
    if (day != noDay) {
        day += static_cast<LONG>(seconds / secondsPerDay);
        if (!isDateInRange(day)) return evaluationErrors::dateOutOfRange;
    }
    result = FLValue::dateTime(day, time);
    return errors::none;
}

double daysBetween(const FLValue& later, const FLValue& earlier) {
    return later.day() == noDay || earlier.day() == noDay ? 0 : difference(later.day(), earlier.day());
}

double secondsBetween(const FLValue& later, const FLValue& earlier) {
    if (later.seconds() == noTime || earlier.seconds() == noTime) return 0;
    return intoDay(std::int64_t{later.seconds()} - earlier.seconds());
}

double dateTimeDaysBetween(const FLValue& later, const FLValue& earlier) {
    const bool comparable = (later.day() == noDay) == (earlier.day() == noDay) &&
                            (later.seconds() == noTime) == (earlier.seconds() == noTime);
    if (!comparable) return 0;
    const double seconds = difference(later.day(), earlier.day()) * secondsPerDay +
                           difference(later.seconds(), earlier.seconds());
    return seconds / secondsPerUnit;
}

FLValue dateRangeToDateTimes(const FLValue& range) {
    constexpr LONG dayStart = 0;
    constexpr LONG dayEnd = secondsPerDay - 1;
    FLRange days = range.asRange();
    if (days.lower.day() != days.upper.day()) orderRange(days);
    const auto timeOf = [&days](const FLValue& bound, BYTE missing, BYTE included, LONG outer, LONG inner) {
        if (bound.kind() == FLValueKind::dateTime) return bound.seconds();
        return days.flags & missing ? noTime : days.flags & included ? outer : inner;
    };
    const LONG lowerTime = timeOf(days.lower, rangeFlag::noLower, rangeFlag::lowerIncluded, dayStart, dayEnd);
    LONG upperTime = timeOf(days.upper, rangeFlag::noUpper, rangeFlag::upperIncluded, dayEnd, dayStart);
    // A range that excludes its only day must stay empty. Otherwise, its upper time would be before the lower
    // one, comparisons would swap them, and the range would include the day.
    if (days.lower.day() == days.upper.day()) upperTime = std::max(lowerTime, upperTime);
    FLValue result = FLValue::range(FLValue::dateTime(days.lower.day(), lowerTime),
                                    FLValue::dateTime(days.upper.day(), upperTime), days.flags);
    result.setSource(range.source());
    return result;
}

}  // namespace varnock
