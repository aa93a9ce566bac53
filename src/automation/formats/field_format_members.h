// The options of a field's format, for field objects and for fields within texts.
#pragma once

#include <functional>

#include "automation/formats/format_enumerations_interfaces.h"
#include "automation/formats/options.h"
#include "automation/frame/messages.h"
#include "fields/formats/field_format.h"
#include "model/objects/lengths.h"

namespace varnock {

class RDSection;

// A base class of the automation object, through which the options are read and changed.
class FieldFormatOwner {
public:
    virtual const RDFieldFormat& formatInEffect() = 0;
    virtual ValueType formattedType() = 0;
    virtual RDSection& owningSection() = 0;
    virtual void changeFormat(const std::function<void(RDFieldFormat&)>& apply) = 0;

protected:
    ~FieldFormatOwner() = default;
};

// Whether setting an option by hand ends the use of the user's regional settings.
enum class Defaults { stay, end, endForCurrency };

// Lets `Option` read and change one part of the format.
template <class Part>
struct FormatPart {
    using Owner = FieldFormatOwner;

    static Part& of(RDFieldFormat& format, ValueType type);
    void admit(Owner&) const {}
    const Part& read(Owner& owner) const {
        return of(const_cast<RDFieldFormat&>(owner.formatInEffect()), owner.formattedType());
    }
    void change(Owner& owner, const std::function<void(Part&)>& apply) const;
    void confirm(Owner& owner) const;

    Defaults defaults;
    // What happens if an option is set to the value that the user's settings give anyway. For most options,
    // these settings stay in use, so that other users still get their own.
    Defaults whenConfirmed = Defaults::stay;
};

// Converts line spacing to and from its stored form, in which multiples have 16 binary places.
LONG storedLineSpacing(double spacing, host::QVLineSpacingType type);
double shownLineSpacing(LONG stored, LineSpacingType type);

namespace field_format {

using Id = ConditionId;
using Common = RDCommonFieldFormatInstance;
using Number = RDNumericFieldFormatInstance;
using Date = RDDateFieldFormatInstance;
using Time = RDTimeFieldFormatInstance;
using Text = RDStringFieldFormatInstance;

inline constexpr FormatPart<RDCommonFieldFormat> common{Defaults::stay};
inline constexpr FormatPart<RDNumericFieldFormat> number{Defaults::end};
// For amounts, even setting the current value ends the use of regional settings, because the settings of
// another user could round the amounts or cut off their decimals.
inline constexpr FormatPart<RDNumericFieldFormat> decimals{Defaults::end, Defaults::endForCurrency};
inline constexpr FormatPart<RDNumericFieldFormat> numberSign{Defaults::end, Defaults::end};
inline constexpr FormatPart<RDNumericFieldFormat> symbol{Defaults::endForCurrency};
inline constexpr FormatPart<RDNumericFieldFormat> symbolOnPage{Defaults::stay};
inline constexpr FormatPart<RDBooleanFieldFormat> boolean{Defaults::stay};
inline constexpr FormatPart<RDDateFieldFormat> date{Defaults::end};
inline constexpr FormatPart<RDDateFieldFormat> dateForm{Defaults::end, Defaults::end};
inline constexpr FormatPart<RDTimeFieldFormat> time{Defaults::end};
inline constexpr FormatPart<RDTimeFieldFormat> timeForm{Defaults::end, Defaults::end};
inline constexpr FormatPart<RDStringFieldFormat> text{Defaults::stay};

// An option for the type or position of the currency symbol. A change of the option also adapts the symbol's
// text if that is the default one.
template <class Value>
struct SymbolOption : Plain<Number, Value> {
    constexpr SymbolOption(Value Number::*option) : Plain<Number, Value>{option} {}
    void store(Number& record, Value value) const {
        const Number former = record;
        record.*this->member = value;
        record.followChangedSymbol(former);
    }
};

struct DecimalsOption : Accessed<Number, WORD> {
    constexpr DecimalsOption()
        : Accessed{&Number::decimalPlaces, &Number::setDecimalPlaces, 0, Number::maxDecimalPlaces} {}
    void store(Number& record, WORD places) const {
        const Number former = record;
        record.setDecimalPlaces(places);
        record.followChangedDecimals(former);
    }
};

struct Members {
    static constexpr Option SuppressIfDuplicated{common, Plain{&Common::suppressIfDuplicated},
                                                 Id::suppressIfDuplicated};
    static bool UseSystemDefaults(FieldFormatOwner& owner) { return common.read(owner).useSystemDefaults; }
    static void UseSystemDefaults(FieldFormatOwner& owner, bool on);

    // --- Numbers and amounts
    static constexpr Option SuppressIfZero{number, Plain{&Number::suppressIfZero}, Id::suppressIfZero};
    static constexpr Option NegativeType{number, Plain{&Number::negativeType}, Id::negativeType};
    static constexpr Option ThousandsSeparators{number, Plain{&Number::thousandsSeparators},
                                                Id::thousandsSeparators};
    static constexpr Option UseLeadingZero{number, Plain{&Number::useLeadingZero}, Id::useLeadingZero};
    static constexpr Option DecimalPlaces{decimals, DecimalsOption{}, Id::decimalPlaces};
    static constexpr Option RoundingType{decimals,
                                         Accessed{&Number::roundingType, &Number::setRoundingType,
                                                  host::qvRoundToTenBillionth, host::qvRoundToMillion},
                                         Id::roundingType};
    static constexpr Option ThousandSymbol{numberSign, Plain{&Number::thousandSymbol}, Id::thousandSymbol};
    static constexpr Option DecimalSymbol{numberSign, Plain{&Number::decimalSymbol}, Id::decimalSymbol};
    static constexpr Option DisplayReverseSign{number, Plain{&Number::displayReverseSign},
                                               Id::displayReverseSign};
    static constexpr Option ZeroValueString{number, Plain{&Number::zeroValueString}};
    static constexpr Option CurrencySymbolType{symbol, SymbolOption{&Number::currencySymbolType},
                                               Id::currencySymbolType};
    static constexpr Option CurrencyPositionType{symbol, SymbolOption{&Number::currencyPosition},
                                                 Id::currencyPosition};
    static CString CurrencySymbol(FieldFormatOwner& owner) { return symbol.read(owner).currencySymbol; }
    static void CurrencySymbol(FieldFormatOwner& owner, TextView given);
    static constexpr Option UseOneSymbolPerPage{symbolOnPage, Plain{&Number::useOneSymbolPerPage},
                                                Id::useOneSymbolPerPage};

    static constexpr Option BooleanOutputType{boolean, Plain{&RDBooleanFieldFormatInstance::outputType},
                                              Id::booleanOutputType};

    // --- Dates
    static auto DateWindowsDefaultType(FieldFormatOwner& owner) {
        return owner.formatInEffect().date().windowsDefaultType;
    }
    // Replaces all options of dates, and their formulas, by the user's long or short date.
    static void DateWindowsDefaultType(FieldFormatOwner& owner, host::QVDateWindowsDefaultType form);
    static constexpr Option DateOrder{dateForm, Plain{&Date::dateOrder}, Id::dateOrder};
    static constexpr Option YearType{date, Plain{&Date::yearType}, Id::yearType};
    static constexpr Option MonthType{date, Plain{&Date::monthType}, Id::monthType};
    static constexpr Option DayType{date, Plain{&Date::dayType}, Id::dayType};
    static constexpr Option LeadingDayType{date, Plain{&Date::leadingDayType}, Id::dayOfWeekType};
    static constexpr Option LeadingDayPosition{date, Plain{&Date::leadingDayPosition}, Id::dayOfWeekPosition};
    static constexpr Option LeadingDaySeparator{date, Plain{&Date::leadingDaySeparator},
                                                Id::dayOfWeekSeparator};
    static constexpr Option DateFirstSeparator{dateForm, Plain{&Date::firstSeparator},
                                               Id::dateFirstSeparator};
    static constexpr Option DateSecondSeparator{dateForm, Plain{&Date::secondSeparator},
                                                Id::dateSecondSeparator};
    static constexpr Option DatePrefixSeparator{date, Plain{&Date::prefixSeparator}, Id::datePrefixSeparator};
    static constexpr Option DateSuffixSeparator{date, Plain{&Date::suffixSeparator}, Id::dateSuffixSeparator};
    static constexpr Option DateEraType{date, Plain{&Date::eraType}, Id::eraType};
    static auto DateCalendarType(FieldFormatOwner& owner) { return date.read(owner).calendarType; }
    static void DateCalendarType(FieldFormatOwner& owner, host::QVDateCalendarType calendar);

    // --- Times
    static constexpr Option TimeBase{timeForm, Plain{&Time::timeBase}, Id::timeBase};
    static constexpr Option AmPmType{time, Plain{&Time::amPmType}, Id::amPmType};
    static constexpr Option HourType{time, Plain{&Time::hourType}, Id::hourType};
    static constexpr Option MinuteType{time, Plain{&Time::minuteType}, Id::minuteType};
    static constexpr Option SecondType{time, Plain{&Time::secondType}, Id::secondType};
    static constexpr Option PmString{timeForm, Plain{&Time::pmString}, Id::pmString};
    static constexpr Option AmString{timeForm, Plain{&Time::amString}, Id::amString};
    static constexpr Option MinuteSecondSeparator{timeForm, Plain{&Time::minuteSecondSeparator},
                                                  Id::minuteSecondSeparator};
    static constexpr Option HourMinuteSeparator{timeForm, Plain{&Time::hourMinuteSeparator},
                                                Id::hourMinuteSeparator};

    // --- Texts
    static constexpr Option MaxNumberOfLines{
        text, Bounded{&Text::maximumLines, 0, INT16_MAX, refusal::negativeValue}, Id::maxLines};
    static constexpr Option CharacterSpacing{text, Bounded{&Text::characterSpacing, 0, 500}};
    static constexpr Option FirstLineIndent{text, Bounded{&Text::firstLineIndent, -maxLength, maxLength}};
    static constexpr Option LeftIndent{text, Bounded{&Text::leftIndent, -maxLength, maxLength}};
    static constexpr Option RightIndent{text, Bounded{&Text::rightIndent, -maxLength, maxLength}};
    static constexpr Option TextFormat{text, Bounded{&Text::textFormat, 0, INT16_MAX}};
    static double LineSpacing(FieldFormatOwner& owner);
    static auto LineSpacingType(FieldFormatOwner& owner) { return text.read(owner).lineSpacingType; }
    static void SetLineSpacing(FieldFormatOwner& owner, double spacing, host::QVLineSpacingType type);
};

}  // namespace field_format

using FieldFormatMembers = field_format::Members;

}  // namespace varnock
