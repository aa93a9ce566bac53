// Values that are written as text in the user's locale, and read from it.
#include <gtest/gtest.h>

#include "fields/formats/default_formats.h"
#include "fields/values/value_formatter.h"
#include "fields/values/value_reader.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/text/number_text.h"
#include "platform/locale/locale_items.h"
#include "support/text.h"

namespace varnock {
namespace {

class ValueLocales : public testing::Test {
protected:
    ~ValueLocales() override { use("en-US"); }

    static void use(const char* tag) {
        setUserLocale(tag);
        releaseDefaultFieldFormats();
    }
    template <class T>
    static CString textOf(ValueType type, const T& value, DWORD flags = 0) {
        CString text;
        EXPECT_TRUE(formatValueToText(type, &value, text, flags));
        return text;
    }
    template <class T>
    static void expectBack(ValueType type, const T& value, TextView text) {
        bool ok = false;
        EXPECT_EQ(parseValueForType(type, text, &ok), ValueCopy(type, &value)) << narrow(text);
        EXPECT_TRUE(ok);
    }
};

TEST_F(ValueLocales, WriteValuesThatTheyReadAgain) {
    struct Case {
        const char* locale;
        const char16_t* number;
        const char16_t* currency;
        const char16_t* date;
        const char16_t* time;
    };
    const Case cases[] = {
        {"en-US", u"-1,234,567.89", u"($1,234,567.89)", u"3/7/2005", u" 9:05:30PM"},
        {"de-DE", u"-1.234.567,89", u"-1.234.567,89 \u20AC", u"07.03.2005", u"21:05:30"},
        {"ja-JP", u"-1,234,567.89", u"-\uFFE51,234,568", u"2005/03/07", u"21:05:30"},
        {"fr-FR", u"-1 234 567,89", u"-1 234 567,89 \u20AC", u"07/03/2005", u"21:05:30"},
        // Checks no amounts, because the version of the locale data decides whether Bulgaria has leva or
        // euros.
        {"bg-BG", u"-1 234 567,89", nullptr, u"7.03.2005 \u0433.", u"21:05:30"},
        {"ko-KR", u"-1,234,567.89", nullptr, u"2005. 3. 7.", u"\uC624\uD6C4 9:05:30"},
        {"th-TH", u"-1,234,567.89", u"-\u0E3F1,234,567.89", u"7/3/2548", u"21:05:30"},
        {"ar-SA", u"-1,234,567.89", u"-1,234,567.89 \u0631.\u0633.", u"26/1/1426", u" 9:05:30\u0645"}};
    const LONG day = makeDayNumber(2005, 3, 7);
    const LONG seconds = makeTimeSeconds(21, 5, 30);
    const LONG moment[] = {day, seconds};
    for (const Case& one : cases) {
        SCOPED_TRACE(one.locale);
        use(one.locale);
        EXPECT_EQ(textOf(ValueType::number, -123456789.0), one.number);
        if (one.currency) {
            EXPECT_EQ(textOf(ValueType::currency, -123456789.0), one.currency);
        }
        EXPECT_EQ(textOf(ValueType::date, day), one.date);
        EXPECT_EQ(textOf(ValueType::time, seconds), one.time);
        EXPECT_EQ(textOf(ValueType::dateTime, moment), CString(one.date) + u" " + one.time);

        expectBack(ValueType::int32s, LONG{-1234567}, textOf(ValueType::int32s, LONG{-1234567}));
        expectBack(ValueType::number, -123456789.0, textOf(ValueType::number, -123456789.0));
        expectBack(ValueType::currency, -123456700.0, textOf(ValueType::currency, -123456700.0));
        expectBack(ValueType::boolean, WORD{1}, textOf(ValueType::boolean, WORD{1}));
        expectBack(ValueType::date, day, one.date);
        expectBack(ValueType::time, seconds, one.time);
        expectBack(ValueType::dateTime, moment, textOf(ValueType::dateTime, moment));
    }
}

TEST_F(ValueLocales, KnowEveryPatternOfNegativeAmounts) {
    const TextView patterns[] = {u"($5.25)", u"-$5.25", u"$-5.25",  u"$5.25-", u"(5.25$)", u"-5.25$",
                                 u"5.25-$",  u"5.25$-", u"-5.25$",  u"-$5.25", u"5.25$-",  u"$5.25-",
                                 u"$-5.25",  u"5.25-$", u"($5.25)", u"(5.25$)"};
    int number = 0;
    for (const TextView pattern : patterns) {
        setUserLocale("en-US");
        CString setting;
        formatLong(setting, number);
        setUserLocaleItem(locale_item::negativeMoneyPattern, setting);
        releaseDefaultFieldFormats();
        EXPECT_EQ(textOf(ValueType::currency, -525.0), pattern) << number;
        expectBack(ValueType::currency, -525.0, pattern);
        ++number;
    }
}

TEST_F(ValueLocales, ShowMissingAndLongValues) {
    EXPECT_EQ(textOf(ValueType::date, noDay), u"0/0/0");
    EXPECT_EQ(textOf(ValueType::time, noTime), u"12:00:00 AM");
    EXPECT_EQ(textOf(ValueType::number, 212.5, valueTextFlag::allDecimals), u"2.125");
    EXPECT_EQ(textOf(ValueType::number, 200.0, valueTextFlag::allDecimals), u"2.00");
    const CString longText(70000, u'x');
    CString text;
    EXPECT_TRUE(formatValueToText(ValueType::string, longText.c_str(), text));
    EXPECT_EQ(text.length(), 65534);
    EXPECT_FALSE(formatValueToText(ValueType::blob, &text, text));
}

}  // namespace
}  // namespace varnock
