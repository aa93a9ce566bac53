/*
 * Maps days and times to the periods that contain them, in two forms: a number that grows with
 * time, and the first and last day or second. The comparisons work on the numbers, so two dates
 * are equal when they share a period. Periods of up to two weeks are computed from the day number,
 * longer ones from the year, month and day that `splitDayNumber` returns.
 */
#include "foundation/dates/date_periods.h"

namespace varnock {

namespace {

constexpr LONG daysOfFortnight = 14;

int order(std::int64_t a, std::int64_t b) {
    return a < b ? -1 : a > b ? 1 : 0;
}

// Gets the first and last day of `count` months, beginning with month `first`.
void setMonths(LONG year, LONG first, LONG count, LONG& firstDay, LONG& lastDay) noexcept {
    firstDay = makeDayNumber(year, first, 1);
    // The last day is found as the day before the next month starts, so month lengths and leap
    // years need no care here. For three months from October, `next` is 13, which becomes January
    // of the following year. There is no year 0: year 1 follows year -1.
    const LONG next = first + count;
    const LONG nextYear = year == -1 ? 1 : year + 1;
    lastDay = (next > 12 ? makeDayNumber(nextYear, next - 12, 1) : makeDayNumber(year, next, 1)) - 1;
}

}  // namespace

std::int64_t periodNumber(LONG day, DatePeriod period) noexcept {
    switch (period) {
        case DatePeriod::day:
            return day;
        case DatePeriod::week:
            // Days 5 to 11 give 1, and day 12 gives 2. The sum is made in 64 bits, so that it
            // can't overflow for the largest day numbers.
            return (std::int64_t{day} + 2) / 7;
        case DatePeriod::twoWeeks:
            return (std::int64_t{day} + 2) / daysOfFortnight;
        default:
            break;
    }
    // Only the remaining periods need the calendar date, so the split waits until here.
    const auto [year, month, dayOfMonth] = splitDayNumber(day);
    switch (period) {
        case DatePeriod::halfMonth:
            // The numbers run on across months: 16 January 2024 gives (24288 + 1) * 2 + 1 = 48579,
            // and 1 February gives 48580.
            return (year * 12 + month) * 2 + (dayOfMonth > 15 ? 1 : 0);
        case DatePeriod::month:
            return year * 12 + month;
        case DatePeriod::quarter:
            return year * 4 + (month - 1) / 3;
        case DatePeriod::halfYear:
            return year * 2 + (month - 1) / 6;
        case DatePeriod::year:
            return year;
        default:
            return 0;
    }
}

LONG timePeriodNumber(LONG time, TimePeriod period) noexcept {
    switch (period) {
        case TimePeriod::second:
            return time;
        case TimePeriod::minute:
            return minutesOf(time);
        case TimePeriod::hour:
            return hoursOf(time);
        case TimePeriod::halfDay:
            return isAfternoon(time) ? 1 : 0;
    }
    return 0;
}

int compareDatesAtPrecision(LONG first, LONG second, DatePeriod precision) noexcept {
    if (first == second) return 0;
    return order(periodNumber(first, precision), periodNumber(second, precision));
}

int compareTimesAtPrecision(LONG first, LONG second, TimePeriod precision) noexcept {
    return order(timePeriodNumber(first, precision), timePeriodNumber(second, precision));
}

int compareDateTimesAtPrecision(LONG firstDay, LONG firstTime, LONG secondDay, LONG secondTime,
                                LONG code) noexcept {
    // Must come first, because the conversions below turn an unknown code into the day or the
    // second.
    if (code < 0 || code > 11) return 0;
    if (code < 8) return compareDatesAtPrecision(firstDay, secondDay, datePrecisionFromCode(code));
    // With a time precision, different days decide the result in full, and the times count only
    // within one day. At code 10, the hour, 9:10 and 9:50 are equal on the same day but not on
    // successive days.
    if (firstDay != secondDay) return order(firstDay, secondDay);
    return compareTimesAtPrecision(firstTime, secondTime, timePrecisionFromCode(code));
}

void getDateRangeBounds(LONG day, DatePeriod period, LONG& first, LONG& last) noexcept {
    const auto [year, month, dayOfMonth] = splitDayNumber(day);
    switch (period) {
        case DatePeriod::day:
            first = last = day;
            return;
        case DatePeriod::week:
            first = day - (weekdayOf(day) - 1);
            last = first + 6;
            return;
        case DatePeriod::twoWeeks:
            // Uses the same offset as `periodNumber`, so that both agree on the groups: day 20
            // gives 22 % 14 = 8, so the period is days 12 to 25.
            first = day - static_cast<LONG>((std::int64_t{day} + 2) % daysOfFortnight);
            last = first + daysOfFortnight - 1;
            return;
        case DatePeriod::halfMonth:
            // Sets both ends to those of the month; then one is replaced. The second half thus
            // keeps the month's true end, such as 29 February.
            setMonths(year, month, 1, first, last);
            if (dayOfMonth > 15) {
                first = makeDayNumber(year, month, 16);
            } else {
                last = makeDayNumber(year, month, 15);
            }
            return;
        case DatePeriod::month:
            return setMonths(year, month, 1, first, last);
        case DatePeriod::quarter:
            // Rounds down to the quarter's first month: August gives 7 / 3 * 3 + 1 = 7, July.
            return setMonths(year, (month - 1) / 3 * 3 + 1, 3, first, last);
        case DatePeriod::halfYear:
            return setMonths(year, (month - 1) / 6 * 6 + 1, 6, first, last);
        case DatePeriod::year:
            return setMonths(year, 1, 12, first, last);
    }
    first = last = noDay;
}

void getTimeRangeBounds(LONG time, TimePeriod period, LONG& first, LONG& last) noexcept {
    const auto span = [&](LONG length) {
        // For an hour, second 3725 gives 3600 to 7199.
        first = time / length * length;
        last = first + length - 1;
    };
    switch (period) {
        case TimePeriod::minute:
            return span(60);
        case TimePeriod::hour:
            return span(3600);
        case TimePeriod::halfDay:
            return span(secondsPerDay / 2);
        default:
            first = last = time;
    }
}

}  // namespace varnock
