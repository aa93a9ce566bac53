// Functions with and without their optional arguments, and with the different types of values that they and
// the operators take.
#include "platform/text/code_page.h"
#include "support/formula_fixture.h"

namespace varnock {
namespace {

struct Variant {
    const char* formula;
    const char* value;  // as formula text
};

class FunctionVariants : public FormulaTest {
protected:
    void expect(std::span<const Variant> variants) {
        for (const auto& [formula, value] : variants)
            EXPECT_EQ(narrow(toFormulaText(valueOf(fromUtf8(formula)))), value) << formula;
    }
};

TEST_F(FunctionVariants, MakeDatesAndTimes) {
    const Variant variants[] = {
        // Spreadsheets count the days since 30 December 1899.
        {"CDateTime(36526.75)", "#2000-01-01 18:00:00#"},
        {"CDateTime(2024, 12, 31, 23, 59, 59)", "#2024-12-31 23:59:59#"},
        {"CDateTime(Date(2024, 2, 29), Time(21, 5, 9))", "#2024-02-29 21:05:09#"},
        {"CDateTime(Date(2024, 2, 29))", "#2024-02-29 00:00:00#"},
        {"CDateTime(36526 + 7 / 24)", "#2000-01-01 07:00:00#"},
        {"CTime(#2024-02-29 21:05:09#)", "#21:05:09#"},
        {"CDate(#2024-02-29 21:05:09#)", "#2024-02-29#"},
        {"Date(2024, 2, 29) + Time(21, 5, 9)", "#2024-02-29 21:05:09#"},
        {"1 + Date(2024, 2, 29)", "#2024-03-01#"},
        {"IIf(1 > 2, Date(2024, 3, 1), #2024-03-01 08:00:00#)", "#2024-03-01 08:00:00#"},
        {"Time(0, 30, 0) - 3600", "#23:30:00#"},
        // Month 0 is December of the year before, and day 0 the last one of the month before.
        {"DateSerial(2024, 1 - 1, 15)", "#2023-12-15#"},
        {"DateSerial(2024, 14, -1)", "#2025-01-30#"},
        {"TimeSerial(10, -15, 0)", "#09:45:00#"},
        {"DateAdd('yyyy', 1, #2024-01-15#)", "#2025-01-15 00:00:00#"},
        {"DateAdd('h', 1, Date(2024, 3, 1))", "#2024-03-01 01:00:00#"},
        {"DateDiff('h', #2024-03-01 08:59:00#, #2024-03-01 09:01:00#)", "1"},
        {"DateDiff('w', #2024-03-10#, #2024-03-01#)", "-1"},
    };
    expect(variants);
}

TEST_F(FunctionVariants, BeginWeeksOnTheDayThatIsGiven) {
    // 3 March 2024 and 1 January 2023 were Sundays.
    const Variant variants[] = {
        {"DayOfWeek(#2024-03-03#, qvMonday)", "7"},
        {"DatePart('w', #2024-03-03#, qvMonday)", "7"},
        {"WeekdayName(7, False, qvMonday) & WeekdayName(1, True)", "\"SundaySun\""},
        {"DateDiff('ww', #2024-03-02#, #2024-03-03#)", "1"},
        {"DateDiff('ww', #2024-03-02#, #2024-03-03#, qvMonday)", "0"},
        {"DatePart('ww', #2023-01-08#, qvSunday, qvFirstFullWeek)", "2"},
        {"DatePart('ww', #2023-01-08#, qvMonday, qvFirstJan1)", "2"},
    };
    expect(variants);
    setUserLocale("de-DE");
    EXPECT_EQ(valueOf(u"DayOfWeek(#2024-03-03#, qvUseSystem)"), number(7));
    // Most days of the week of 3 January 2021 were in December, so it is the last one of 2020.
    EXPECT_EQ(valueOf(u"DatePart('ww', #2021-01-03#, qvUseSystem, qvUseSystem)"), number(53));
    setUserLocale("en-US");
}

TEST_F(FunctionVariants, SearchAndChangeTexts) {
    const Variant variants[] = {
        {"InStr('North Sea', 'SEA')", "0"},
        {"InStr('North Sea', 'SEA', 1)", "7"},
        {"InStr(2, 'a-b-c', '-')", "2"},
        {"InStr(8, 'North Sea, Red Sea', 'SEA', 1)", "16"},
        {"InStrRev('a/b/c', '/', 3)", "2"},
        {"InStrRev('North Sea', 'SEA', -1, 1)", "7"},
        {"Length(Mid(Space(300), 2))", "299"},
        {"Replace('1--2--3', '--', '-')", "\"1-2-3\""},
        {"Replace('1-2-3', '-', '+', 3)", "\"2+3\""},
        {"Replace('1-2-3', '-', '+', 1, 1)", "\"1+2-3\""},
        {"Replace('Ink, ink', 'INK', 'pen', 1, -1, 1)", "\"pen, pen\""},
        {"Join(Split('a-b-c', '-', 2))", "\"a b-c\""},
        {"Join(Split('1x2X3', 'X', -1, 1))", "\"1 2 3\""},
        {"Join(Filter(['pen', 'ink'], 'k', False))", "\"pen\""},
        {"Join(Filter(['pen', 'Ink'], 'i', True, 1))", "\"Ink\""},
        {"ProperCase(\"mary smith-o'neil\")", "\"Mary Smith-O'Neil\""},
        {"AscW('\u20AC')", "8364"},
    };
    expect(variants);
}

TEST_F(FunctionVariants, WriteAndReadValues) {
    const Variant variants[] = {
        {"ToText(#2005-03-07 00:30:00#, 'yyMMdd hh:mm tt')", "\"050307 12:30 AM\""},
        {"ToText(#2005-03-07 12:30:00#, 'hh:mm tt')", "\"12:30 PM\""},
        {"ToWords(12.5)", "\"twelve and 50/100\""},
        {"CBool(-1)", "true"},
        // Calculations with currency values give currency values, except the ratio of two.
        {"'' & Round($2.345, 2) & ' ' & Abs(-$3) & ' ' & Sum([$1, $2])", "\"$2.35 $3.00 $3.00\""},
        {"'' & 2 * $3 & ' ' & $3 / 2 & ' ' & $3 / $2", "\"$6.00 $1.50 1.50\""},
        {"'' & Remainder($7.50, $2) & ' ' & IIf(1 > 2, 5, $5)", "\"$1.50 $5.00\""},
        {"'' & #2005-03-07 10:30:00# & ' ' & Date(2005, 3, 7)", "\"3/7/2005  10:30:00AM 3/7/2005\""},
        {"Choose(3, 'low', 'high') & Switch(1 > 2, 'a', 2 > 3, 'b')", "\"\""},
    };
    expect(variants);
}

TEST_F(FunctionVariants, CompareMomentsAndRanges) {
    const Variant variants[] = {
        {"Time(8, 0, 0) < Time(9, 0, 0)", "true"},
        {"#2024-03-01 08:00:00# < #2024-03-01 09:00:00#", "true"},
        // A date means all of its day.
        {"#2024-03-01 08:00:00# > Date(2024, 3, 1)", "false"},
        {"#2024-03-01 08:00:00# <= Date(2024, 3, 1)", "true"},
        {"#2024-03-01 08:00:00# < Date(2024, 3, 1)", "false"},
        {"#2024-03-01 08:00:00# >= Date(2024, 3, 1)", "true"},
        {"Date(2024, 3, 1) < #2024-03-02 08:00:00#", "true"},
        {"#2024-03-01 08:00:00# in #2024-03-01 09:00:00# to Date(2024, 3, 1)", "false"},
        {"Count(Date(2024, 2, 27) to Date(2024, 3, 1))", "4"},
        {"Count(Date(2024, 2, 27) _to Date(2024, 3, 1))", "3"},
        {"Maximum(9 to 3)", "9"},
        {"'report'[-1] & 'report'[2 to_ 4]", "\"tep\""},
    };
    expect(variants);
}

// Long lists are looked up by keys instead, once they have been searched a few times.
TEST_F(FunctionVariants, FindOnlyEqualValuesInLongLists) {
    std::string mornings, codes;
    for (int day = 1; day <= 31; ++day) {
        mornings += "#2024-03-" + std::to_string(day) + " 08:00:00#, ";
        codes += "'A" + std::to_string(day) + "', ";
    }
    const auto countFound = [](const std::string& search) {
        return "local numberVar i; local numberVar found; for i := 1 to 31 do if " + search +
               "] then found := found + 1; found";
    };
    const std::string inMornings = " + i in [" + mornings + "#2024-02-01 08:00:00#";
    const std::string inCodes = "'a' & ToText(i, 0) in [" + codes + "'B1'";
    report.comparison = StringComparison::ignoreCase;
    EXPECT_EQ(valueOf(fromUtf8(countFound("#2024-02-29 08:00:00#" + inMornings))), number(31));
    EXPECT_EQ(valueOf(fromUtf8(countFound("#2024-02-29 09:00:00#" + inMornings))), number(0));
    EXPECT_EQ(valueOf(fromUtf8(countFound(inCodes))), number(31));
}

}  // namespace
}  // namespace varnock
