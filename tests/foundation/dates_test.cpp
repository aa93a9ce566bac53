#include <gtest/gtest.h>

#include "foundation/dates/date_periods.h"
#include "foundation/dates/date_ranges.h"
#include "platform/locale/local_clock.h"

namespace varnock {

TEST(DayNumbers, EveryDayHasOneNumber) {
    LONG lastYear = -4713, lastMonth = 1, lastDay = 0;
    const LONG end = makeDayNumber(9999, 12, 31);
    for (LONG n = 0; n <= end; ++n) {
        const auto [year, month, day] = splitDayNumber(n);
        ASSERT_EQ(makeDayNumber(year, month, day), n) << year << '-' << month << '-' << day;
        const bool isNext = (year == lastYear && month == lastMonth && day == lastDay + 1) ||
                            (year == lastYear && month == lastMonth + 1 && day == 1) ||
                            (year == (lastYear == -1 ? 1 : lastYear + 1) && month == 1 && day == 1);
        ASSERT_TRUE(isNext || (year == 1582 && month == 10 && day == 15)) << n;
        lastYear = year;
        lastMonth = month;
        lastDay = day;
    }
}

TEST(DayNumbers, AreRightForKnownDaysAndMissingForInvalidOnes) {
    struct Case {
        LONG year, month, day, number;
    };
    const Case cases[] = {
        {2000, 1, 1, 2451544},  {6700, 3, 1, 4168243}, {6700, 2, 29, -1},      {1900, 2, 29, -1},
        {1500, 2, 29, 2268991}, {2004, 13, 1, -1},     {2004, 4, 31, -1},      {2004, 0, 1, -1},
        {2004, 1, 0, -1},       {-4714, 1, 1, -1},     {1582, 10, 4, 2299159}, {1582, 10, 15, 2299160},
        {2147483647, 1, 1, -1},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(makeDayNumber(c.year, c.month, c.day), c.number)
            << c.year << '-' << c.month << '-' << c.day;
    }
    EXPECT_EQ(weekdayOf(makeDayNumber(2000, 1, 1)), 7);
    EXPECT_EQ(makeTimeSeconds(23, 59, 59), 86399);
    EXPECT_EQ(makeTimeSeconds(24, 0, 0), -1);
}

TEST(DayNumbers, TimesBeyondADayMoveTheDay) {
    struct Case {
        LONG time, dayMoved, timeLeft, wholeDays, normalized;
    };
    const Case cases[] = {{0, 0, 0, 0, 0},
                          {-1, -1, 86399, 0, 86399},
                          {90000, 1, 3600, 1, 3600},
                          {-86400, -1, 0, 1, 0},
                          {-86401, -2, 86399, 1, 86399}};
    for (const Case& c : cases) {
        LONG day = 1000, time = c.time;
        normalizeDateTime(day, time);
        EXPECT_EQ(day, 1000 + c.dayMoved) << c.time;
        EXPECT_EQ(time, c.timeLeft) << c.time;
        time = c.time;
        EXPECT_EQ(normalizeSeconds(time), c.wholeDays) << c.time;
        EXPECT_EQ(time, c.normalized) << c.time;
    }
}

TEST(DayNumbers, ConvertToDateValues) {
    EXPECT_EQ(dayNumberToOleDays(makeDayNumber(1900, 1, 1)), 1);
    EXPECT_EQ(dayNumberToOleDays(makeDayNumber(1900, 3, 1)), 61);
    EXPECT_EQ(makeOleDateTime(-1, -1), 1.0);
    EXPECT_EQ(makeOleDateTime(makeDayNumber(2000, 1, 1), 43200), 36526.5);
    EXPECT_EQ(makeOleDateTime(makeDayNumber(1899, 12, 1), 43200), -30.5);
    for (LONG second = 0; second < secondsPerDay; ++second) {
        LONG day, time;
        splitDateTimeValue(combineDayAndTime(2451544, second), day, time);
        ASSERT_EQ(day, 2451544);
        ASSERT_EQ(time, second);
    }
}

TEST(DayNumbers, FollowTheLocalClock) {
    stopLocalClock(DateFields{.year = 2004, .month = 2, .day = 29, .hour = 10, .minute = 30, .second = 5});
    EXPECT_EQ(getTodayDayNumber(), makeDayNumber(2004, 2, 29));
    EXPECT_EQ(getNowSeconds(), makeTimeSeconds(10, 30, 5));
    stopLocalClock(std::nullopt);
    EXPECT_NE(getTodayDayNumber(), makeDayNumber(2004, 2, 29));
}

// Dates are equal at the precision of a period, such as a month, exactly if they are in the same period.
TEST(DatePeriods, ComparisonAgreesWithTheBounds) {
    for (LONG code = 0; code <= 7; ++code) {
        const auto period = static_cast<DatePeriod>(code);
        const LONG start = makeDayNumber(2003, 12, 1);
        for (LONG day = start; day < start + 800; ++day) {
            LONG first, last;
            getDateRangeBounds(day, period, first, last);
            ASSERT_TRUE(first <= day && day <= last) << code << ' ' << day;
            ASSERT_EQ(compareDatesAtPrecision(first, last, period), 0) << code << ' ' << day;
            ASSERT_EQ(compareDatesAtPrecision(first - 1, day, period), -1) << code << ' ' << day;
            ASSERT_EQ(compareDatesAtPrecision(last + 1, day, period), 1) << code << ' ' << day;
        }
    }
    LONG first, last;
    getDateRangeBounds(makeDayNumber(2004, 2, 20), DatePeriod::halfMonth, first, last);
    EXPECT_EQ(first, makeDayNumber(2004, 2, 16));
    EXPECT_EQ(last, makeDayNumber(2004, 2, 29));
    getDateRangeBounds(1, static_cast<DatePeriod>(9), first, last);
    EXPECT_EQ(first, -1);
}

TEST(DatePeriods, TimesAndDateTimesHavePeriodsToo) {
    LONG first, last;
    getTimeRangeBounds(makeTimeSeconds(13, 45, 10), TimePeriod::halfDay, first, last);
    EXPECT_EQ(first, 43200);
    EXPECT_EQ(last, 86399);
    getTimeRangeBounds(3725, TimePeriod::minute, first, last);
    EXPECT_EQ(first, 3720);
    EXPECT_EQ(last, 3779);

    const LONG day = makeDayNumber(2004, 5, 3);
    EXPECT_EQ(compareDateTimesAtPrecision(day, 5, day + 1, 1, 4), 0);
    EXPECT_EQ(compareDateTimesAtPrecision(day, 5, day + 1, 1, 9), -1);
    EXPECT_EQ(compareDateTimesAtPrecision(day, 59, day, 1, 9), 0);
    EXPECT_EQ(compareDateTimesAtPrecision(day, 59, day, 1, 8), 1);
    EXPECT_EQ(compareDateTimesAtPrecision(day, 59, day + 9, 1, 12), 0);
}

TEST(DateRanges, DependOnTheGivenDay) {
    struct Case {
        DateRange range;
        LONG firstYear, firstMonth, firstDay, lastYear, lastMonth, lastDay;
    };
    // This day is a Sunday.
    const LONG today = makeDayNumber(2004, 2, 29);
    const Case cases[] = {
        {DateRange::weekToDateFromSunday, 2004, 2, 29, 2004, 2, 29},
        {DateRange::monthToDate, 2004, 2, 1, 2004, 2, 29},
        {DateRange::last4WeeksToSunday, 2004, 2, 2, 2004, 2, 29},
        {DateRange::lastFullWeek, 2004, 2, 22, 2004, 2, 28},
        {DateRange::lastFullMonth, 2004, 1, 1, 2004, 1, 31},
        {DateRange::allDatesFromTomorrow, 2004, 3, 1, 9999, 12, 31},
        {DateRange::aged31To60Days, 2003, 12, 31, 2004, 1, 29},
        {DateRange::calendar4thQuarter, 2004, 10, 1, 2004, 12, 31},
        {DateRange::calendar1stHalf, 2004, 1, 1, 2004, 6, 30},
        {DateRange::lastYearMonthToDate, 2003, 2, 1, 2003, 2, 28},
        {DateRange::lastYearYearToDate, 2003, 1, 1, 2003, 2, 28},
    };
    for (const Case& c : cases) {
        const DayRange expected{makeDayNumber(c.firstYear, c.firstMonth, c.firstDay),
                                makeDayNumber(c.lastYear, c.lastMonth, c.lastDay)};
        EXPECT_EQ(dayRangeFrom(c.range, today), expected) << static_cast<int>(c.range);
    }
    EXPECT_EQ(dayRangeFrom(DateRange::over90Days, today).first, 0);
}

}  // namespace varnock
