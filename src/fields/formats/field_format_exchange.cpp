// Exchanges the format of a field with an outside component, which has a separate object for each part.
#include <algorithm>

#include "fields/formats/component_properties.h"
#include "fields/formats/field_format.h"
#include "fields/formats/format_component_interfaces.h"
#include "platform/com/class_registry.h"

namespace varnock {

namespace {

void moveOptions(ComponentProperties<IOutsideCommonFormat>& properties, RDCommonFieldFormatInstance& format) {
    using I = IOutsideCommonFormat;
    properties.move(&I::get_SuppressIfDuplicated, &I::put_SuppressIfDuplicated, format.suppressIfDuplicated);
    properties.move(&I::get_UseSystemDefaults, &I::put_UseSystemDefaults, format.useSystemDefaults);
}

void moveOptions(ComponentProperties<IOutsideBooleanFormat>& properties,
                 RDBooleanFieldFormatInstance& format) {
    using I = IOutsideBooleanFormat;
    properties.move(&I::get_OutputType, &I::put_OutputType, format.outputType);
}

void moveOptions(ComponentProperties<IOutsideNumberFormat>& properties,
                 RDNumericFieldFormatInstance& format) {
    using I = IOutsideNumberFormat;
    LONG decimals = format.decimalPlaces();
    RoundingType rounding = format.roundingType();
    properties.move(&I::get_DecimalPlaces, &I::put_DecimalPlaces, decimals);
    properties.move(&I::get_RoundingType, &I::put_RoundingType, rounding);
    if (properties.isReading()) {
        format.setDecimalPlaces(static_cast<WORD>(std::clamp<LONG>(decimals, 0, format.maxDecimalPlaces)));
        format.setRoundingType(rounding);
    }
    properties.move(&I::get_UseLeadingZero, &I::put_UseLeadingZero, format.useLeadingZero);
    properties.move(&I::get_NegativeType, &I::put_NegativeType, format.negativeType);
    properties.move(&I::get_CurrencySymbolType, &I::put_CurrencySymbolType, format.currencySymbolType);
    properties.move(&I::get_SuppressIfZero, &I::put_SuppressIfZero, format.suppressIfZero);
    properties.move(&I::get_ThousandsSeparators, &I::put_ThousandsSeparators, format.thousandsSeparators);
    properties.move(&I::get_ThousandSymbol, &I::put_ThousandSymbol, format.thousandSymbol);
    properties.move(&I::get_DecimalSymbol, &I::put_DecimalSymbol, format.decimalSymbol);
    properties.move(&I::get_CurrencySymbol, &I::put_CurrencySymbol, format.currencySymbol);
    properties.move(&I::get_OneSymbolPerPage, &I::put_OneSymbolPerPage, format.useOneSymbolPerPage);
    properties.move(&I::get_CurrencyPosition, &I::put_CurrencyPosition, format.currencyPosition);
    properties.move(&I::get_DisplayReverseSign, &I::put_DisplayReverseSign, format.displayReverseSign);
    properties.move(&I::get_ZeroValueString, &I::put_ZeroValueString, format.zeroValueString);
}

void moveOptions(ComponentProperties<IOutsideDateFormat>& properties, RDDateFieldFormatInstance& format) {
    using I = IOutsideDateFormat;
    properties.move(&I::get_YearType, &I::put_YearType, format.yearType);
    properties.move(&I::get_MonthType, &I::put_MonthType, format.monthType);
    properties.move(&I::get_DayType, &I::put_DayType, format.dayType);
    properties.move(&I::get_WindowsDefaultType, &I::put_WindowsDefaultType, format.windowsDefaultType);
    properties.move(&I::get_DateOrder, &I::put_DateOrder, format.dateOrder);
    properties.move(&I::get_DayOfWeekType, &I::put_DayOfWeekType, format.leadingDayType);
    properties.move(&I::get_DayOfWeekSeparator, &I::put_DayOfWeekSeparator, format.leadingDaySeparator);
    properties.move(&I::get_DayOfWeekPosition, &I::put_DayOfWeekPosition, format.leadingDayPosition);
    properties.move(&I::get_FirstSeparator, &I::put_FirstSeparator, format.firstSeparator);
    properties.move(&I::get_SecondSeparator, &I::put_SecondSeparator, format.secondSeparator);
    properties.move(&I::get_EraType, &I::put_EraType, format.eraType);
    properties.move(&I::get_CalendarType, &I::put_CalendarType, format.calendarType);
}

void moveOptions(ComponentProperties<IOutsideTimeFormat>& properties, RDTimeFieldFormatInstance& format) {
    using I = IOutsideTimeFormat;
    properties.move(&I::get_TimeBase, &I::put_TimeBase, format.timeBase);
    properties.move(&I::get_AmPmType, &I::put_AmPmType, format.amPmType);
    properties.move(&I::get_HourType, &I::put_HourType, format.hourType);
    properties.move(&I::get_MinuteType, &I::put_MinuteType, format.minuteType);
    properties.move(&I::get_SecondType, &I::put_SecondType, format.secondType);
    properties.move(&I::get_PmString, &I::put_PmString, format.pmString);
    properties.move(&I::get_AmString, &I::put_AmString, format.amString);
    properties.move(&I::get_MinuteSecondSeparator, &I::put_MinuteSecondSeparator,
                    format.minuteSecondSeparator);
    properties.move(&I::get_HourMinuteSeparator, &I::put_HourMinuteSeparator, format.hourMinuteSeparator);
}

void moveOptions(ComponentProperties<IOutsideDateTimeFormat>& properties,
                 RDDateTimeFieldFormatInstance& format) {
    using I = IOutsideDateTimeFormat;
    properties.move(&I::get_Order, &I::put_Order, format.order);
    properties.move(&I::get_Separator, &I::put_Separator, format.separator);
}

void moveOptions(ComponentProperties<IOutsideParagraphFormat>& properties,
                 RDStringFieldFormatInstance& format) {
    using I = IOutsideParagraphFormat;
    constexpr double maxLines = 1000;
    properties.move(&I::get_FirstLineIndent, &I::put_FirstLineIndent, format.firstLineIndent);
    properties.move(&I::get_LeftIndent, &I::put_LeftIndent, format.leftIndent);
    properties.move(&I::get_RightIndent, &I::put_RightIndent, format.rightIndent);
    // Exports exact line spacing as single spacing, because the outside component only has multiples of a
    // line.
    double lines = format.lineSpacingType == LineSpacingType::multiple
                       ? static_cast<double>(format.lineSpacing) / format.singleLineSpacing
                       : 1;
    properties.move(&I::get_LineSpacing, &I::put_LineSpacing, lines);
    if (properties.isReading() && lines > 0 && lines <= maxLines) {
        format.lineSpacingType = LineSpacingType::multiple;
        format.lineSpacing = static_cast<LONG>(lines * format.singleLineSpacing);
    }
}

void moveOptions(ComponentProperties<IOutsideStringFormat>& properties, RDStringFieldFormatInstance& format) {
    using I = IOutsideStringFormat;
    properties.move(&I::get_CharacterSpacing, &I::put_CharacterSpacing, format.characterSpacing);
    properties.move(&I::get_MaximumLines, &I::put_MaximumLines, format.maximumLines);
}

template <class Interface, class Options>
void writeObject(Interface& object, const Options& options) {
    Options written = options;
    ComponentProperties<Interface> properties(object, ExchangeDirection::write);
    moveOptions(properties, written);
}
template <class Interface, class Options>
void readObject(Interface& object, Options& options) {
    ComponentProperties<Interface> properties(object, ExchangeDirection::read);
    moveOptions(properties, options);
}

// Writes the indents and the line spacing to a separate object. If that can't be created, writes no options.
void writeObject(IOutsideStringFormat& object, const RDStringFieldFormatInstance& options) {
    CountedPtr<IOutsideParagraphFormat> paragraph;
    if (failed(createInstance(describeOutsideParagraphFormat.id, paragraph)) || !paragraph) return;
    writeObject<IOutsideParagraphFormat>(*paragraph, options);
    object.put_Paragraph(paragraph.get());
    writeObject<IOutsideStringFormat>(object, options);
}
void readObject(IOutsideStringFormat& object, RDStringFieldFormatInstance& options) {
    CountedPtr<IOutsideParagraphFormat> paragraph;
    if (succeeded(object.get_Paragraph(paragraph.out())) && paragraph) {
        readObject<IOutsideParagraphFormat>(*paragraph, options);
    }
    readObject<IOutsideStringFormat>(object, options);
}

}  // namespace

HRESULT RDFieldFormatInstance::exportToObject(IOutsideFieldFormat& target) const {
    using I = IOutsideFieldFormat;
    HRESULT result = S_OK;
    const auto give = [&]<class Interface>(const CoclassDescription& made, HRESULT (I::*put)(Interface*),
                                           const auto& part) {
        CountedPtr<Interface> object;
        result = createInstance(made.id, object);
        if (failed(result) || !object) return;
        if (part) writeObject(*object, *part);
        (target.*put)(object.get());
    };
    if (common()) give(describeOutsideCommonFormat, &I::put_Common, common_);
    if (boolean()) give(describeOutsideBooleanFormat, &I::put_Boolean, boolean_);
    if (number()) give(describeOutsideNumberFormat, &I::put_Number, number_);
    // Exports no date or time object if both parts exist, because the component would then take the value for
    // only a date or only a time.
    if ((date() || dateTime()) && !time()) give(describeOutsideDateFormat, &I::put_Date, date_);
    if ((time() || dateTime()) && !date()) give(describeOutsideTimeFormat, &I::put_Time, time_);
    if (dateTime()) give(describeOutsideDateTimeFormat, &I::put_DateTime, dateTime_);
    if (string()) give(describeOutsideStringFormat, &I::put_String, string_);
    return result;
}

HRESULT RDFieldFormat::importFromObject(IOutsideFieldFormat& source) {
    using I = IOutsideFieldFormat;
    HRESULT result = S_OK;
    const auto take = [&]<class Interface, class Options>(HRESULT (I::*get)(Interface**),
                                                          ConditionedFormat<Options>& part) {
        CountedPtr<Interface> object;
        result = (source.*get)(object.out());
        if (failed(result) || !object) return;
        part = ConditionedFormat<Options>();
        readObject(*object, static_cast<Options&>(part));
    };
    take(&I::get_Common, common());
    take(&I::get_Boolean, boolean());
    take(&I::get_Number, number());
    take(&I::get_Date, date());
    take(&I::get_Time, time());
    take(&I::get_DateTime, dateTime());
    take(&I::get_String, string());
    return result;
}

}  // namespace varnock
