#include "fields/values/formula_literals.h"

#include <gtest/gtest.h>

#include "fields/formats/default_formats.h"
#include "fields/values/value_reader.h"
#include "foundation/dates/day_numbers.h"
#include "support/text.h"

namespace varnock {
namespace {

template <class T>
CString literal(ValueType type, const T& value, LiteralForm form = LiteralForm::first) {
    CString text;
    EXPECT_TRUE(formatValueAsFormulaLiteral(type, &value, form, text));
    return text;
}

TEST(FormulaLiterals, AreReadByFormulas) {
    const LONG day = makeDayNumber(2005, 3, 7);
    EXPECT_EQ(literal(ValueType::date, day, LiteralForm::plain), u"Date (2005, 03, 07)");
    EXPECT_EQ(literal(ValueType::date, noDay), u"CDate (0, 0, 0)");
    EXPECT_EQ(literal(ValueType::time, LONG{3725}), u"CTime (1, 02, 05)");
    const LONG moment[] = {day, 3725};
    EXPECT_EQ(literal(ValueType::dateTime, moment), u"CDateTime (2005, 03, 07, 01, 02, 05)");
    const LONG dayOnly[] = {day, noTime};
    EXPECT_EQ(literal(ValueType::dateTime, dayOnly, LiteralForm::plain), u"DateTime (2005, 03, 07, 0, 0, 0)");
    EXPECT_EQ(literal(ValueType::boolean, WORD{1}), u"True");
    EXPECT_EQ(literal(ValueType::number, 212.5), u"2.125");
    EXPECT_EQ(literal(ValueType::number, -123456700.0), u"-1234567.00");
    EXPECT_EQ(literal(ValueType::currency, -1250.0), u"$-12.50");
    EXPECT_EQ(literal(ValueType::currency, -1250.0, LiteralForm::basic), u"CCur (-12.50)");
    EXPECT_EQ(literal(ValueType::int16s, std::int16_t{-15}), u"-15");
}

TEST(ValueReader, ReadsWhatUsersType) {
    const auto day = [](LONG year, LONG month, LONG dayOfMonth) {
        return makeDayNumber(year, month, dayOfMonth);
    };
    struct Case {
        ValueType type;
        const char16_t* text;
        bool ok;
        double expected = 0;
    };
    using enum ValueType;
    const Case cases[] = {{number, u"(1,234.50)", true, -123450},
                          {number, u" 12- ", true, -1200},
                          {number, u"12a", false},
                          {number, u"1.2.3", false},
                          {number, u"12,50", false},
                          {number, u"1.234,567", false},
                          {number, u"12,34,567", true, 123456700},
                          {number, u"", false},
                          {currency, u"$ 5", true, 500},
                          {currency, u"-$5", true, -500},
                          {int8s, u"-128", true, -128},
                          {int8s, u"128", false},
                          {int8u, u"255", true, 255},
                          {int32u, u"4294967295", true, 4294967295.0},
                          {int32u, u"-1", false},
                          {boolean, u"true", true, 1},
                          {boolean, u"maybe", false},
                          {date, u"3/7/2005", true, static_cast<double>(day(2005, 3, 7))},
                          {date, u"cdate (2005, 3, 7)", true, static_cast<double>(day(2005, 3, 7))},
                          {date, u"March 7, 2005", true, static_cast<double>(day(2005, 3, 7))},
                          {date, u"0/0/0", true, noDay},
                          {date, u"5/7/99", false},
                          {date, u"13/45/2005", false},
                          {date, u"a/b/c", false},
                          {date, u"Date (2005", false},
                          {time, u"9:05 PM", true, 75900},
                          {time, u"12:10 am", true, 600},
                          {time, u"12:10 pm", true, 43800},
                          {time, u"3/7/2005 9:05", true, 32700},
                          {time, u"Time (1, 02, 05)", true, 3725},
                          {time, u"25:00", false},
                          {time, u"9:", false},
                          {dateTime, u"DateTime (2005, 3, 7, 1)", false},
                          {dateTime, u"nothing", false}};
    for (const Case& one : cases) {
        bool ok = !one.ok;
        const ValueCopy value = parseValueForType(one.type, one.text, &ok);
        EXPECT_EQ(ok, one.ok) << narrow(one.text);
        ASSERT_EQ(static_cast<bool>(value), one.ok) << narrow(one.text);
        if (!ok) continue;
        double read = 0;
        if (storedLength(one.type) == 8) {
            std::memcpy(&read, value.get(), 8);
        } else {
            std::int64_t whole = 0;
            std::memcpy(&whole, value.get(), storedLength(one.type));
            const int unused = 64 - 8 * static_cast<int>(storedLength(one.type));
            const bool isUnsigned = one.type == int8u || one.type == int32u;
            read = static_cast<double>(isUnsigned ? whole
                                                  : static_cast<std::int64_t>(whole << unused) >> unused);
        }
        EXPECT_EQ(read, one.expected) << narrow(one.text);
    }
    const ValueCopy moment = parseValueForType(dateTime, u"DateTime (2005, 3, 7, 1, 2, 5)");
    const LONG expected[] = {day(2005, 3, 7), 3725};
    EXPECT_EQ(moment, ValueCopy(dateTime, expected));
    EXPECT_EQ(parseValueFromText(string, 3, u"abcdef"), ValueCopy(string, u"abc"));
    LONG badIndex = 0;
    normalizeNumberText(u"12a", false, &badIndex);
    EXPECT_EQ(badIndex, 2);
}

}  // namespace
}  // namespace varnock
