// The values of format options. The numbers are stored in reports and visible to hosts.
#pragma once

#include "platform/base/types.h"

namespace varnock {

enum class NegativeType : LONG { notNegative, leadingMinus, trailingMinus, bracketed };

// The unit that numbers are rounded to, 10 to the power of (type - 11).
enum class RoundingType : LONG {
    ofDecimalPlaces = 0,  // as many decimals as are shown; only for `setRoundingType`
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
// The calendars, numbered as in locale settings.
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
// How hours, minutes and seconds are written.
enum class TimeElementType : LONG {
    twoDigits,
    blankForZero,  // " 5"
    none
};

enum class DateTimeOrder : LONG { dateThenTime, timeThenDate, dateOnly, timeOnly };

// How a text is aligned in its object. `standard` aligns numbers to the right and all else to the left.
enum class QVAlignment : LONG { standard, left, centred, right, justified };

enum class LineSpacingType : LONG { multiple, exact };
enum class TextFormat : LONG { standard, rtf, html };

}  // namespace varnock
