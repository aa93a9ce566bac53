/*
 * Reads the names of intervals and moves dates and times by them. `moveByInterval` turns years and
 * quarters into months for `moveByMonths`, adds weeks and days directly, and carries hours,
 * minutes and seconds over into the day. The sums are done in doubles and checked before they
 * become `LONG` again, so huge counts end as an error.
 */
#include "formula/builtin_functions/date_steps.h"

#include <algorithm>
#include <cmath>

#include "formula/errors/evaluation_errors.h"
#include "formula/evaluator/arithmetic.h"
#include "formula/lexer/word_table.h"
#include "foundation/dates/day_numbers.h"

namespace varnock {

namespace {

// The limit for counts. No date can move this far, so larger counts are out of range anyway.
constexpr double furthest = 1e12;

ErrorNumber finish(double day, LONG& result) {
    // The size is checked first, because casting a double that doesn't fit a `LONG` is undefined.
    // The negation also catches NaN.
    if (!(std::abs(day) < 1e9) || !isDateInRange(static_cast<LONG>(day)))
        return evaluationErrors::dateOutOfRange;
    result = static_cast<LONG>(day);
    return errors::none;
}

}  // namespace

bool parseInterval(TextView text, DateInterval& interval) {
    // The numbers are cast to `DateInterval`, so they must follow its order.
    static constexpr WordEntry words[] = {{u"yyyy", 0}, {u"q", 1},  {u"m", 2}, {u"y", 3}, {u"d", 4},
                                          {u"w", 5},    {u"ww", 6}, {u"h", 7}, {u"n", 8}, {u"s", 9}};
    static const WordTable table(words);
    LONG number = 0;
    if (!table.find(text, number)) return false;
    interval = static_cast<DateInterval>(number);
    return true;
}

ErrorNumber moveByMonths(double months, LONG& day) {
    auto [year, month, dayOfMonth] = splitDayNumber(day);
    const double total = year * 12.0 + (month - 1) + months;
    const double newYear = std::floor(total / 12);
    if (!(newYear >= 1 && newYear <= 9999)) return evaluationErrors::dateOutOfRange;
    year = static_cast<LONG>(newYear);
    month = static_cast<LONG>(total - newYear * 12);
    // `month` counts from 0 here. A day the month lacks becomes its last: 31 January 2024 plus one
    // month is 29 February.
    day = makeDayNumber(year, month + 1, std::min(dayOfMonth, daysInMonth(year, month)));
    return errors::none;
}

ErrorNumber moveByInterval(DateInterval interval, double count, LONG& day, LONG& seconds) {
    count = std::clamp(std::trunc(wholeIfNear(count)), -furthest, furthest);
    if (isDateInterval(interval)) {
        if (day == noDay) return errors::none;
        switch (interval) {
            case DateInterval::year:
                return moveByMonths(count * 12, day);
            case DateInterval::quarter:
                return moveByMonths(count * 3, day);
            case DateInterval::month:
                return moveByMonths(count, day);
            case DateInterval::week:
                return finish(day + count * 7, day);
            default:
                return finish(day + count, day);
        }
    }
    const double unit = interval == DateInterval::hour ? 3600 : interval == DateInterval::minute ? 60 : 1;
    const double moved = count * unit;
    // Without a time, only full days count: 25 hours move a date by one day, 23 hours by none.
    if (seconds == noTime)
        return day == noDay ? errors::none : finish(day + std::trunc(moved / secondsPerDay), day);
    const double total = seconds + moved;
    // Rounds down, so going back works: 1:00 minus two hours is -3600 seconds, which is day -1 and
    // 82800, 23:00. `seconds` is changed even if the day then turns out to be out of range.
    const double days = std::floor(total / secondsPerDay);
    seconds = static_cast<LONG>(total - days * secondsPerDay);
    return day == noDay ? errors::none : finish(day + days, day);
}

}  // namespace varnock
