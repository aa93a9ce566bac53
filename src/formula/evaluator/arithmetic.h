// Arithmetic of numbers, dates and times as the formula language defines it. Numbers are engine numbers: they
// hold the value times 100.
#pragma once

#include "formula/value.h"
#include "foundation/errors/error_number.h"

namespace varnock {

// Codes that library functions hand to `computeBinary`.
enum class FLArithmetic { add = 3, subtract, multiply, divide, integerDivide, modulo, remainder, percent };

// Division by zero and results that are no finite number are errors.
ErrorNumber computeBinary(FLArithmetic operation, double left, double right, double& result);
ErrorNumber computePower(double base, double exponent, double& result);

// Calculations with decimal fractions end a little beside the whole number that is meant. A number that has
// the same first 15 digits as the nearest whole one, or lies within 1e-10 of it, becomes that; any other
// stays.
double wholeIfNear(double plain) noexcept;

// To `decimals` places of the real value, halves away from zero; truncating cuts toward zero.
double roundEngineNumber(double engineNumber, int decimals);
double truncateEngineNumber(double engineNumber, int decimals);
// Toward zero and into 32 bits; what doesn't fit becomes the nearest that does.
LONG toLongClamped(double plain) noexcept;

// False when a number has a fraction or doesn't fit.
bool getWholeNumber(const FLValue& value, LONG& out);
LONG getRoundedInteger(const FLValue& value);

// Adds whole days, with `sign` -1 takes them away. A null date stays null.
ErrorNumber addDays(const FLValue& date, const FLValue& days, int sign, FLValue& result);
ErrorNumber addSeconds(const FLValue& time, const FLValue& seconds, int sign, FLValue& result);
// Days with a fraction.
ErrorNumber addToDateTime(const FLValue& dateTime, const FLValue& days, int sign, FLValue& result);
double daysBetween(const FLValue& later, const FLValue& earlier);
double secondsBetween(const FLValue& later, const FLValue& earlier);
// Days with a fraction, as an engine number.
double dateTimeDaysBetween(const FLValue& later, const FLValue& earlier);
// Year 1 to 9999.
bool isDateInRange(LONG day);
// Bounds that are dates become date-times, so that the range holds all of their day or nothing of it.
FLValue dateRangeToDateTimes(const FLValue& range);

}  // namespace varnock
