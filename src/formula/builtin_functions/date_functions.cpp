/*
 * Implements the date and time functions of formulas: conversions, tests, names, arithmetic on
 * intervals, parts of dates and times, and the current moment. A function reads its arguments from
 * the `FLFunctionCall` and ends by giving that call a result or an error. In between, dates and
 * times are a day number and seconds since midnight, where `noDay` and `noTime` mark a missing
 * half, and much of the code decides what a missing half means. Shifting dates is left to
 * `moveByInterval`, and `dateFunctions` hands out the table of entries.
 */
#include <cmath>

#include "formula/builtin_functions/date_steps.h"
#include "formula/builtin_functions/function_table.h"
#include "formula/environment/formula_interface.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/evaluator/arithmetic.h"
#include "formula/evaluator/evaluator.h"
#include "formula/lexer/moment_text.h"
#include "foundation/dates/date_ranges.h"
#include "foundation/dates/day_numbers.h"
#include "platform/locale/locale_items.h"

namespace varnock {

namespace {

// Either half can be missing: a plain date has `noTime`, and a plain time has `noDay`.
struct Moment {
    LONG day = noDay;
    LONG seconds = noTime;
};

// Converts days since 30 December 1899 to a date and time. The fraction is the time of day, even in negative
// numbers: -1.25 is 29 December, 6:00.
bool momentOfNumber(double days, Moment& moment) {
    static const LONG dayZero = makeDayNumber(1899, 12, 30);
    constexpr double first = -657434;  // 1 January 100
    constexpr double last = 2958466;   // after 31 December 9999
    // The lower limit is a day further out because negative fractions point away from zero:
    // -657434.75 is still 1 January 100, 18:00. Written as a negation, the test also rejects NaN.
    if (!(days > first - 1 && days < last)) return false;
    const double whole = std::trunc(days);
    const double seconds = std::floor(std::abs(days - whole) * secondsPerDay + 0.5);
    // Rounding to seconds can reach a full day, which must carry over: 1.999999 is 86399.9 seconds
    // into 31 December 1899 and becomes 1 January 1900, 0:00.
    moment.day = dayZero + static_cast<LONG>(whole) + (seconds >= secondsPerDay ? 1 : 0);
    moment.seconds = seconds >= secondsPerDay ? 0 : static_cast<LONG>(seconds);
    return true;
}

// Reads text by the rules of the user's locale. If it can't be read, `moment` keeps its value.
bool momentOfText(const CString& text, Moment& moment, WantedMoment wanted = WantedMoment::any) {
    const std::optional<FLValue> read = readMomentText(text, userDefaultLocale, wanted);
    if (read) moment = {read->day(), read->seconds()};
    return read.has_value();
}

// Fills `parts` from three arguments in a row and stops at the first that fails. The callers
// choose the error, as it differs between dates and times.
bool wholeArguments(FLFunctionCall& call, LONG first, LONG (&parts)[3]) {
    for (LONG i = 0; i < 3; ++i) {
        if (!call.whole(first + i, parts[i])) return false;
    }
    return true;
}

ErrorNumber dayFromParts(const LONG (&parts)[3], bool hasTime, LONG& day) {
    const auto [year, month, dayOfMonth] = parts;
    day = noDay;
    // Three zeros without a time stand for an empty date, which is a success with `noDay`. With a
    // time, the year 0 is an error like other years out of range.
    if (year == 0 && month == 0 && dayOfMonth == 0 && !hasTime) return errors::none;
    if (year < 1 || year > 9999) return evaluationErrors::dateOutOfRange;
    if (month < 1 || month > 12) return evaluationErrors::monthOutOfRange;
    // The month must be checked before this, because it selects the month whose length is looked
    // up. 30 February is an error here, while `dateSerial` carries it over into March.
    if (dayOfMonth < 1 || dayOfMonth > daysInMonth(year, month - 1)) return evaluationErrors::dayOutOfRange;
    day = makeDayNumber(year, month, dayOfMonth);
    return errors::none;
}

// Accepts 0:00:00 to 23:59:59 and carries nothing over, unlike `timeSerial`. On an error,
// `seconds` keeps its value.
ErrorNumber timeFromParts(const LONG (&parts)[3], LONG& seconds) {
    if (parts[0] < 0 || parts[0] > 23) return evaluationErrors::hourOutOfRange;
    if (parts[1] < 0 || parts[1] > 59) return evaluationErrors::minuteOutOfRange;
    if (parts[2] < 0 || parts[2] > 59) return evaluationErrors::secondOutOfRange;
    seconds = makeTimeSeconds(parts[0], parts[1], parts[2]);
    return errors::none;
}

// Takes three parts or one value, and drops the time of day. A number is rounded to seconds first,
// so one within half a second of midnight gives the following day.
bool toDate(FLFunctionCall& call) {
    const FLValue& value = call.argument(0);
    Moment moment;
    if (call.count() >= 3) {
        LONG parts[3];
        if (!wholeArguments(call, 0, parts)) return call.fail(evaluationErrors::dateOutOfRange);
        if (ErrorNumber error = dayFromParts(parts, false, moment.day)) return call.fail(error);
    } else if (value.isNumeric()) {
        if (!momentOfNumber(call.quantity(0), moment)) return call.fail(evaluationErrors::dateOutOfRange);
    } else if (value.kind() == FLValueKind::string) {
        if (!momentOfText(value.text(), moment)) return call.fail(evaluationErrors::dateFormat);
    } else if (value.kind() == FLValueKind::dateTime || value.kind() == FLValueKind::date) {
        moment.day = value.day();
    } else {
        return call.fail(evaluationErrors::badCode);
    }
    return call.result(FLValue::date(moment.day));
}

bool toTime(FLFunctionCall& call) {
    const FLValue& value = call.argument(0);
    Moment moment;
    if (call.count() >= 3) {
        LONG parts[3];
        if (!wholeArguments(call, 0, parts)) return call.fail(evaluationErrors::numericOverflow);
        if (ErrorNumber error = timeFromParts(parts, moment.seconds)) return call.fail(error);
    } else if (value.isNumeric()) {
        const double days = call.quantity(0);
        // Only the fraction counts, so numbers far outside the range of dates work too: 5000000.5
        // is 12:00. What still fails is a number without a finite fraction, such as infinity.
        if (!momentOfNumber(days - std::trunc(days), moment)) return call.fail(evaluationErrors::timeFormat);
    } else if (value.kind() == FLValueKind::string) {
        if (!momentOfText(value.text(), moment, WantedMoment::time))
            return call.fail(evaluationErrors::timeFormat);
    } else if (value.kind() == FLValueKind::dateTime || value.kind() == FLValueKind::time) {
        moment.seconds = value.seconds();
    } else {
        return call.fail(evaluationErrors::badCode);
    }
    return call.result(FLValue::time(moment.seconds));
}

// Takes three parts of a date, six parts of a date and time, a date and a time, or one value. A
// date without a time gets midnight here, not `noTime`.
bool toDateTime(FLFunctionCall& call) {
    const FLValue& value = call.argument(0);
    Moment moment;
    if (call.count() >= 3) {
        LONG date[3];
        LONG time[3] = {};
        const bool hasTime = call.count() > 3;
        if (!wholeArguments(call, 0, date) || (hasTime && !wholeArguments(call, 3, time))) {
            return call.fail(evaluationErrors::dateOutOfRange);
        }
        // The time has to come first, because the check of the date depends on it: six zeros give
        // an empty date at midnight, but 0, 0, 0, 5, 0, 0 is an error.
        if (ErrorNumber error = timeFromParts(time, moment.seconds)) return call.fail(error);
        if (ErrorNumber error = dayFromParts(date, moment.seconds != 0, moment.day)) return call.fail(error);
    } else if (call.count() == 2) {
        moment = {value.day(), call.argument(1).seconds()};
    } else if (value.isNumeric()) {
        if (!momentOfNumber(call.quantity(0), moment)) return call.fail(evaluationErrors::dateOutOfRange);
    } else if (value.kind() == FLValueKind::string) {
        if (!momentOfText(value.text(), moment)) return call.fail(evaluationErrors::dateTimeFormat);
    } else if (value.kind() == FLValueKind::date) {
        moment = {value.day(), 0};
    } else if (value.kind() == FLValueKind::dateTime) {
        moment = {value.day(), value.seconds()};
    } else {
        return call.fail(evaluationErrors::badCode);
    }
    return call.result(FLValue::dateTime(moment.day, moment.seconds));
}

// Tells whether `toTime` or the other conversions could read the value. Unreadable text and
// numbers out of range give false, while kinds that can't hold a moment at all are an error.
template <bool timeOnly>
bool isMoment(FLFunctionCall& call) {
    const FLValue& value = call.argument(0);
    Moment moment;
    if (value.kind() == FLValueKind::number) {
        const double days = call.quantity(0);
        return call.result(
            FLValue::boolean(momentOfNumber(timeOnly ? days - std::trunc(days) : days, moment)));
    }
    if (value.kind() == FLValueKind::string) {
        const auto wanted = timeOnly ? WantedMoment::time : WantedMoment::any;
        return call.result(FLValue::boolean(momentOfText(value.text(), moment, wanted)));
    }
    // Relies on the kinds of moments being next to each other in `FLValueKind`. They all count,
    // even a plain date when `timeOnly` is set.
    const bool isOne = value.kind() >= FLValueKind::date && value.kind() <= FLValueKind::dateTime;
    return isOne ? call.result(FLValue::boolean(true)) : call.fail(evaluationErrors::badCode);
}

// Reads the first day of the week. 1 is Sunday, and 0 means the first day in the user's locale.
bool readFirstDay(FLFunctionCall& call, LONG index, LONG& first) {
    first = 1;
    if (!call.has(index)) return true;
    if (!call.whole(index, first) || first < 0 || first > 7) return call.argumentOutOfRange(index);
    if (first == 0) {
        const CString& item = localeItem(userDefaultLocale, locale_item::firstDayOfWeek);
        if (item.empty()) return call.argumentOutOfRange(index);
        // The locale counts from Monday as 0 to Sunday as 6, but here Sunday is 1: "0" becomes 2,
        // "5" becomes 7, and "6" wraps around to 1.
        const LONG fromMonday = item[0] - u'0';
        first = fromMonday == 6 ? 1 : fromMonday + 2;
    }
    return true;
}

enum class FirstWeek { withFirstDay = 1, withFourDays, whole };

// Without the argument, the week with 1 January is the first. 0 asks for the locale's rule.
bool readFirstWeek(FLFunctionCall& call, LONG index, FirstWeek& rule) {
    LONG number = 1;
    if (call.has(index) && (!call.whole(index, number) || number < 0 || number > 3)) {
        return call.argumentOutOfRange(index);
    }
    if (number == 0) {
        const CString& item = localeItem(userDefaultLocale, locale_item::firstWeekOfYear);
        // The locale numbers the rules differently: its "1" is the first whole week, and its "2"
        // the first week with four days. The result is 1 to 3, so the cast below gives a valid
        // rule.
        number = item == u"1" ? 3 : item == u"2" ? 2 : 1;
    }
    rule = static_cast<FirstWeek>(number);
    return true;
}

// Returns 0 for the first day of the week to 6 for its last. Adding 7 keeps the remainder from
// being negative: weekday 1 in a week from day 2 is (1 - 2 + 7) % 7 = 6.
constexpr LONG placeInWeek(LONG day, LONG first) {
    return (weekdayOf(day) - first + 7) % 7;
}

bool monthName(FLFunctionCall& call) {
    LONG month = 0;
    if (!call.whole(0, month) || month < 1 || month > 12) return call.fail(evaluationErrors::monthOutOfRange);
    const bool isShort = call.has(1) && call.truth(1);
    const DWORD names = isShort ? locale_item::shortMonthNames : locale_item::monthNames;
    return call.textResult(localeItem(userDefaultLocale, names + static_cast<DWORD>(month - 1)));
}

// The number is a place in a week that begins with `first`, not a fixed weekday. With `first` 1,
// day 1 gives 6, Sunday; with `first` 2, it gives 0, Monday.
bool weekdayName(FLFunctionCall& call) {
    LONG weekday = 0;
    LONG first = 1;
    if (!call.whole(0, weekday) || weekday < 1 || weekday > 7) return call.argumentOutOfRange(0);
    if (!readFirstDay(call, 2, first)) return false;
    const bool isShort = call.has(1) && call.truth(1);
    const DWORD names = isShort ? locale_item::shortDayNames : locale_item::dayNames;
    // The locale's names begin with Monday.
    const LONG fromMonday = (weekday + first - 2 + 6) % 7;
    return call.textResult(localeItem(userDefaultLocale, names + static_cast<DWORD>(fromMonday)));
}

bool dateAdd(FLFunctionCall& call) {
    DateInterval interval{};
    if (!parseInterval(call.text(0), interval)) return call.argumentOutOfRange(0);
    // Works on copies of both halves. A date without a time keeps `noTime` in the result, whatever
    // the interval.
    LONG day = call.argument(2).day();
    LONG seconds = call.argument(2).seconds();
    if (ErrorNumber error = moveByInterval(interval, call.quantity(1), day, seconds)) return call.fail(error);
    return call.result(FLValue::dateTime(day, seconds));
}

// Counts quarters from 0, so callers that show the number add 1.
LONG quarterOf(const DateParts& date) {
    return (date.month - 1) / 3;
}

// Counts the boundaries crossed, not the full intervals passed: 31 December to 1 January is one
// year, one quarter and one month. Only `weekday` counts full spans, of seven days.
bool dateDiff(FLFunctionCall& call) {
    LONG firstDay = 1;
    DateInterval interval{};
    if (!readFirstDay(call, 3, firstDay)) return false;
    if (!parseInterval(call.text(0), interval)) return call.argumentOutOfRange(0);
    const Moment from{call.argument(1).day(), call.argument(1).seconds()};
    const Moment to{call.argument(2).day(), call.argument(2).seconds()};
    const bool lacksDay = from.day == noDay || to.day == noDay;
    // Dates can't be compared if one is missing. Two plain times still can for hours, minutes and
    // seconds; both days are `noDay` then, so `days` is 0 below.
    if (lacksDay && (isDateInterval(interval) || from.day != to.day)) return call.quantityResult(0);
    const double days = double(to.day) - from.day;
    if (isDateInterval(interval)) {
        const DateParts a = splitDayNumber(from.day);
        const DateParts b = splitDayNumber(to.day);
        const double years = b.year - a.year;
        switch (interval) {
            case DateInterval::year:
                return call.quantityResult(years);
            case DateInterval::quarter:
                return call.quantityResult(4 * years + quarterOf(b) - quarterOf(a));
            case DateInterval::month:
                return call.quantityResult(12 * years + b.month - a.month);
            case DateInterval::weekday:
                return call.quantityResult(std::trunc(days / 7));
            case DateInterval::week:
                // Moves both dates to the start of their weeks, so the difference is a multiple of
                // 7. Saturday to Sunday, in weeks from Sunday, is (1 - 0 + 6) / 7 = 1.
                return call.quantityResult(
                    (days - placeInWeek(to.day, firstDay) + placeInWeek(from.day, firstDay)) / 7);
            default:
                return call.quantityResult(days);
        }
    }
    if ((from.seconds == noTime) != (to.seconds == noTime)) return call.quantityResult(0);
    const LONG unit = interval == DateInterval::hour ? 3600 : interval == DateInterval::minute ? 60 : 1;
    const double whole = days * (secondsPerDay / unit);
    const bool hasTimes = from.seconds != noTime;
    // Each time is divided on its own to count boundaries: 9:59 to 10:00 is 10 - 9 = 1 hour,
    // though only a minute passes.
    return call.quantityResult(hasTimes ? whole + to.seconds / unit - from.seconds / unit : whole);
}

// Returns the number of a day's week. The first days of a year may belong to the last week of the year
// before, but the last days always belong to their own year.
LONG weekOfYear(LONG day, LONG firstDay, FirstWeek rule) {
    for (LONG year = splitDayNumber(day).year;; --year) {
        const LONG newYear = makeDayNumber(year, 1, 1);
        // Days from 1 January to the end of its week, both included, so 1 to 7.
        const LONG untilWeekEnd = (firstDay - weekdayOf(newYear) + 6) % 7 + 1;
        const bool countsFirst =
            rule == FirstWeek::withFirstDay || (rule == FirstWeek::withFourDays && untilWeekEnd > 3);
        // The first week starts on or before 1 January if its week counts, or else at the next
        // start of a week. The remainder turns 7 into 0, since a week that begins on 1 January is
        // whole and needs no skipping.
        const LONG start = countsFirst ? newYear + untilWeekEnd - 7 : newYear + untilWeekEnd % 7;
        // A day before `start` gives 0, and the loop tries the year before. With weeks from Monday
        // and four days needed, Sunday, 1 January 2023 gives 0 for 2023, then (363 + 7) / 7 = 52
        // for 2022.
        const LONG week = (day - start + 7) / 7;
        if (week > 0 || year <= 1) return week;
    }
}

bool datePart(FLFunctionCall& call) {
    LONG firstDay = 1;
    FirstWeek rule{};
    DateInterval interval{};
    if (!readFirstDay(call, 2, firstDay) || !readFirstWeek(call, 3, rule)) return false;
    if (!parseInterval(call.text(0), interval)) return call.argumentOutOfRange(0);
    const LONG day = call.argument(1).day();
    const LONG seconds = call.argument(1).seconds();
    // A part of a missing half is 0, which also keeps `noDay` out of the calculations below.
    if (isDateInterval(interval) ? day == noDay : seconds == noTime) return call.quantityResult(0);
    // Time intervals don't use `parts`, so they split day 0 in place of a day that may be missing.
    const DateParts parts = splitDayNumber(isDateInterval(interval) ? day : 0);
    switch (interval) {
        case DateInterval::year:
            return call.quantityResult(parts.year);
        case DateInterval::quarter:
            return call.quantityResult(quarterOf(parts) + 1);
        case DateInterval::month:
            return call.quantityResult(parts.month);
        case DateInterval::dayOfYear:
            return call.quantityResult(day - makeDayNumber(parts.year, 1, 1) + 1);
        case DateInterval::day:
            return call.quantityResult(parts.day);
        case DateInterval::weekday:
            return call.quantityResult(placeInWeek(day, firstDay) + 1);
        case DateInterval::week:
            return call.quantityResult(weekOfYear(day, firstDay, rule));
        case DateInterval::hour:
            return call.quantityResult(seconds / 3600);
        case DateInterval::minute:
            return call.quantityResult(seconds / 60 % 60);
        default:
            return call.quantityResult(seconds % 60);
    }
}

// The month and day may be out of range and carry over: 2024, 14, 1 is 1 February 2025, and 2024,
// 3, 0 is 29 February 2024. Only the year must be valid by itself.
bool dateSerial(FLFunctionCall& call) {
    const auto part = [&](LONG index) { return std::trunc(wholeIfNear(call.quantity(index))); };
    const double year = part(0);
    if (!(year >= 1 && year <= 9999)) return call.fail(evaluationErrors::dateOutOfRange);
    LONG day = makeDayNumber(static_cast<LONG>(year), 1, 1);
    LONG noSeconds = noTime;
    // Months go first, while the day is still the 1st. No month is too short for it, so nothing is
    // cut off before the days are added.
    ErrorNumber error = moveByInterval(DateInterval::month, part(1) - 1, day, noSeconds);
    if (!error) error = moveByInterval(DateInterval::day, part(2) - 1, day, noSeconds);
    return error ? call.fail(error) : call.result(FLValue::date(day));
}

// Adds the parts to midnight. Without a date, whole days are dropped: 25 hours give 1:00, and -1
// minute gives 23:59.
bool timeSerial(FLFunctionCall& call) {
    LONG noDate = noDay;
    LONG seconds = 0;
    const DateInterval units[] = {DateInterval::hour, DateInterval::minute, DateInterval::second};
    for (LONG i = 0; i < 3; ++i) {
        if (ErrorNumber error = moveByInterval(units[i], call.quantity(i), noDate, seconds))
            return call.fail(error);
    }
    return call.result(FLValue::time(seconds));
}

bool timer(FLFunctionCall& call) {
    return call.quantityResult(call.evaluator().environment().getNow());
}
bool currentTime(FLFunctionCall& call) {
    return call.result(FLValue::time(call.evaluator().environment().getNow()));
}
bool currentDate(FLFunctionCall& call) {
    return call.result(FLValue::date(call.evaluator().environment().getToday()));
}
bool currentDateTime(FLFunctionCall& call) {
    FLFormulaInterface& environment = call.evaluator().environment();
    return call.result(FLValue::dateTime(environment.getToday(), environment.getNow()));
}

// Divides down to the unit and removes the larger ones. With 60 and 60, 12:34:56 is 45296 seconds,
// 754 minutes, and so 34. A missing time gives 0.
template <LONG unit, LONG most>
bool partOfTime(FLFunctionCall& call) {
    const LONG seconds = call.argument(0).seconds();
    return call.quantityResult(seconds == noTime ? 0 : seconds / unit % most);
}

template <LONG DateParts::*part>
bool partOfDate(FLFunctionCall& call) {
    const LONG day = call.argument(0).day();
    return call.quantityResult(day == noDay ? 0 : splitDayNumber(day).*part);
}

// Returns 1 to 7, counted from the chosen first day, which leaves 0 for a missing date.
bool dayOfWeek(FLFunctionCall& call) {
    LONG first = 1;
    if (!readFirstDay(call, 1, first)) return false;
    const LONG day = call.argument(0).day();
    return call.quantityResult(day == noDay ? 0 : placeInWeek(day, first) + 1);
}

// The ids from `WeekToDateFromSun` on are in the order of `DateRange`, so the id gives the range.
bool dateRange(FLFunctionCall& call) {
    const LONG today = call.evaluator().environment().getToday();
    const DayRange range =
        dayRangeFrom(static_cast<DateRange>(call.id() - functionIds::WeekToDateFromSun), today);
    // The range is closed, so both its first and its last day belong to it.
    return call.result(
        FLValue::range(FLValue::date(range.first), FLValue::date(range.last), rangeFlag::closed));
}

// The entries come from the included file, which expands for the family named in
// `FUNCTION_FAMILY`.
constexpr FunctionEntry dateTable[] = {
#define FUNCTION_FAMILY DATE_FUNCTIONS
#include "formula/builtin_functions/family_bodies.inc"
};

}  // namespace

// The table lives as long as the program, so the span stays valid.
std::span<const FunctionEntry> dateFunctions() {
    return dateTable;
}

}  // namespace varnock
