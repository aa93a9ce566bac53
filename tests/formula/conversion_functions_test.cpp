#include "fields/formats/default_formats.h"
#include "formula/errors/evaluation_errors.h"
#include "support/formula_fixture.h"

namespace varnock {
namespace {

class Conversions : public FormulaTest {};

TEST_F(Conversions, WriteValuesAsText) {
    const std::pair<const char16_t*, const char16_t*> cases[] = {
        {u"ToText (1234.567)", u"1,234.57"},
        {u"CStr (-1234.567, 1)", u"-1,234.6"},
        {u"ToText (1234.567, 0, \"\")", u"1235"},
        {u"ToText (1234.567, 2, \".\", \",\")", u"1.234,57"},
        {u"ToText (1234.5, \"#,##0.00\")", u"1,234.50"},
        {u"ToText (1234.5, \"#,##0.00\", 2, \"'\", \"-\")", u"1'234-50"},
        {u"ToText (175666.6215, 3)", u"175,666.622"},
        {u"ToText (1234567.896, \"#,##0.00\")", u"1,234,567.90"},
        {u"ToText (12345678, \"#,##,##0\")", u"1,23,45,678"},
        {u"ToText (1234567, \"0\")", u"1234567"},
        {u"ToText (1.96, \"0.0\")", u"2.0"},
        {u"ToText (1234.5678, \"0.000\")", u"1234.568"},
        {u"ToText (1234.5678, \"0.000\", 1)", u"1234.600"},
        {u"ToText (5, \"#,##0.##\")", u"   5.00"},
        {u"ToText (-12.5, \"#,##0.00\")", u"-  12.50"},
        {u"ToText (-$5, \"#,##0.00\")", u"($   5.00)"},
        {u"ToText ($-5)", u"($5.00)"},
        {u"ToText (True)", u"True"},
        {u"ToText (\"abc\")", u"abc"},
        {u"ToText (CDate (2005, 3, 7), \"dd.MM.yyyy\")", u"07.03.2005"},
        {u"ToText (CTime (21, 5, 0), \"h:mm tt\")", u" 9:05 PM"},
        {u"ToText (CTime (21, 5, 0), \"h:mm tt\", \"early\", \"late\")", u" 9:05 late"},
        {u"ToText (CDateTime (2005, 3, 7, 9, 5, 0), \"d/M H:mm\")", u" 7/3  9:05"},
        {u"ToText (CDate (0, 0, 0), \"yyyy-MM-dd\")", u""},
        {u"ToText (CDateTime (\"21:05\"), \"yyyy HH:mm\")", u" 21:05"},
        {u"Chr (256) & Chr (321)", u"A"},
        {u"ToWords (12.5, 2, 1)", u"twelve point five zero"},
        {u"\"No. \" & 12.5", u"No. 12.50"}};
    for (const auto& [formula, expected] : cases)
        EXPECT_EQ(valueOf(formula), text(expected)) << narrow(formula);
}

TEST_F(Conversions, ReadNumbers) {
    const std::pair<const char16_t*, double> cases[] = {
        {u"ToNumber (\"1,234.50\")", 1234.5},
        {u"CDbl (\"(12)\")", -12},
        {u"ToNumber (\"12-\")", -12},
        {u"ToNumber (\"$ 5\")", 5},
        {u"ToNumber (\"-$5\")", -5},
        {u"ToNumber (\"1,,2\")", 12},
        {u"ToNumber (\".5\")", 0.5},
        {u"ToNumber (ToText (-125000000000000000))", -1.25e17},
        {u"ToNumber (True)", 1},
        {u"ToNumber ($3)", 3},
        {u"Val (\"12abc\")", 12},
        {u"Val (\"1 2 3\")", 123},
        {u"Val (\"1-2\")", -12},
        {u"Val (\"-1-2\")", -1},
        {u"Val (\"abc\")", 0},
        {u"Val (\"1.2.3\")", 1.2}};
    for (const auto& [formula, expected] : cases)
        EXPECT_EQ(valueOf(formula), number(expected)) << narrow(formula);
    EXPECT_EQ(valueOf(u"CCur (\"0.29\")"), FLValue::currency(29));
    EXPECT_EQ(valueOf(u"CBool (0.001)"), truth(true));
    for (const char16_t* wrong : {u"1.2.3", u"", u"abc", u".", u"1e17", u"12e+017", u"1.5e+003"}) {
        EXPECT_EQ(valueOf(u"IsNumeric (\"" + CString(wrong) + u"\")"), truth(false));
        EXPECT_EQ(errorOf(u"ToNumber (\"" + CString(wrong) + u"\")"), evaluationErrors::notNumeric);
    }
    EXPECT_EQ(valueOf(u"NumericText (\"12-\")"), truth(true));
}

TEST_F(Conversions, ReadMomentsAsTheUserWritesThem) {
    const struct {
        const char* locale;
        const char16_t* formula;
        FLValue result;
    } cases[] = {
        {"da-DK", u"CTime (\"13.05.30\")", FLValue::time(47130)},
        {"da-DK", u"CTime (\"7.3.2005 13.05\")", FLValue::time(47100)},
        {"da-DK", u"IsTime (\"23.00.00\")", truth(true)},
        {"da-DK", u"CDate (\"13.05.30\") = CDate (2030, 5, 13)", truth(true)},
        {"th-TH", u"CDate (\"7/3/2567\") = CDate (2024, 3, 7)", truth(true)},
        {"ar-SA", u"CDate (\"26/1/1426\") = CDate (2005, 3, 7)", truth(true)},
        {"ru-RU", u"CDate (\"7 \u043C\u0430\u0440\u0442\u0430 2005\") = CDate (2005, 3, 7)", truth(true)},
    };
    for (const auto& [locale, formula, result] : cases) {
        setUserLocale(locale);
        EXPECT_EQ(valueOf(formula), result) << locale << ' ' << narrow(formula);
    }
    setUserLocale("en-US");
}

TEST_F(Conversions, UseTheGrammaticalFormOfTheMonthBesideADay) {
    setSystemLocale("pl-PL");
    EXPECT_EQ(valueOf(u"ToText (CDate (2005, 3, 17), \"d MMMM yyyy\")"), text(u"17 marca 2005"));
    EXPECT_EQ(valueOf(u"ToText (CDate (2005, 3, 7), \"dd MMMM\")"), text(u"07 marca"));
    EXPECT_EQ(valueOf(u"ToText (CDate (2005, 3, 17), \"MMMM yyyy\")"), text(u"marzec 2005"));
    setSystemLocale("en-US");
}

// In French-speaking Switzerland, a number is written 1 234,50 but an amount 1 234.50. Users type ordinary
// spaces and straight apostrophes, and texts may come from another version of the locale data.
TEST_F(Conversions, ReadNumbersAndAmountsThatHaveOtherSeparators) {
    for (const auto& [locale, typed] : {std::pair("fr-CH", u"\"1 234,50\""),
                                        {"fr-CH", u"\"1'234,50\""},
                                        {"de-CH", u"\"1'234.50\""},
                                        {"de-CH", u"\"1\u2019234.50\""}}) {
        setUserLocale(locale);
        releaseDefaultFieldFormats();
        for (const char16_t* text : {u"ToText (1234.5)", u"ToText ($1234.5)", typed}) {
            EXPECT_EQ(valueOf(u"ToNumber (" + CString(text) + u")"), number(1234.5)) << narrow(text);
            EXPECT_EQ(valueOf(u"CCur (" + CString(text) + u")"), FLValue::currency(123450)) << narrow(text);
            EXPECT_EQ(valueOf(u"IsNumeric (" + CString(text) + u")"), truth(true)) << narrow(text);
        }
    }
    setUserLocale("en-US");
    releaseDefaultFieldFormats();
}

TEST_F(Conversions, ReportErrors) {
    const std::pair<const char16_t*, ErrorNumber> cases[] = {
        {u"ToText (1, 11)", evaluationErrors::decimalPlaces},
        {u"ToText (1, 1.5)", evaluationErrors::decimalPlaces},
        {u"ToWords (1, 11)", evaluationErrors::decimalPlaces},
        {u"ToWords (1, 2, 3)", evaluationErrors::formType},
        {u"ToText (1, \"abc\")", evaluationErrors::numberFormat},
        {u"ToText (1234567, \"#,,0\")", evaluationErrors::numberFormat},
        {u"ToText (CDate (2005, 3, 7), \"yyy\")", evaluationErrors::dateFormat},
        {u"ToText (CTime (1, 2, 3), \"hhh\")", evaluationErrors::timeFormat},
        {u"ToText (CDateTime (2005, 3, 7, 9, 5, 0), \"\")", evaluationErrors::dateTimeFormat}};
    for (const auto& [formula, error] : cases) EXPECT_EQ(errorOf(formula), error) << narrow(formula);
}

}  // namespace
}  // namespace varnock
