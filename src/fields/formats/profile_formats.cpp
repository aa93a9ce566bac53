// Changes the default formats as the application's settings say. Each format has its own prefix, as in
// CurrencyDecimalPlaces=0. Options don't change if their setting is missing or has an unknown word.
#include <algorithm>
#include <span>

#include "fields/formats/default_formats.h"
#include "foundation/settings/app_settings.h"

namespace varnock {

namespace {

constexpr TextView section = u"NewObject";

using Words = std::span<const TextView>;
constexpr TextView noYes[] = {u"No", u"Yes"};
constexpr TextView offOn[] = {u"Off", u"On"};
constexpr TextView negativeTypes[] = {u"None", u"Leading", u"Trailing", u"Bracketed"};
constexpr TextView roundingTypes[] = {
    u"None",    u"0.0000000001", u"0.000000001", u"0.00000001", u"0.0000001", u"0.000001",
    u"0.00001", u"0.0001",       u"0.001",       u"0.01",       u".1",        u"1",
    u"10",      u"100",          u"1000",        u"10000",      u"100000",    u"1000000"};
constexpr TextView symbolTypes[] = {u"None", u"Fixed", u"Float"};
constexpr TextView outputTypes[] = {u"TrueFalse", u"TF", u"YesNo", u"YN", u"10"};
constexpr TextView dateTimeOrders[] = {u"DateThenTime", u"TimeThenDate", u"DateOnly", u"TimeOnly"};
constexpr TextView windowsDefaultTypes[] = {u"LongDate", u"ShortDate", u"None"};
constexpr TextView dateOrders[] = {u"YMD", u"DMY", u"MDY"};
constexpr TextView calendars[] = {u"", u"Gregorian", u"GregorianEnglish", u"Japanese"};  // numbered from 1
constexpr TextView shortLong[] = {u"Short", u"Long", u"None"};
constexpr TextView monthTypes[] = {u"Numeric", u"Leading", u"Short", u"Long", u"None"};
constexpr TextView dayTypes[] = {u"Numeric", u"Leading", u"None"};
constexpr TextView dayPositions[] = {u"Leading", u"Trailing"};
constexpr TextView timeBases[] = {u"12Hour", u"24Hour"};
constexpr TextView amPmTypes[] = {u"Before", u"After"};
constexpr TextView timeElements[] = {u"Numeric", u"NoZero", u"None"};
constexpr TextView textFormats[] = {u"Uninterpreted", u"RTF", u"HTML"};

class ProfileReader {
public:
    explicit ProfileReader(const char16_t* prefix) : prefix_(prefix) {}

    // Sets the option to the index of its word in `words`.
    template <class Option>
    void word(const char16_t* key, Words words, Option& option) const {
        const CString text = getAppProfileString(section, prefix_ + key, {});
        const auto found = std::ranges::find(words, text.view());
        if (!text.empty() && found != words.end()) option = static_cast<Option>(found - words.begin());
    }
    void yesNo(const char16_t* key, bool& option) const { word(key, noYes, option); }
    void text(const char16_t* key, CString& option) const {
        option = getAppProfileString(section, prefix_ + key, option);
    }
    template <class Option>
    void number(const char16_t* key, Option& option) const {
        option = static_cast<Option>(getAppProfileInt(section, prefix_ + key, static_cast<LONG>(option)));
    }

private:
    CString prefix_;
};

void readCommon(const ProfileReader& profile, RDCommonFieldFormat& format) {
    profile.yesNo(u"SuppressIfDuplicate", format.suppressIfDuplicated);
    profile.yesNo(u"UseSystemDefaults", format.useSystemDefaults);
}

void readNumber(const ProfileReader& profile, RDNumericFieldFormat& format) {
    profile.yesNo(u"AccountingFormat", format.accountingFormat);
    profile.yesNo(u"SuppressIfZero", format.suppressIfZero);
    profile.word(u"NegativeType", negativeTypes, format.negativeType);
    profile.yesNo(u"ReverseSign", format.displayReverseSign);
    profile.yesNo(u"ThousandSeparator", format.thousandsSeparators);
    profile.yesNo(u"LeadingZero", format.useLeadingZero);
    LONG decimals = format.decimalPlaces();
    profile.number(u"DecimalPlaces", decimals);
    if (decimals >= 0) {
        format.setDecimalPlaces(static_cast<WORD>(std::min<LONG>(decimals, format.maxDecimalPlaces)));
    }
    RoundingType rounding = format.roundingType();
    profile.word(u"RoundingType", roundingTypes, rounding);
    format.setRoundingType(rounding);
    profile.word(u"SymbolType", symbolTypes, format.currencySymbolType);
    profile.yesNo(u"OneSymbolPerPage", format.useOneSymbolPerPage);
    // "CurrencyOutsideNegative=Yes" means inside, because existing settings rely on it.
    bool leading = format.isCurrencyLeading();
    bool insideNegative = format.isCurrencyInsideNegative();
    profile.yesNo(u"LeftCurrency", leading);
    profile.yesNo(u"CurrencyOutsideNegative", insideNegative);
    format.setCurrencyPosition(leading, insideNegative);
    profile.text(u"ThousandSymbol", format.thousandSymbol);
    profile.text(u"DecimalSymbol", format.decimalSymbol);
    profile.text(u"Symbol", format.currencySymbol);
    profile.yesNo(u"AllowFieldClipping", format.allowFieldClipping);
    profile.text(u"ZeroValue", format.zeroValueString);
}

void readDate(const ProfileReader& profile, RDDateFieldFormat& format) {
    profile.word(u"WindowsDefaultType", windowsDefaultTypes, format.windowsDefaultType);
    profile.word(u"Order", dateOrders, format.dateOrder);
    profile.word(u"CalendarType", calendars, format.calendarType);
    profile.word(u"EraType", shortLong, format.eraType);
    profile.word(u"YearType", shortLong, format.yearType);
    profile.word(u"MonthType", monthTypes, format.monthType);
    profile.word(u"DayType", dayTypes, format.dayType);
    // Two names for the same option; the second one wins.
    profile.word(u"LeadingDayType", shortLong, format.leadingDayType);
    profile.word(u"DayOfWeekType", shortLong, format.leadingDayType);
    profile.text(u"Separator0", format.prefixSeparator);
    profile.text(u"Separator1", format.firstSeparator);
    profile.text(u"Separator2", format.secondSeparator);
    profile.text(u"Separator3", format.suffixSeparator);
    profile.text(u"LeadingDaySeparator", format.leadingDaySeparator);
    profile.text(u"DayOfWeekSeparator", format.leadingDaySeparator);
    profile.word(u"DayOfWeekPosition", dayPositions, format.leadingDayPosition);
}

void readTime(const ProfileReader& profile, RDTimeFieldFormat& format) {
    profile.word(u"TimeBase", timeBases, format.timeBase);
    profile.word(u"AMPMType", amPmTypes, format.amPmType);
    profile.word(u"HourType", timeElements, format.hourType);
    profile.word(u"MinuteType", timeElements, format.minuteType);
    profile.word(u"SecondType", timeElements, format.secondType);
    profile.text(u"PMString", format.pmString);
    profile.text(u"AMString", format.amString);
    profile.text(u"MinuteSecondSeparator", format.minuteSecondSeparator);
    profile.text(u"HourMinuteSeparator", format.hourMinuteSeparator);
}

void readText(const ProfileReader& profile, RDStringFieldFormat& format) {
    profile.word(u"WordWrap", offOn, format.wordWrap);
    profile.number(u"FirstLineIndent", format.firstLineIndent);
    profile.number(u"LeftIndent", format.leftIndent);
    profile.number(u"RightIndent", format.rightIndent);
    profile.number(u"MaxNLines", format.maximumLines);
    profile.word(u"TextInterpretation", textFormats, format.textFormat);
}

}  // namespace

void RDDefaultFieldFormats::readProfile() {
    const auto read = [](const char16_t* prefix, RDFieldFormat& format, auto&& readParts) {
        const ProfileReader profile(prefix);
        readCommon(profile, format.common());
        readParts(profile);
    };
    read(u"Numeric", number_, [&](const ProfileReader& profile) { readNumber(profile, number_.number()); });
    read(u"Currency", currency_,
         [&](const ProfileReader& profile) { readNumber(profile, currency_.currency()); });
    read(u"Boolean", boolean_, [&](const ProfileReader& profile) {
        profile.word(u"OutputType", outputTypes, boolean_.boolean().outputType);
    });
    read(u"DateTime", dateTime_, [&](const ProfileReader& profile) {
        readDate(profile, dateTime_.date());
        readTime(profile, dateTime_.time());
        profile.word(u"DateTimeOrder", dateTimeOrders, dateTime_.dateTime().order);
        profile.text(u"SeparatorString", dateTime_.dateTime().separator);
    });
    read(u"Date", date_, [&](const ProfileReader& profile) { readDate(profile, date_.date()); });
    read(u"Time", time_, [&](const ProfileReader& profile) { readTime(profile, time_.time()); });
    read(u"Text", text_, [&](const ProfileReader& profile) { readText(profile, text_.string()); });
}

}  // namespace varnock
