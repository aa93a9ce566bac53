#include "foundation/text/number_text.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>

#include "platform/locale/locale_settings.h"
#include "support/text.h"

namespace varnock {

TEST(NumberText, WholeNumbersFillTheirWidth) {
    CString text;
    EXPECT_TRUE(formatUShort(text, 7, true, 3));
    EXPECT_EQ(text, u"007");
    EXPECT_TRUE(formatShort(text, -7, true, 4));
    EXPECT_EQ(text, u"-007");
    EXPECT_TRUE(formatLong(text, -7, false, 4));
    EXPECT_EQ(text, u"  -7");
    EXPECT_TRUE(formatULong(text, 4294967295u, true, 2));
    EXPECT_EQ(text, u"4294967295");
    EXPECT_FALSE(formatUShort(text, 7, true, 8));
}

TEST(NumberText, DoublesBecomeDigits) {
    struct Case {
        double value;
        int decimals;
        bool scaled;
        TextView text;
    };
    const Case cases[] = {
        {5, 3, false, u"0.050"},
        {0.0004, 2, true, u"0"},
        {0.006, 2, true, u"0.01"},
        {0, 2, true, u"0.00"},
        {0, 0, true, u"0"},
        {0.5, 0, true, u"1"},
        {2.5, 0, true, u"3"},
        {0.125, 2, true, u"0.13"},
        {-1234.5, 2, true, u"1234.50"},
        {99.995, 2, true, u"100.00"},
        {9.999, 2, true, u"10.00"},
        {0.1 + 0.2, 17, true, u"0.30000000000000000"},
        {12345678901234567.0, 0, true, u"12345678901234600"},
        {12345678901234567.0, 2, true, u"12345678901234600.00"},
        {1234567890123.4567, 4, true, u"1234567890123.4600"},
        {1e22, 1, true, u"10000000000000000000000.0"},
    };
    for (const Case& c : cases) {
        CString text;
        bool negative = false;
        EXPECT_TRUE(doubleToDigits(text, c.value, negative, c.decimals, c.scaled));
        EXPECT_EQ(text, c.text) << c.value;
        EXPECT_EQ(negative, c.value < 0);
    }
    NumberText text;
    bool negative = false;
    EXPECT_TRUE(doubleToDigits(text, std::numeric_limits<double>::max(), negative, 100, true));
    EXPECT_EQ(text.view().size(), 410u);
    EXPECT_FALSE(doubleToDigits(text, std::nan(""), negative, 2, true));
}

// Numbers with up to 15 decimals take a faster method, which must be as exact as the other.
TEST(NumberText, QuickDigitsAreExact) {
    std::mt19937_64 random(1);
    for (int i = 0; i < 100000; ++i) {
        const double value = static_cast<double>(random() % 100000000) / std::pow(10, random() % 9);
        bool negative = false;
        NumberText text;
        ASSERT_TRUE(doubleToDigits(text, value, negative, 8, true));
        char expected[64];
        std::snprintf(expected, sizeof expected, "%.8f", value);
        const double back = std::strtod(narrow(text.view()).c_str(), nullptr);
        ASSERT_EQ(back, value);
        if (text.view() != u"0") {
            ASSERT_EQ(narrow(text.view()), expected);
        }
    }
}

TEST(NumberText, ExponentsHaveThreeDigits) {
    struct Case {
        double value;
        int decimals;
        TextView text;
    };
    const Case cases[] = {{12345, 2, u"1.23e+004"}, {1.5e17, 1, u"1.5e+017"},
                          {0.00999, 0, u"1e-002"},  {0, 1, u"0.0e+000"},
                          {1e-300, 1, u"1.0e-300"}, {1 / 3.0, 16, u"3.3333333333333300e-001"}};
    CString text;
    bool negative = false;
    for (const Case& c : cases) {
        EXPECT_TRUE(doubleToExponent(text, c.value, negative, c.decimals, true));
        EXPECT_EQ(text, c.text);
    }
    EXPECT_TRUE(doubleToExponent(text, -std::numeric_limits<double>::infinity(), negative, 2, true));
    EXPECT_EQ(text, u"inf");
    EXPECT_TRUE(negative);
}

TEST(NumberText, FormatsWithASeparator) {
    EXPECT_EQ(formatNumber(1234.5, 2, u',', true), u"1234,50");
    EXPECT_EQ(formatNumber(1234.5, 6, u',', false), u"1234,5");
    EXPECT_EQ(formatNumber(1e20, 6, u'.', false), u"1e+020");
    EXPECT_EQ(formatNumber(1e300, 2, u'.', true).length(), 304);
    setSystemLocale("de-DE");
    EXPECT_EQ(formatNumberLocale(0.5, 1, true), u"0,5");
    setSystemLocale("en-US");
}

TEST(NumberText, ReadsNumbers) {
    struct Case {
        TextView text;
        double value;
        bool valid;
    };
    const Case cases[] = {
        {u"-12,5", -12.5, true},
        {u"12,5,5", 12.5, false},
        {u"  7", 7, true},
        {u"7 ", 7, false},
        {u"", 0, false},
        {u"-", 0, false},
        {u",5", 0.5, true},
        {u"5,", 5, true},
        {u"--5", 0, false},
        {u"1.5", 1, false},
        {u"0,1", 0.1, true},
        {u"123456789,123456789", 123456789.123456789, true},
        {u"0,00000000000000000000000000017", 1.7e-28, true},
        {u"1234567890123456789012345678", 1234567890123456789012345678.0, true},
    };
    for (const Case& c : cases) {
        bool valid = !c.valid;
        EXPECT_EQ(parseNumber(c.text, u',', valid), c.value) << narrow(c.text);
        EXPECT_EQ(valid, c.valid) << narrow(c.text);
    }
    EXPECT_EQ(parseInteger(u" \t-42x"), -42);
    EXPECT_EQ(parseInteger(u"+7"), 7);
    EXPECT_EQ(parseInteger(u"x"), 0);
    EXPECT_EQ(parseInteger(u"99999999999999999999999"), 2147483647);
}

}  // namespace varnock
