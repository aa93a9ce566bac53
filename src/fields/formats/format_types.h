// What the options of formats may say. The numbers are stored in reports and seen by hosts.
#pragma once

#include "platform/base/types.h"

namespace varnock {

enum class NegativeType : LONG { notNegative, leadingMinus, trailingMinus, bracketed };

// The unit that numbers are rounded to, 10 to the power of (type - 11).
enum class RoundingType : LONG {
    ofDecimalPlaces = 0,  // only asks for the rounding that the decimal places imply
    toTenBillionth = 1,
    toBillionth,
    toHundredMillionth,
    toTenMillionth,
    toMillionth,
    toHundredThousandth,
    toTenThousandth,
    toThousandth,
    toHundredth,
    toTenth,
    toUnit,
    toTen,
    toHundred,
    toThousand,
    toTenThousand,
    toHundredThousand,
    toMillion
};

enum class CurrencySymbolType : LONG { noSymbol, fixedSymbol, floatingSymbol };

enum class CurrencyPosition : LONG {
    leadingInsideNegative,   // $-5
    leadingOutsideNegative,  // -$5
    trailingInsideNegative,
    trailingOutsideNegative
};

enum class BooleanOutputType : LONG { trueOrFalse, tOrF, yesOrNo, yOrN, oneOrZero };

enum class DateWindowsDefaultType : LONG { longDate, shortDate, notUsed };
enum class DateOrder : LONG { yearMonthDay, dayMonthYear, monthDayYear };
enum class YearType : LONG { shortYear, longYear, noYear };
enum class MonthType : LONG { numeric, leadingZeroNumeric, shortMonth, longMonth, noMonth };
enum class DayType : LONG { numeric, leadingZeroNumeric, noDay };
enum class LeadingDayType : LONG { shortDay, longDay, noDay };
enum class LeadingDayPosition : LONG { leading, trailing };
enum class LeadingDayEnclosure : LONG {
    none,
    parentheses,
    fullwidthParentheses,
    brackets,
    fullwidthBrackets
};
enum class DateEraType : LONG { shortEra, longEra, noEra };
// The numbers by which locales name calendars.
enum class DateCalendarType : LONG {
    gregorian = 1,
    gregorianUS,
    japanese,
    taiwanese,
    korean,
    hijri,
    thai,
    hebrew,
    gregorianMEFrench,
    gregorianArabic,
    gregorianXlitEnglish,
    gregorianXlitFrench
};

enum class TimeBase : LONG { twelveHours, twentyFourHours };
enum class AmPmType : LONG { before, after };
// Hours, minutes and seconds.
enum class TimeElementType : LONG {
    twoDigits,
    blankForZero,  // " 5"
    none
};

enum class DateTimeOrder : LONG { dateThenTime, timeThenDate, dateOnly, timeOnly };

// Where a text stands in its box. By default numbers stand right and everything else left.
enum class QVAlignment : LONG { standard, left, centred, right, justified };

enum class LineSpacingType : LONG { multiple, exact };
enum class TextFormat : LONG { standard, rtf, html };

}  // namespace varnock
