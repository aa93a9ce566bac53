#include "platform/locale/date_parser.h"

#include <gtest/gtest.h>

#include <random>

#include "platform/base/date_fields.h"
#include "platform/locale/date_texts.h"
#include "platform/locale/local_clock.h"
#include "platform/locale/locale_record.h"
#include "support/text.h"

namespace varnock {

namespace {

std::string shown(const std::optional<DateFields>& date) {
    if (!date) return "none";
    char text[64];
    std::snprintf(text, sizeof text, "%04d-%02d-%02d %02d:%02d:%02d", date->year, date->month, date->day,
                  date->hour, date->minute, date->second);
    return text;
}

}  // namespace

TEST(DateParser, ReadsWhatPeopleWrite) {
    struct Case {
        LCID locale;
        TextView text;
        const char* date;
    };
    const Case cases[] = {
        {1033, u"3/9/2004", "2004-03-09 00:00:00"},
        {1033, u"13/9/2004", "2004-09-13 00:00:00"},
        {1033, u"2004-03-09", "2004-03-09 00:00:00"},
        {1033, u"2004/3/9 15:04", "2004-03-09 15:04:00"},
        {1033, u"3/9/04 3:04:05 PM", "2004-03-09 15:04:05"},
        {1033, u"3/9/49", "2049-03-09 00:00:00"},
        {1033, u"3/9/50", "1950-03-09 00:00:00"},
        {1033, u"March 9, 2004", "2004-03-09 00:00:00"},
        {1033, u"9 mar 04", "2004-03-09 00:00:00"},
        {1033, u"9-Mar-2004", "2004-03-09 00:00:00"},
        {1033, u"Tuesday, March 9, 2004 12:00 am", "2004-03-09 00:00:00"},
        {1033, u"Jan. 5", "2010-01-05 00:00:00"},
        {1033, u"may 2004", "2004-05-01 00:00:00"},
        {1033, u"5/2004", "2004-05-01 00:00:00"},
        {1033, u"2/3", "2010-02-03 00:00:00"},
        {1033, u"10:30", "1899-12-30 10:30:00"},
        {1033, u"5 PM", "1899-12-30 17:00:00"},
        {1033, u"10:30 3/9/2004", "2004-03-09 10:30:00"},
        {1033, u"12/30/1899", "1899-12-30 00:00:00"},
        // Programs write dates with a "T", fractions of a second or a time zone.
        {1033, u"2004-03-09T15:04:05Z", "2004-03-09 15:04:05"},
        {1031, u"2004-03-09T15:04:05.678+02:00", "2004-03-09 15:04:05"},
        {1036, u"2004-03-09 15:04:05,678901", "2004-03-09 15:04:05"},
        {1033, u"2004-03-09 15:04:05 -0500", "2004-03-09 15:04:05"},
        {1033, u"2004-03-09T15", "none"},
        {1033, u"2004-03-09T15:04:05x", "none"},
        {1031, u"9.3.2004 15:04", "2004-03-09 15:04:00"},
        {1031, u"9. M\u00E4rz 2004", "2004-03-09 00:00:00"},
        {1034, u"9 de marzo de 2004", "2004-03-09 00:00:00"},
        {1036, u"12 mars 2025", "2025-03-12 00:00:00"},
        {1036, u"12 Mar 2025", "none"},
        {1041, u"2004\u5E743\u67089\u65E5", "2004-03-09 00:00:00"},
        {1041, u"9 3\u6708 2004", "2004-03-09 00:00:00"},
        {2052, u"9 3\u6708 2004 15:04", "2004-03-09 15:04:00"},
        {1042, u"3\uC6D4 9\uC77C", "2010-03-09 00:00:00"},
        {1035, u"9.3.2004 15.04.05", "2004-03-09 15:04:05"},
        // Thai and Arabic dates may have a year of the locale's own calendar or a Gregorian one.
        {1054, u"7/3/2567", "2024-03-07 00:00:00"},
        {1054, u"7/3/2024 15:04", "2024-03-07 15:04:00"},
        {1054, u"7 \u0E21\u0E35\u0E19\u0E32\u0E04\u0E21 2567", "2024-03-07 00:00:00"},
        {1025, u"30/1/1426", "2005-03-11 00:00:00"},
        {1025, u"7/3/2005", "2005-03-07 00:00:00"},
        {1025, u"30/2/1426", "none"},
        {1033, u"", "none"},
        {1033, u"5", "none"},
        {1033, u"abc", "none"},
        {1033, u"Monday", "none"},
        {1033, u"2/30/2004", "none"},
        {1033, u"2004-13-45", "none"},
        {1033, u"25:00", "none"},
        {1033, u"10:60", "none"},
        {1033, u"10:", "none"},
        {1033, u"1/2/3/4", "none"},
        {1033, u"1//2/2004", "none"},
        {1033, u"1/2/2004 x", "none"},
        {1033, u"marches 9, 2004", "none"},
        {1033, u"1/2/99999999999999999999", "none"},
    };
    stopLocalClock(DateFields{.year = 2010, .month = 6, .day = 1});
    for (const Case& c : cases) {
        EXPECT_EQ(shown(parseDateText(c.text, c.locale)), c.date) << c.locale << ' ' << narrow(c.text);
    }
    stopLocalClock(std::nullopt);
}

// A date that a locale has written must be read back as the same date.
TEST(DateParser, ReadsItsOwnTexts) {
    for (const LCID locale : {1033, 2057, 1031, 1036, 1034, 1040, 1030, 1035, 1053, 1049, 1041,
                              1042, 2052, 1028, 1045, 1029, 1038, 1055, 1043, 1046, 1037}) {
        const DateTexts& texts = findLocaleRecord(locale)->dateTexts();
        for (const double date : {38055.0, 38055.62784722222, 0.25, 36526.5, 0.0}) {
            const auto text = texts.text(date);
            ASSERT_TRUE(text);
            const auto back = texts.parse(*text);
            EXPECT_TRUE(back && fieldsFromDate(*back) == fieldsFromDate(date))
                << locale << ' ' << narrow(*text);
        }
    }
}

TEST(DateParser, SurvivesAnyText) {
    std::mt19937 random(1);
    const TextView pieces[] = {u"1", u"31",  u"2004", u"/",      u"-", u".",     u":",
                               u" ", u"may", u"AM",   u"monday", u"x", u"\u00E9"};
    for (int i = 0; i < 50000; ++i) {
        CString text;
        for (auto count = random() % 9; count > 0; --count) text += pieces[random() % std::size(pieces)];
        const auto date = parseDateText(text, 1033);
        ASSERT_TRUE(!date || dateFromFields(*date)) << narrow(text);
    }
}

}  // namespace varnock
