#include "platform/locale/locale_items.h"

#include <gtest/gtest.h>

#include <array>
#include <map>

#include "platform/locale/date_pictures.h"
#include "support/text.h"

namespace varnock {

TEST(LocaleItems, AreRightForKnownLocales) {
    struct Case {
        LCID locale;
        DWORD item;
        TextView text;
    };
    const Case cases[] = {
        {1033, 0x03, u"ENU"},
        {1033, 0x0C, u","},
        {1033, 0x0D, u"1"},
        {1033, 0x0E, u"."},
        {1033, 0x0F, u","},
        {1033, 0x10, u"3;0"},
        {1033, 0x11, u"2"},
        {1033, 0x14, u"$"},
        {1033, 0x19, u"2"},
        {1033, 0x1B, u"0"},
        {1033, 0x1C, u"0"},
        {1033, 0x1F, u"M/d/yyyy"},
        {1033, 0x20, u"dddd, MMMM d, yyyy"},
        {1033, 0x28, u"AM"},
        {1033, 0x2A, u"Monday"},
        {1033, 0x30, u"Sunday"},
        {1033, 0x37, u"Sun"},
        {1033, 0x38, u"January"},
        {1033, 0x4F, u"Dec"},
        {1033, 0x1003, u"h:mm:ss tt"},
        {1033, 0x1009, u"1"},
        {1033, 0x100C, u"6"},
        {1033, 0x100D, u"0"},
        {1033, 0x1010, u"1"},
        {1031, 0x0E, u","},
        {1031, 0x0F, u"."},
        {1031, 0x14, u"\u20AC"},
        {1031, 0x1B, u"3"},
        {1031, 0x1C, u"8"},
        {1031, 0x1F, u"dd.MM.yyyy"},
        {1031, 0x38, u"Januar"},
        {1031, 0x1003, u"HH:mm:ss"},
        {1031, 0x100C, u"0"},
        {1031, 0x100D, u"2"},
        {1036, 0x0F, u"\u00A0"},
        {1081, 0x10, u"3;2;0"},
        {1041, 0x1F, u"yyyy/MM/dd"},
        {1041, 0x19, u"0"},
        // Separators are always those for Latin digits, because numbers are never written with other digits.
        {3073, 0x0E, u"."},
        {3073, 0x17, u","},
        {1065, 0x0F, u","},
        {1033, 0x1029, u""},
        {0x12345, 0x0E, u""},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(localeItem(c.locale, c.item), c.text) << c.locale << " item " << c.item;
    }
}

TEST(LocaleItems, UsersCanChangeTheirOwn) {
    setUserLocaleItem(locale_item::decimalSymbol, u";");
    EXPECT_EQ(localeItem(userDefaultLocale, locale_item::decimalSymbol), u";");
    EXPECT_EQ(localeItem(userDefaultLocale, locale_item::decimalSymbol | locale_item::withoutUserChanges),
              u".");
    EXPECT_EQ(localeItem(1033, locale_item::decimalSymbol), u".");
    setUserLocale("en-US");
    EXPECT_EQ(localeItem(userDefaultLocale, locale_item::decimalSymbol), u".");
}

// A desktop may show, for example, English texts with German formats.
TEST(LocaleItems, TheEnvironmentCanSetEachCategorySeparately) {
    constexpr std::array variables = {"LANG",    "LC_ALL",     "LC_NUMERIC", "LC_MONETARY",
                                      "LC_TIME", "LC_COLLATE", "LC_MESSAGES"};
    std::map<std::string, std::string> before;
    for (const char* name : variables) {
        if (const char* value = std::getenv(name)) before[name] = value;
    }
    const struct {
        std::map<std::string, const char*> environment;
        TextView language, decimal, currency, date, march, order;
    } cases[] = {
        {{{"LANG", "en_US.UTF-8"}, {"LC_TIME", "de_DE.UTF-8"}, {"LC_NUMERIC", "de"}, {"LC_MONETARY", "de"}},
         u"ENU",
         u",",
         u"\u20AC",
         u"dd.MM.yyyy",
         u"M\u00E4rz",
         u"en-US"},
        {{{"LANG", "de_DE.UTF-8"}, {"LC_MESSAGES", "C"}, {"LC_NUMERIC", "C"}, {"LC_TIME", ""}},
         u"ENU",
         u",",
         u"\u20AC",
         u"dd.MM.yyyy",
         u"M\u00E4rz",
         u"de-DE"},
        {{{"LANG", "en_US"}, {"LC_MONETARY", "en_GB@euro"}, {"LC_COLLATE", "sv_SE"}, {"LC_TIME", "no such"}},
         u"ENU",
         u".",
         u"\u00A3",
         u"M/d/yyyy",
         u"March",
         u"sv-SE"},
        {{{"LANG", "de_DE"}, {"LC_ALL", "C.UTF-8"}, {"LC_TIME", "de_DE"}},
         u"ENU",
         u".",
         u"$",
         u"M/d/yyyy",
         u"March",
         u"en-US"},
        {{{"LANG", "sr_RS@latin"}, {"LC_COLLATE", "sr_RS"}},
         u"SRP",
         u",",
         u"RSD",
         u"d.M.yyyy.",
         u"mart",
         u"sr-RS"},
        {{}, u"ENU", u".", u"$", u"M/d/yyyy", u"March", u"en-US"},
    };
    for (const auto& one : cases) {
        for (const char* name : variables) unsetenv(name);
        for (const auto& [name, value] : one.environment) setenv(name.c_str(), value, 1);
        ASSERT_TRUE(setUserLocale(""));
        const auto item = [](DWORD number) { return localeItem(userDefaultLocale, number); };
        EXPECT_EQ(item(locale_item::languageAbbreviation), one.language);
        EXPECT_EQ(item(locale_item::decimalSymbol), one.decimal);
        EXPECT_EQ(item(locale_item::currencySymbol), one.currency);
        // Ignores blanks, because versions of ICU differ in them.
        CString date = item(locale_item::shortDatePicture);
        date.replace(u" ", u"");
        EXPECT_EQ(date, one.date);
        EXPECT_EQ(item(locale_item::monthNames + 2), one.march);
        EXPECT_EQ(userTextOrderTag(), one.order);
    }
    for (const char* name : variables) unsetenv(name);
    for (const auto& [name, value] : before) setenv(name.c_str(), value.c_str(), 1);
    setUserLocale("en-US");
}

TEST(DatePictures, WriteDatesOfEveryCalendar) {
    struct Case {
        LCID locale;
        PictureCalendar calendar;
        TextView picture, text;
    };
    constexpr auto gregorian = PictureCalendar::gregorian;
    constexpr auto ofLocale = PictureCalendar::ofLocale;
    const Case cases[] = {
        {1033, gregorian, u"dddd, MMMM d, yyyy", u"Tuesday, March 9, 2004"},
        {1033, gregorian, u"ddd dd MMM yy", u"Tue 09 Mar 04"},
        {1033, gregorian, u"h:mm:ss tt 't''h' H t", u"3:04:05 PM t'h 15 P"},
        {1033, ofLocale, u"M/d/yyyy", u"3/9/2004"},
        {17, ofLocale, u"gg y", u"\u5E73\u6210 16"},
        {1028, ofLocale, u"yy", u"93"},
        {1042, ofLocale, u"yyyy", u"4337"},
        {30, ofLocale, u"yyyy", u"2547"},
        {1025, ofLocale, u"d/M/yyyy", u"17/1/1425"},
        {13, ofLocale, u"d", u"\u05D8\u05F4\u05D6"},
    };
    const DateFields moment{.year = 2004, .month = 3, .day = 9, .hour = 15, .minute = 4, .second = 5};
    for (const Case& c : cases) {
        CString text;
        EXPECT_TRUE(formatDatePicture(text, c.locale, moment, c.picture, c.calendar));
        EXPECT_EQ(text, c.text) << c.locale << ' ' << narrow(c.picture);
    }
    CString text(u"before");
    EXPECT_FALSE(formatDatePicture(text, 1033, {.year = 2003, .month = 2, .day = 29}, u"d"));
    EXPECT_TRUE(text.empty());
    EXPECT_TRUE(formatDatePicture(text, 1033, moment, CString(300, u'-') + u"d"));
    EXPECT_EQ(text.length(), 301);
}

}  // namespace varnock
