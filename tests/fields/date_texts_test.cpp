/*
 * Checks how day numbers and seconds since midnight become text under a format object, and how
 * values are grouped by period. The tests set options on a format, call the formatting function
 * and compare the text; options set earlier in a test stay in force for its later checks. The
 * user's locale is shared by the tests, so those that change it set en-US again at their end.
 */
#include "fields/values/date_texts.h"

#include <gtest/gtest.h>

#include "fields/formats/default_formats.h"
#include "fields/values/picture_hints.h"
#include "fields/values/value_periods.h"
#include "foundation/dates/date_periods.h"
#include "platform/locale/locale_settings.h"
#include "support/text.h"

namespace varnock {
namespace {

const LONG monday = makeDayNumber(2005, 3, 7);

// Uses EXPECT_EQ because an ASSERT macro can't be used in a function that returns a value. After
// an error the test goes on with whatever the text holds.
CString textOf(LONG day, const RDDateFieldFormatInstance& format) {
    CString text;
    EXPECT_EQ(formatDate(text, day, format), errors::none);
    return text;
}

TEST(DateTexts, FollowTheirFormat) {
    RDDateFieldFormatInstance format;
    format.dateOrder = DateOrder::monthDayYear;
    format.yearType = YearType::longYear;
    format.firstSeparator = format.secondSeparator = u"/";
    EXPECT_EQ(textOf(monday, format), u"03/07/2005");
    // Without the day, one separator goes as well: 03/07/2005 becomes 03/2005, not 03//2005.
    format.dayType = DayType::noDay;
    EXPECT_EQ(textOf(monday, format), u"03/2005");

    format.dayType = DayType::numeric;
    format.monthType = MonthType::longMonth;
    format.firstSeparator = u" ";
    format.secondSeparator = u", ";
    format.leadingDayType = LeadingDayType::longDay;
    format.leadingDayEnclosure = LeadingDayEnclosure::brackets;
    format.leadingDaySeparator = u" ";
    EXPECT_EQ(textOf(monday, format), u"[Monday] March 7, 2005");
    format.leadingDayEnclosure = LeadingDayEnclosure::fullwidthParentheses;
    format.leadingDayPosition = LeadingDayPosition::trailing;
    // The names stay English although the calendar type is a French one. The separator of the
    // weekday now stands before it, as the weekday has moved to the end.
    format.calendarType = DateCalendarType::gregorianXlitFrench;
    EXPECT_EQ(textOf(monday, format), u"March 7, 2005 \uFF08Monday\uFF09");

    CString text = u"before";
    // A missing day is no error and leaves the text as it was. The final check covers this call
    // and the failing one after it, since both must leave "before" in place.
    EXPECT_EQ(formatDate(text, noDay, format), errors::none);
    format.monthType = static_cast<MonthType>(7);
    EXPECT_EQ(formatDate(text, monday, format).value(), 30018);
    EXPECT_EQ(text, u"before");
}

TEST(DateTexts, UseTheGrammaticalFormOfTheMonthBesideADay) {
    RDDateFieldFormatInstance format;
    format.monthType = MonthType::longMonth;
    format.dateOrder = DateOrder::dayMonthYear;
    format.dayType = DayType::numeric;
    format.yearType = YearType::noYear;
    format.firstSeparator = u" ";
    // Polish puts the month in the genitive beside a day, "7 marca", and in the nominative when it
    // stands alone, "marzec".
    setUserLocale("pl-PL");
    EXPECT_EQ(textOf(monday, format), u"7 marca");
    format.dayType = DayType::noDay;
    EXPECT_EQ(textOf(monday, format), u"marzec");
    setUserLocale("en-US");
}

TEST(DateTexts, KnowOtherCalendars) {
    setUserLocale("ja-JP");
    RDDateFieldFormatInstance format;
    // Years count from the start of the era: Heisei 1 is 1989, so 2005 is 17. The short era is the
    // first character of the long one.
    format.calendarType = DateCalendarType::japanese;
    format.eraType = DateEraType::shortEra;
    format.firstSeparator = format.secondSeparator = u".";
    EXPECT_EQ(textOf(monday, format), u"\u5E73 17.03.07");
    format.eraType = DateEraType::longEra;
    EXPECT_EQ(textOf(monday, format), u"\u5E73\u6210 17.03.07");
    setUserLocale("zh-TW");
    format.calendarType = DateCalendarType::taiwanese;
    // The first year of this calendar is 1912, so 2024 - 1911 = 113.
    EXPECT_EQ(textOf(makeDayNumber(2024, 3, 7), format), u"\u6C11\u570B 113.03.07");
    setUserLocale("en-US");
}

TEST(TimeTexts, FollowTheirFormat) {
    struct Case {
        LONG hour, minute;
        TimeBase base;
        const char16_t* text;
    };
    // On the twelve-hour clock, hour 0 is written as 12 AM, hour 12 stays 12 PM, and 13 becomes 1
    // PM. An hour of one digit gets a blank in front, which keeps the texts equally wide.
    const Case cases[] = {{9, 5, TimeBase::twelveHours, u" 9:05 AM"},
                          {0, 30, TimeBase::twelveHours, u"12:30 AM"},
                          {12, 30, TimeBase::twelveHours, u"12:30 PM"},
                          {13, 0, TimeBase::twelveHours, u" 1:00 PM"},
                          {13, 0, TimeBase::twentyFourHours, u"13:00"}};
    RDTimeFieldFormatInstance format;
    format.hourType = TimeElementType::blankForZero;
    format.secondType = TimeElementType::none;
    for (const Case& one : cases) {
        format.timeBase = one.base;
        CString text;
        formatTime(text, makeTimeSeconds(one.hour, one.minute, 0), format);
        EXPECT_EQ(text, one.text);
    }
}

TEST(DateTimeTexts, LeaveOutWhatIsMissing) {
    RDFieldFormat format;
    format.time().timeBase = TimeBase::twentyFourHours;
    format.dateTime().separator = u" at ";
    const auto text = [&](LONG day, LONG seconds) {
        CString written;
        EXPECT_EQ(formatDateTime(written, day, seconds, format), errors::none);
        return written;
    };
    // 3600 seconds are 01:00:00. The separator appears when both parts are there; if the day or
    // the time is missing, the other part stands alone.
    EXPECT_EQ(text(monday, 3600), u"05-03-07 at 01:00:00");
    EXPECT_EQ(text(monday, noTime), u"05-03-07");
    format.dateTime().order = DateTimeOrder::timeThenDate;
    EXPECT_EQ(text(monday, 3600), u"01:00:00 at 05-03-07");
    EXPECT_EQ(text(noDay, 3600), u"01:00:00");
}

TEST(ValuePeriods, GiveAllTheirValuesOneDate) {
    // Two elements, because a value with date and time takes a day and then its seconds.
    LONG grouped[2] = {};
    RDFieldFormat format;
    format.date().calendarType = DateCalendarType::hijri;
    // 7 March becomes 31 March, the date that stands for its whole group. The format is changed to
    // suit the group: it loses the day, keeps a month and goes from the Hijri calendar to the
    // Gregorian.
    ASSERT_TRUE(groupValueByPeriod(&monday, ValueType::date, 5, true, grouped, &format));
    EXPECT_EQ(grouped[0], makeDayNumber(2005, 3, 31));
    EXPECT_EQ(format.date().dayType, DayType::noDay);
    EXPECT_NE(format.date().monthType, MonthType::noMonth);
    EXPECT_EQ(format.date().calendarType, DateCalendarType::gregorian);
    // The group of a whole year is named "2005".
    const auto year = static_cast<LONG>(DatePeriod::year);
    ASSERT_TRUE(groupValueByPeriod(&monday, ValueType::date, year, false, grouped, &format));
    EXPECT_EQ(format.date().monthType, MonthType::noMonth);

    const LONG moment[] = {monday, 3725};
    // 3725 seconds are 01:02:05 and are cut to 3600, 01:00:00, while the day stays.
    ASSERT_TRUE(groupValueByPeriod(moment, ValueType::dateTime, 10, false, grouped));
    EXPECT_EQ(grouped[0], monday);
    EXPECT_EQ(grouped[1], 3600);
    // Here the group is longer than a day, so the time is dropped from the value and from the
    // format. With false, the date is the first one of the period, 1 January.
    ASSERT_TRUE(groupValueByPeriod(moment, ValueType::dateTime, 7, false, grouped, &format));
    EXPECT_EQ(grouped[0], makeDayNumber(2005, 1, 1));
    EXPECT_EQ(grouped[1], noTime);
    EXPECT_EQ(format.dateTime().order, DateTimeOrder::dateOnly);
    // A period number that isn't known for the type gives false.
    EXPECT_FALSE(groupValueByPeriod(moment, ValueType::dateTime, 12, false, grouped));
}

TEST(PictureHints, ShowHowToTypeDatesAndTimes) {
    EXPECT_EQ(buildDatePictureHint(false, false), u"M/D/YYYY");
    // With both flags set, the hint has the letter case of Windows date pictures, and its
    // separators are quoted as literal text.
    EXPECT_EQ(buildDatePictureHint(true, true), u"M'/'d'/'yyyy");
    EXPECT_EQ(buildTimePictureHint(true, false, false), u"h':'mm':'ss tt");
}

}  // namespace
}  // namespace varnock
