// Arithmetic of numbers, dates and times as the formula language defines it. Numbers are engine numbers: they
// hold the value times 100.
#pragma once

#include "formula/value.h"
#include "foundation/errors/error_number.h"

namespace varnock {

// The operations of `computeBinary`.
enum class FLArithmetic { add = 3, subtract, multiply, divide, integerDivide, modulo, remainder, percent };

// Computes an operation with two numbers. Fails for a division by zero, and if the result isn't finite.
ErrorNumber computeBinary(FLArithmetic operation, double left, double right, double& result);
ErrorNumber computePower(double base, double exponent, double& result);

// Removes the rounding errors that calculations with decimal fractions leave: returns the nearest whole
// number if it has the same first 15 digits as `plain` or is within 1e-10 of it, and otherwise `plain`.
double wholeIfNear(double plain) noexcept;

// Round or truncate a number to `decimals` decimal places. Halves are rounded away from zero. `engineNumber`
// and the result are the numbers times 100.
double roundEngineNumber(double engineNumber, int decimals);
double truncateEngineNumber(double engineNumber, int decimals);
// Truncates a number to 32 bits. Numbers that don't fit become the nearest that does.
LONG toLongClamped(double plain) noexcept;

// Converts a number to an integer of 32 bits. False if it has a fraction or doesn't fit.
bool getWholeNumber(const FLValue& value, LONG& out);
LONG getRoundedInteger(const FLValue& value);

// Adds whole days to a date, or subtracts them if `sign` is -1. A null date stays null.
ErrorNumber addDays(const FLValue& date, const FLValue& days, int sign, FLValue& result);
ErrorNumber addSeconds(const FLValue& time, const FLValue& seconds, int sign, FLValue& result);
// Adds or subtracts days, which may have a fraction.
ErrorNumber addToDateTime(const FLValue& dateTime, const FLValue& days, int sign, FLValue& result);
double daysBetween(const FLValue& later, const FLValue& earlier);
double secondsBetween(const FLValue& later, const FLValue& earlier);
// Returns the days between two date-times with their fraction, as an engine number.
double dateTimeDaysBetween(const FLValue& later, const FLValue& earlier);
// Whether the day is in the years 1 to 9999.
bool isDateInRange(LONG day);
// Converts those bounds of a range that are dates to date-times. The range then includes the whole day of
// such a bound, or nothing of it.
FLValue dateRangeToDateTimes(const FLValue& range);

}  // namespace varnock
