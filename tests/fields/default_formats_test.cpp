// The formats that fields begin with, from the user's locale and the application's settings.
#include <gtest/gtest.h>

#include "fields/formats/default_formats.h"
#include "foundation/modules/application.h"
#include "foundation/settings/app_settings.h"
#include "platform/locale/locale_items.h"
#include "platform/settings/profile.h"
#include "support/temp_folder.h"
#include "support/text.h"

namespace varnock {
namespace {

// Gives the profile functions the registry key and profile name they work under. The fixture owns
// one, so it exists while the settings are written and read.
class Application final : public CZWinApp {
public:
    Application() {
        setRegistryKey(u"Quillmark");
        setProfileName(u"Reports");
    }
    CString getResourceBaseName() const override { return {}; }
    GUID getTypeLibraryId() const override { return {}; }
};

// Gives each test its own settings file in a temporary folder and makes it start without shared
// defaults from an earlier test.
class DefaultFormats : public testing::Test {
protected:
    DefaultFormats() {
        profile::setFile(folder_.text("profile.ini"));
        releaseDefaultFieldFormats();
    }
    // The body runs before the members are destroyed, so the settings stop pointing to the file
    // while its folder still exists. The shared defaults are released last, so that none built
    // from this test's locale or file remain.
    ~DefaultFormats() override {
        setUserLocale("en-US");
        profile::setFile({});
        releaseDefaultFieldFormats();
    }
    void set(TextView key, TextView text) {
        // A failed ASSERT leaves this function but not the test that called it; the key in the
        // message tells which setting wasn't written.
        ASSERT_TRUE(writeAppProfileString(u"NewObject", key, text)) << narrow(key);
    }

    Application application_;
    TempFolder folder_;
};

// Returns digits for the decimals, sign, symbol type, symbol position and use of thousands separators, then
// the symbols for thousands, decimals and currency.
std::string describe(const RDNumericFieldFormatInstance& format) {
    // For example, "23211|,|.|$" means 2 decimals, sign type 3, symbol type 2, symbol position 1
    // and thousands separators in use, then the three symbols. The digits are the values of the
    // enumerations, so renumbering one of those changes the expected texts.
    std::string result = std::to_string(format.decimalPlaces());
    for (const LONG part : {LONG(format.negativeType), LONG(format.currencySymbolType),
                            LONG(format.currencyPosition), LONG(format.thousandsSeparators)}) {
        result += std::to_string(part);
    }
    for (const CString& text : {format.thousandSymbol, format.decimalSymbol, format.currencySymbol}) {
        result += '|' + narrow(text);
    }
    return result;
}

// Returns digits for the order, day, month, year and day of the week, then the texts between them.
std::string describe(const RDDateFieldFormatInstance& format) {
    // For example, "20012|/|/|" means order 2, day type 0, month type 0, year type 1 and weekday
    // type 2, then two slashes and an empty suffix.
    std::string result;
    for (const LONG part : {LONG(format.dateOrder), LONG(format.dayType), LONG(format.monthType),
                            LONG(format.yearType), LONG(format.leadingDayType)}) {
        result += std::to_string(part);
    }
    for (const CString& text : {format.firstSeparator, format.secondSeparator, format.suffixSeparator}) {
        result += '|' + narrow(text);
    }
    return result;
}

TEST_F(DefaultFormats, FollowTheUsersLocale) {
    struct Case {
        const char* locale;
        const char* number;
        const char* currency;
        const char* date;
        const char* longDate;
        TimeBase timeBase;
        TextView morning;
        LONG measurement;
        TextView listSeparator;
    };
    constexpr LONG inches = 2;
    constexpr LONG metric = 3;
    // Plain numbers have an empty currency symbol, while amounts carry the locale's own. The
    // German symbol includes the space that parts it from the number.
    const Case cases[]{{"en-US", "21011|,|.|", "23211|,|.|$", "20012|/|/|", "20311| |, |",
                        TimeBase::twelveHours, u"AM", inches, u","},
                       {"de-DE", "21011|.|,|", "21131|.|,| \\u20AC", "11112|.|.|", "10311|. | |",
                        TimeBase::twentyFourHours, u"AM", metric, u";"},
                       {"ja-JP", "21011|,|.|", "01211|,|.|\\uFFE5", "01112|/|/|", "00011|\\u5E74|\\u6708|",
                        TimeBase::twentyFourHours, u"午前", metric, u","}};
    for (const Case& c : cases) {
        SCOPED_TRACE(c.locale);
        ASSERT_TRUE(setUserLocale(c.locale));
        // Has to follow the change of locale, or the next call could return the defaults built for
        // the previous one.
        releaseDefaultFieldFormats();
        const RDDefaultFieldFormats& defaults = getDefaultFieldFormats();
        EXPECT_EQ(describe(defaults.getFormat(ValueType::number)->number()), c.number);
        EXPECT_EQ(describe(defaults.getFormat(ValueType::currency)->currency()), c.currency);
        EXPECT_EQ(describe(defaults.getFormat(ValueType::date)->date()), c.date);
        // The date part of a date with time follows the same short pattern as a plain date.
        EXPECT_EQ(describe(defaults.getFormat(ValueType::dateTime)->date()), c.date);
        EXPECT_EQ(describe(defaults.systemLongDateFormat().date()), c.longDate);
        const RDTimeFieldFormatInstance& time = defaults.getFormat(ValueType::time)->time();
        EXPECT_EQ(time.timeBase, c.timeBase);
        EXPECT_EQ(time.amString, c.morning);
        EXPECT_EQ(defaults.measurementSystem(), c.measurement);
        EXPECT_EQ(defaults.listSeparator(), c.listSeparator);

        // Integers share the locale's symbols with other numbers but show no decimals, and so
        // round to units.
        const RDNumericFieldFormatInstance& integer = defaults.getFormat(ValueType::int32s)->number();
        EXPECT_EQ(integer.decimalPlaces(), 0);
        EXPECT_EQ(integer.roundingType(), RoundingType::toUnit);
        EXPECT_EQ(integer.thousandSymbol, defaults.thousandSymbol());
    }
    // Types without a format give null, so callers must check the pointer before using it.
    EXPECT_FALSE(getDefaultFieldFormats().getFormat(ValueType::blob));
}

TEST_F(DefaultFormats, KnowThePatternsOfAmounts) {
    // The locale's pattern for negative amounts, and the options that follow from it: the types of the sign
    // and of the symbol, and the symbol's position.
    const std::pair<TextView, const char*> cases[]{{u"0", "321"}, {u"2", "120"},  {u"5", "123"},
                                                   {u"8", "113"}, {u"13", "212"}, {u"14", "311"},
                                                   {u"", "321"}};
    for (const auto& [pattern, options] : cases) {
        setUserLocaleItem(locale_item::negativeMoneyPattern, pattern);
        // Builds an object of its own instead of asking for the shared one, so each pattern is
        // read anew without a release.
        const RDDefaultFieldFormats defaults;
        // The first digit is the number of decimals, so substr(1, 3) takes the three after it:
        // "23211" gives "321". An empty pattern gives the same options as "0".
        EXPECT_EQ(describe(defaults.systemFormat().currency()).substr(1, 3), options) << narrow(pattern);
    }
    // If the locale has no decimal symbol, numbers are written with a point. Thousands separators are left
    // out if a locale doesn't form groups of three digits.
    setUserLocaleItem(locale_item::decimalSymbol, u"");
    setUserLocaleItem(locale_item::grouping, u"3;2;0");
    // Compared with the usual "21011", only the last digit changes: the separators are switched
    // off, but their symbol is still filled in.
    EXPECT_EQ(describe(RDDefaultFieldFormats().systemFormat().number()), "21010|,|.|");
}

TEST_F(DefaultFormats, AreChangedByTheApplicationsSettings) {
    // Formats follow the locale unless this setting says No. Currency is left out here, so its
    // format goes on following the locale, which the checks below rely on.
    for (const TextView prefix : {u"Numeric", u"Date", u"DateTime", u"Time", u"Text"}) {
        set(CString(prefix) + u"UseSystemDefaults", u"No");
    }
    set(u"NumericDecimalPlaces", u"4");
    set(u"NumericRoundingType", u"0.001");
    set(u"NumericSuppressIfZero", u"yes");
    set(u"NumericAccountingFormat", u"Yes");
    set(u"NumericLeftCurrency", u"No");
    set(u"NumericCurrencyOutsideNegative", u"No");
    set(u"NumericNegativeType", u"Sideways");
    set(u"CurrencyDecimalPlaces", u"-1");
    set(u"CurrencySuppressIfZero", u"Yes");
    set(u"BooleanOutputType", u"YN");
    set(u"DateCalendarType", u"Japanese");
    set(u"DateLeadingDayType", u"Short");
    set(u"DateDayOfWeekType", u"Long");
    set(u"DateSeparator3", u".");
    set(u"DateTimeOrder", u"MDY");
    set(u"DateTimeDateTimeOrder", u"TimeOnly");
    set(u"TimeSecondType", u"None");
    set(u"TextWordWrap", u"Off");
    set(u"TextLeftIndent", u"-30");
    // Built after all the settings are written, since it reads them while it is constructed.
    const RDDefaultFieldFormats defaults;

    const RDNumericFieldFormatInstance& number = defaults.getFormat(ValueType::number)->number();
    // 4 decimals come from the settings. The unknown word "Sideways" leaves the sign type at 1,
    // and the two answers No about the currency symbol lead to position 3.
    EXPECT_EQ(describe(number), "41031|,|.|$");
    EXPECT_EQ(number.roundingType(), RoundingType::toThousandth);
    // The setting was written as "yes", and only the spelling "Yes" switches the option on, as the
    // accounting format shows.
    EXPECT_FALSE(number.suppressIfZero);
    EXPECT_TRUE(number.accountingFormat);
    // The Numeric settings also reach the integer types.
    EXPECT_TRUE(defaults.getFormat(ValueType::int8u)->number().accountingFormat);
    // Options that a locale doesn't have, such as hiding zeros, come from the settings even if the format
    // follows the locale.
    const RDFieldFormat& currency = *defaults.getFormat(ValueType::currency);
    EXPECT_TRUE(currency.common().useSystemDefaults);
    EXPECT_TRUE(currency.currency().suppressIfZero);
    // The setting of -1 has no effect, and the 2 decimals remain.
    EXPECT_EQ(currency.currency().decimalPlaces(), 2);
    EXPECT_EQ(defaults.getFormat(ValueType::boolean)->boolean().outputType, BooleanOutputType::yOrN);
    const RDDateFieldFormatInstance& date = defaults.getFormat(ValueType::date)->date();
    EXPECT_EQ(date.calendarType, DateCalendarType::japanese);
    // Two settings name the type of the weekday, Short in one and Long in the other;
    // DateDayOfWeekType wins over DateLeadingDayType.
    EXPECT_EQ(date.leadingDayType, LeadingDayType::longDay);
    EXPECT_EQ(date.suffixSeparator, u".");
    const RDFieldFormat& dateTime = *defaults.getFormat(ValueType::dateTime);
    // The names are a prefix and an option, so "DateTimeOrder" is the Order of the DateTime
    // format, that is of day, month and year. Whether date or time comes first is
    // "DateTimeDateTimeOrder".
    EXPECT_EQ(dateTime.date().dateOrder, DateOrder::monthDayYear);
    EXPECT_EQ(dateTime.dateTime().order, DateTimeOrder::timeOnly);
    EXPECT_EQ(defaults.getFormat(ValueType::time)->time().secondType, TimeElementType::none);
    // The Text settings reach memo fields too. Unlike the decimals, the indent may be negative.
    const RDStringFieldFormatInstance& string = defaults.getFormat(ValueType::persistentMemo)->string();
    EXPECT_FALSE(string.wordWrap);
    EXPECT_EQ(string.leftIndent, -30);
}

TEST_F(DefaultFormats, KeepOptionsThatLocalesDoNotHave) {
    ASSERT_TRUE(setUserLocale("de-DE"));
    const RDDefaultFieldFormats& defaults = getDefaultFieldFormats();
    RDFieldFormat format;
    format.number().setDecimalPlaces(5);  // the rounding stays at hundredths
    format.number().suppressIfZero = true;
    format.number().currencySymbolType = CurrencySymbolType::floatingSymbol;
    format.dateTime().separator = u" um ";
    // Chooses which of the locale's date patterns is applied, so the date below gets the long
    // German one and not "11112|.|.|".
    format.date().windowsDefaultType = DateWindowsDefaultType::longDate;
    defaults.applySystemDefaults(format, ValueType::number);
    defaults.applySystemDefaults(format, ValueType::dateTime);
    EXPECT_EQ(describe(format.number()), "51131|.|,| \\u20AC");
    EXPECT_EQ(format.number().roundingType(), RoundingType::toHundredth);
    EXPECT_TRUE(format.number().suppressIfZero);
    EXPECT_EQ(describe(format.date()), "10311|. | |");
    EXPECT_EQ(format.dateTime().separator, u" um ");

    // Unlike applySystemDefaults, this replaces the number format as a whole: the 5 decimals and
    // the currency symbol are gone.
    defaults.applyDefaults(format, ValueType::number);
    EXPECT_EQ(describe(format.number()), "21011|.|,|");
}

TEST_F(DefaultFormats, ConvertFormatsWithTheTypesOfFields) {
    const RDDefaultFieldFormats& defaults = getDefaultFieldFormats();
    const auto convert = [&](RDFieldFormat& format, ValueType from, ValueType to) {
        return defaults.convertFormatForValueType(format, from, to);
    };
    // One format goes through all the conversions, so each step starts from what the one before it
    // left.
    RDFieldFormat format;
    format.number().suppressIfZero = true;
    format.number().thousandSymbol = u"'";
    EXPECT_EQ(convert(format, ValueType::int16s, ValueType::currency), errors::none);
    EXPECT_TRUE(format.currency().suppressIfZero);
    // Between types of numbers, options such as hiding zeros survive, but the symbols are set
    // anew: the apostrophe gives way to the comma.
    EXPECT_EQ(describe(format.currency()), "23211|,|.|$");
    EXPECT_EQ(convert(format, ValueType::currency, ValueType::int32s), errors::none);
    // Going to an integer type drops the decimals and hides the currency symbol, type 0, though
    // its text "$" is kept. The sign type 3 of the amount is kept as well.
    EXPECT_EQ(describe(format.number()), "03011|,|.|$");
    EXPECT_EQ(format.number().roundingType(), RoundingType::toUnit);
    EXPECT_EQ(convert(format, ValueType::int32s, ValueType::number), errors::none);
    // The 2 decimals and their rounding come back with a type that has fractions, but the sign
    // type stays 3 instead of the default 1.
    EXPECT_EQ(describe(format.number()), "23011|,|.|$");
    EXPECT_EQ(format.number().roundingType(), RoundingType::toHundredth);

    format.time().hourMinuteSeparator = u"h";
    format.date().firstSeparator = u"~";
    // A date has no time part in use, so that part is filled from the defaults and loses its "h".
    // The date part was in use and keeps its "~".
    EXPECT_EQ(convert(format, ValueType::date, ValueType::dateTime), errors::none);
    EXPECT_EQ(format.time().hourMinuteSeparator, u":");
    EXPECT_EQ(format.date().firstSeparator, u"~");

    // Equal types and types of different families are refused, so a caller has to treat
    // notSupported as a normal answer and choose a format in another way.
    const std::pair<ValueType, ValueType> unlike[]{{ValueType::number, ValueType::number},
                                                   {ValueType::boolean, ValueType::number},
                                                   {ValueType::string, ValueType::date},
                                                   {ValueType::date, ValueType::time}};
    for (const auto& [from, to] : unlike) EXPECT_EQ(convert(format, from, to), errors::notSupported);
}

}  // namespace
}  // namespace varnock
