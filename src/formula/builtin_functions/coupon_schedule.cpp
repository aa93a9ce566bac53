/*
 * Counts days and year lengths under a day count basis, and finds coupon dates around an anchor
 * date. `countDays` splits both dates into calendar parts, then picks the count and the year
 * length by basis. In the schedule, `next` and `previous` go through `moved`, which shifts by
 * whole months and has `aligned` restore the anchor's day. `locate` joins the two halves: it finds
 * the coupons on both sides of a day and turns a day count into a part of that period.
 */
#include "formula/builtin_functions/coupon_schedule.h"

#include <algorithm>
#include <cmath>

#include "formula/builtin_functions/date_steps.h"
#include "foundation/dates/day_numbers.h"

namespace varnock {

namespace {

struct CalendarDay : DateParts {
    explicit CalendarDay(LONG number) : DateParts(splitDayNumber(number)) {}
    LONG monthLength() const { return daysInMonth(year, month - 1); }
    bool endsMonth() const { return day == monthLength(); }
};

LONG count30(const CalendarDay& a, LONG firstDay, const CalendarDay& b, LONG secondDay) {
    return ((b.year - a.year) * 12 - a.month + b.month) * 30 - firstDay + secondDay;
}

double actualYearLength(LONG first, LONG second, const CalendarDay& a, const CalendarDay& b) {
    if (a.year == b.year) return daysInYear(a.year);
    const bool isNextYear = b.year == a.year + 1;
    // An exact year is as long as its own days, so the fraction comes out as 1.
    if (isNextYear && a.month == b.month && a.day == b.day) return second - first;
    // Finds the anniversary of the first date in the year of the second date.
    const LONG length = daysInMonth(b.year, a.month - 1);
    const LONG anniversary = makeDayNumber(b.year, a.month, a.endsMonth() ? length : std::min(a.day, length));
    if (isNextYear && second < anniversary) {
        const LONG lastOfFebruary = makeDayNumber(b.year, 2, daysInMonth(b.year, 1));
        const bool isBehindFebruary = a.month > 3 || (a.month == 3 && a.day > 1);
        // No 29 February lies between such dates: 1 July 2023 to 15 January 2024 gives 365,
        // although 2024 is a leap year.
        if (second < lastOfFebruary && isBehindFebruary) return 365;
        return daysInYear(lastOfFebruary <= second ? b.year : a.year);
    }
    // Otherwise averages the calendar years touched: 2023 to 2025 gives 1096 / 3, about 365.33.
    const double span = makeDayNumber(b.year + 1, 1, 1) - makeDayNumber(a.year, 1, 1);
    return span / (b.year - a.year + 1);
}

}  // namespace

DayCount countDays(LONG first, LONG second, DayCountBasis basis) {
    const CalendarDay a(first);
    const CalendarDay b(second);
    LONG firstDay = a.day;
    LONG secondDay = b.day;
    switch (basis) {
        case DayCountBasis::us30360: {
            // Without this, 28 February 2023 to itself would count -2 days, as only the first day
            // becomes 30 below.
            if (first == second) return {0, 360};
            const bool endsMonth = a.endsMonth();
            if (secondDay == 31 && (firstDay >= 30 || endsMonth)) secondDay = 30;
            if (endsMonth) firstDay = 30;
            return {count30(a, firstDay, b, secondDay), 360};
        }
        case DayCountBasis::european30360:
            return {count30(a, std::min<LONG>(firstDay, 30), b, std::min<LONG>(secondDay, 30)), 360};
        case DayCountBasis::actualActual:
            return {second - first, actualYearLength(first, second, a, b)};
        case DayCountBasis::actual360:
            return {second - first, 360};
        default:
            return {second - first, 365};
    }
}

DayCount countSomeDays(LONG first, LONG second, DayCountBasis basis) {
    DayCount count = countDays(first, second, basis);
    // 30 to 31 January is 0 days in `us30360` and becomes 1 here. Equal dates still give 0.
    if (count.days == 0) count.days = second - first;
    return count;
}

// Moving by months can only shorten the day. From 31 August, six months back is 28 February, and
// six more would stay on the 28th; taking the day from the anchor gives 31 August again.
LONG CouponSchedule::aligned(LONG day) const {
    const CalendarDay anchor(anchor_);
    const CalendarDay date(day);
    const LONG length = date.monthLength();
    return makeDayNumber(date.year, date.month, anchor.endsMonth() ? length : std::min(anchor.day, length));
}

bool CouponSchedule::moved(LONG day, LONG months, LONG& result) const {
    if (moveByMonths(months, day)) return false;
    result = aligned(day);
    return true;
}

bool CouponSchedule::next(LONG day, LONG& coupon) const {
    const CalendarDay date(day);
    const CalendarDay anchor(anchor_);
    // For an anchor in November 2026, a day in August 2024 and periods of 6 months, this is -27.
    // The double remainder below rounds down for negative numbers too, to -30, so the next coupon
    // is at -24, November 2024.
    const LONG months = (date.year - anchor.year) * 12 + date.month - anchor.month;
    // Months from the anchor to the latest coupon whose month isn't after that of `day`. If this coupon is
    // later in the same month, it is the next one; otherwise, the one after it is.
    const LONG reached = months - ((months % months_) + months_) % months_;
    if (reached == months && moved(anchor_, reached, coupon) && coupon > day) return true;
    return moved(anchor_, reached + months_, coupon);
}

bool CouponSchedule::previous(LONG coupon, LONG& earlier) const {
    return moved(coupon, -months_, earlier);
}

// Expects a date of this schedule, so that the months divide evenly: from November 2024 to
// November 2026, half-yearly, is 24 / 6 + 1 = 5.
LONG CouponSchedule::countUntilAnchor(LONG coupon) const {
    const CalendarDay anchor(anchor_);
    const CalendarDay date(coupon);
    return ((anchor.year - date.year) * 12 - date.month + anchor.month) / months_ + 1;
}

bool CouponSchedule::locate(LONG day, DayCountBasis basis, Part part, Place& place) const {
    LONG after = 0;
    LONG before = 0;
    if (!next(day, after) || !previous(after, before)) return false;
    place.coupons = countUntilAnchor(after);
    // On a coupon date the part is exact. By days, a period of 184 days in `actual360` would give
    // 184 / 360 * 2, more than 1.
    if (before == day) {
        place.fraction = part == Part::remaining ? 1 : 0;
        return true;
    }
    const DayCount count =
        part == Part::elapsed ? countDays(before, day, basis) : countDays(day, after, basis);
    place.fraction = basis == DayCountBasis::actualActual
                         ? double(count.days) / countDays(before, after, basis).days
                         : count.fraction() * frequency_;
    return true;
}

}  // namespace varnock
