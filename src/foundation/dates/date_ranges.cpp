/*
 * Turns a named range, such as the last full month, into its first and last day, seen from a given
 * day. Both ends belong to the range. Most cases are plain offsets from that day, from the Sunday
 * that starts its week or from the first of its month; whole months, quarters and halves take
 * their bounds from `getDateRangeBounds`.
 */
#include "foundation/dates/date_ranges.h"

#include "foundation/dates/date_periods.h"

namespace varnock {

namespace {

// Ranges without a start begin here, so negative day numbers, `noDay` among them, are outside
// them.
constexpr LONG earliestDay = 0;

DayRange period(LONG day, DatePeriod period) {
    DayRange range;
    getDateRangeBounds(day, period, range.first, range.last);
    return range;
}

LONG sameDayLastYear(LONG year, LONG month, LONG day) {
    // 29 February has no counterpart in a common year: from 29 February 2024, the result is 28
    // February 2023.
    const LONG found = makeDayNumber(year - 1, month, day);
    return found == noDay ? makeDayNumber(year - 1, month, 28) : found;
}

}  // namespace

DayRange dayRangeFrom(DateRange range, LONG day) noexcept {
    const LONG latestDay = makeDayNumber(9999, 12, 31);
    // The latest Sunday that isn't after the day; a Sunday gives itself.
    const LONG sunday = day - (weekdayOf(day) - 1);
    const auto [year, month, dayOfMonth] = splitDayNumber(day);
    const LONG firstOfMonth = day - (dayOfMonth - 1);
    // The quarters and halves depend only on the day's year, so they can lie wholly before or
    // after the day.
    const auto monthsOfYear = [year = year](LONG first, DatePeriod length) {
        return period(makeDayNumber(year, first, 1), length);
    };

    switch (range) {
        case DateRange::weekToDateFromSunday:
            return {sunday, day};
        case DateRange::monthToDate:
            return {firstOfMonth, day};
        case DateRange::yearToDate:
            return {makeDayNumber(year, 1, 1), day};
        case DateRange::last7Days:
            return {day - 6, day};
        case DateRange::last4WeeksToSunday:
            // Four whole weeks from Monday to Sunday, 28 days. The full week below runs from
            // Sunday to Saturday instead.
            return {sunday - 27, sunday};
        case DateRange::lastFullWeek:
            return {sunday - 7, sunday - 1};
        case DateRange::lastFullMonth:
            // The day before the first of the month is in the previous month, also in January,
            // when the year changes.
            return period(firstOfMonth - 1, DatePeriod::month);
        case DateRange::allDatesToToday:
            return {earliestDay, day};
        case DateRange::allDatesToYesterday:
            return {earliestDay, day - 1};
        case DateRange::allDatesFromToday:
            return {day, latestDay};
        case DateRange::allDatesFromTomorrow:
            return {day + 1, latestDay};
        case DateRange::aged0To30Days:
            // The four age ranges adjoin without overlap, so each day from 0 to today is in one of
            // them. For day 1000 they are 970 to 1000, 940 to 969, 910 to 939, and 0 to 909.
            return {day - 30, day};
        case DateRange::aged31To60Days:
            return {day - 60, day - 31};
        case DateRange::aged61To90Days:
            return {day - 90, day - 61};
        case DateRange::over90Days:
            return {earliestDay, day - 91};
        case DateRange::next30Days:
            return {day, day + 30};
        case DateRange::next31To60Days:
            return {day + 31, day + 60};
        case DateRange::next61To90Days:
            return {day + 61, day + 90};
        case DateRange::next91To365Days:
            return {day + 91, day + 365};
        case DateRange::calendar1stQuarter:
            return monthsOfYear(1, DatePeriod::quarter);
        case DateRange::calendar2ndQuarter:
            return monthsOfYear(4, DatePeriod::quarter);
        case DateRange::calendar3rdQuarter:
            return monthsOfYear(7, DatePeriod::quarter);
        case DateRange::calendar4thQuarter:
            return monthsOfYear(10, DatePeriod::quarter);
        case DateRange::calendar1stHalf:
            return monthsOfYear(1, DatePeriod::halfYear);
        case DateRange::calendar2ndHalf:
            return monthsOfYear(7, DatePeriod::halfYear);
        case DateRange::lastYearMonthToDate:
            return {makeDayNumber(year - 1, month, 1), sameDayLastYear(year, month, dayOfMonth)};
        case DateRange::lastYearYearToDate:
            return {makeDayNumber(year - 1, 1, 1), sameDayLastYear(year, month, dayOfMonth)};
    }
    // Reached only by a value that isn't one of the cases.
    return {noDay, noDay};
}

}  // namespace varnock
