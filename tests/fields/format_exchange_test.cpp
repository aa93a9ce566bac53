// Formats and their formulas, which are given to hosts and outside components and read back.
#include "fields/format_component.h"
#include "fields/formats/default_formats.h"
#include "fields/formats/font_colour_format.h"
#include "fields/formats/format_conditions_by_type.h"
#include "fields/formats/object_format.h"
#include "foundation/drawing/font_description.h"
#include "support/fonts.h"
#include "support/formula_fixture.h"

namespace varnock {
namespace {

class FormatExchange : public FormulaTest {
protected:
    // Returns the object that the component has under this name.
    template <class Object, class Interface, class Holder>
    static Object& part(Holder& holder, const std::string& name) {
        return static_cast<Object&>(*std::any_cast<CountedPtr<Interface>>(holder.values.at(name)));
    }

    FormatComponent component;
    CountedPtr<OutsideField> outsideField{new OutsideField};
    CountedPtr<OutsideReportObject> outsideObject{new OutsideReportObject};
};

TEST_F(FormatExchange, GivesAWholeFieldFormatPartByPart) {
    RDFieldFormat format;
    format.common().suppressIfDuplicated = true;
    format.boolean().outputType = BooleanOutputType::yesOrNo;
    format.number().setDecimalPlaces(3);
    format.number().currencySymbol = u"kr";
    format.number().displayReverseSign = true;
    format.currency().currencySymbol = u"unseen";
    format.dateTime().order = DateTimeOrder::timeThenDate;
    format.string().leftIndent = 40;
    format.string().lineSpacing = 0x18000;
    format.string().maximumLines = 5;
    ASSERT_EQ(format.exportToObject(*outsideField), S_OK);
    // A format with both dates and times is exported without its separate date and time formats. With one of
    // these, the component would take the value for only a date or only a time.
    EXPECT_EQ(outsideField->calls,
              "Common=object Boolean=object Number=object DateTime=object String=object ");
    EXPECT_EQ(
        (part<OutsideNumber, IOutsideNumberFormat>(*outsideField, "Number").calls),
        "DecimalPlaces=3 RoundingType=9 UseLeadingZero=-1 NegativeType=1 CurrencySymbolType=0 "
        "SuppressIfZero=0 ThousandsSeparators=-1 ThousandSymbol=, DecimalSymbol=. CurrencySymbol=kr "
        "OneSymbolPerPage=0 CurrencyPosition=0 DisplayReverseSign=-1 ZeroValueString=<Default Format> ");
    auto& string = part<OutsideString, IOutsideStringFormat>(*outsideField, "String");
    EXPECT_EQ(string.calls, "Paragraph=object CharacterSpacing=0 MaximumLines=5 ");
    EXPECT_EQ((part<OutsideParagraph, IOutsideParagraphFormat>(string, "Paragraph").calls),
              "FirstLineIndent=0 LeftIndent=40 RightIndent=0 LineSpacing=1.5 ");

    RDFieldFormat back;
    back.currency().currencySymbol = u"kept";
    ASSERT_EQ(back.importFromObject(*outsideField), S_OK);
    EXPECT_TRUE(back.common().suppressIfDuplicated);
    EXPECT_EQ(back.boolean().outputType, BooleanOutputType::yesOrNo);
    EXPECT_EQ(back.number().decimalPlaces(), 3);
    EXPECT_EQ(back.number().currencySymbol, u"kr");
    EXPECT_EQ(back.currency().currencySymbol, u"kept");
    EXPECT_EQ(back.dateTime().order, DateTimeOrder::timeThenDate);
    EXPECT_EQ(back.string().leftIndent, 40);
    EXPECT_EQ(back.string().lineSpacing, 0x18000);
    EXPECT_EQ(back.string().maximumLines, 5);
}

TEST_F(FormatExchange, GivesDatesAndTimesThatStandAlone) {
    RDFieldFormat format;
    format.date().firstSeparator = u"/";
    format.time().timeBase = TimeBase::twentyFourHours;
    ASSERT_EQ(setConditionFormulaByType(format.common(), 80, u"True", QVFormulaSyntax::varnock, fields(),
                                        IUnknown::iid),
              S_OK);
    for (const ValueType type : {ValueType::date, ValueType::time}) {
        CountedPtr<const RDFieldFormatInstance> evaluated;
        ASSERT_EQ(format.evaluate(&records, {}, type, evaluated), errors::none);
        ASSERT_EQ(evaluated->exportToObject(*outsideField), S_OK);
    }
    EXPECT_EQ(outsideField->calls, "Common=object Date=object Common=object Time=object ");
    EXPECT_EQ((part<OutsideDate, IOutsideDateFormat>(*outsideField, "Date").calls),
              "YearType=0 MonthType=1 DayType=1 WindowsDefaultType=1 DateOrder=0 DayOfWeekType=2 "
              "DayOfWeekSeparator= DayOfWeekPosition=0 FirstSeparator=/ SecondSeparator=- EraType=2 "
              "CalendarType=1 ");
    EXPECT_EQ((part<OutsideTime, IOutsideTimeFormat>(*outsideField, "Time").calls),
              "TimeBase=1 AmPmType=1 HourType=0 MinuteType=0 SecondType=0 PmString= PM AmString= AM "
              "MinuteSecondSeparator=: HourMinuteSeparator=: ");

    RDFieldFormat back;
    ASSERT_EQ(back.importFromObject(*outsideField), S_OK);
    EXPECT_EQ(back.date().firstSeparator, u"/");
    EXPECT_EQ(back.time().timeBase, TimeBase::twentyFourHours);
}

TEST_F(FormatExchange, GivesObjectFormatsWithTheirFormulas) {
    RDReportObjectFormat format;
    format.visible = false;
    format.horAlignment = static_cast<QVAlignment>(7);
    format.rotation = 270;
    format.hyperlinkText = u"link";
    const auto decide = [&](LONG type, const CString& text, QVFormulaSyntax syntax) {
        ASSERT_EQ(setConditionFormulaByType(format, type, text, syntax, fields(), IUnknown::iid), S_OK);
    };
    decide(63, u"formula = 3", QVFormulaSyntax::basic);
    decide(67, u"\"next\"", QVFormulaSyntax::varnock);
    ASSERT_EQ(format.writeToComponent(outsideObject.get()), S_OK);
    EXPECT_EQ(outsideObject->calls,
              "HorAlignment=2 SecondText= CanGrow=0 KeepTogether=-1 Suppress=-1 CloseAtPageBreak=0 CssClass= "
              "HyperlinkText=link HyperlinkSetting=6 Rotation=2 ConditionFormulas ConditionFormulas=object ");
    auto& formulas = part<OutsideFormulaList, IOutsideFormulas>(*outsideObject, "ConditionFormulas");
    EXPECT_EQ(formulas.calls, "3=object 8=object ");
    EXPECT_EQ((part<OutsideFormulaObject, IOutsideFormula>(formulas, "3").calls),
              "Text=formula = 3 Syntax=2 ");

    RDReportObjectFormat back;
    ASSERT_EQ(back.readFromComponent(outsideObject.get(), &fields()), S_OK);
    EXPECT_FALSE(back.visible);
    EXPECT_EQ(back.horAlignment, QVAlignment::centred);
    EXPECT_EQ(back.rotation, 270);
    EXPECT_EQ(back.hyperlinkText, u"link");
    EXPECT_EQ(formulas.calls, "3=object 8=object 2 0 3 1 4 5 8 6 ");
    EXPECT_EQ(back.getConditionFormula(ConditionId::hyperlinkText)->text(), u"\"next\"");
    // The formula still decides about the alignment after the component has returned the format.
    CountedPtr<const RDReportObjectFormatInstance> result;
    ASSERT_EQ(back.evaluateConditions(&records, {}, result), errors::none);
    EXPECT_EQ(result->horAlignment, QVAlignment::right);

    // If the component refuses an alignment, the export sets the default one instead. Any other refusal ends
    // the export.
    outsideObject->calls.clear();
    outsideObject->refused = {"HorAlignment"};
    EXPECT_EQ(format.writeToComponent(outsideObject.get()), E_ACCESSDENIED);
    EXPECT_EQ(outsideObject->calls, "HorAlignment=2 HorAlignment=0 ");
    outsideObject->refused = {"CanGrow"};
    EXPECT_EQ(back.readFromComponent(outsideObject.get(), &fields()), E_ACCESSDENIED);
    EXPECT_EQ(back.readFromComponent(nullptr, &fields()), E_OUTOFMEMORY);
}

TEST_F(FormatExchange, GivesFontsInPoints) {
    pinFonts();
    FontManager fonts;
    const RDFontColour format(fonts.getFont(u"Arial", 0x20, 2, {210, 1, 0, 0, 700}), 0x123456);
    const CountedPtr<OutsideText> outside(new OutsideText);
    ASSERT_EQ(format.exportToObject(outside.get()), S_OK);
    EXPECT_EQ((part<OutsideFontObject, IOutsideFont>(*outside, "Font").calls),
              "Name=Arial Size=105000 Italic=-1 Underline=0 StrikeOut=0 Weight=700 CharacterSet=1 ");

    RDFontColour back(fonts.getFont(u"Courier New", 0x30, 1, {400}), 1);
    ASSERT_EQ(back.importFromObject(outside.get(), fonts, fontGroup::size, false), S_OK);
    EXPECT_EQ(narrow(back.font->getFaceName()), "Arial");
    EXPECT_EQ(back.font->style(), (FontStyle{400, 1, 0, 0, 700}));
    EXPECT_EQ(back.colour, 0x123456u);
    outside->values.erase("Font");
    EXPECT_EQ(back.importFromObject(outside.get(), fonts, 0, true), E_FAIL);
}

TEST_F(FormatExchange, FormulasAreSetByTypeAndName) {
    LONG type = 0;
    EXPECT_EQ(getConditionFormulaTypeByName(u"suppressifduplicated", type), S_OK);
    EXPECT_EQ(type, 80);
    EXPECT_EQ(getConditionFormulaTypeByName(u"Rotation", type), E_INVALIDARG);

    RDNumericFieldFormat format;
    const auto set = [&](LONG formulaType, const CString& text) {
        EXPECT_EQ(setConditionFormulaByType(format, formulaType, text, QVFormulaSyntax::varnock, fields(),
                                            IUnknown::iid),
                  S_OK);
        return getConditionFormulaByType(format, formulaType);
    };
    constexpr LONG decimalPlaces = 100;
    constexpr LONG leadingZero = 102;
    constexpr LONG yearType = 120;
    constexpr LONG zeroValueString = 113;
    RDFormulaFieldDefinition* formula = set(leadingZero, u"True");
    ASSERT_TRUE(formula);
    EXPECT_EQ(set(leadingZero, u"False"), formula);
    CountedPtr<const RDNumericFieldFormatInstance> result;
    ASSERT_EQ(format.evaluateConditions(&records, {}, result), errors::none);
    EXPECT_FALSE(result->useLeadingZero);
    // For some options, such as the decimal places, each new text creates a new formula.
    const FieldReference first(set(decimalPlaces, u"1"), FieldClaim::hold);
    EXPECT_NE(set(decimalPlaces, u"2"), first.get());
    EXPECT_FALSE(set(yearType, u"1"));
    EXPECT_FALSE(set(zeroValueString, u"1"));
}

TEST_F(FormatExchange, PercentagesHaveTheirSignBehindTheNumber) {
    RDFieldFormat format;
    applyPercentageFormat(format, true);
    EXPECT_EQ(format.number().currencySymbol, u"%");
    EXPECT_EQ(format.currency().currencyPosition, CurrencyPosition::trailingOutsideNegative);
    EXPECT_FALSE(format.common().useSystemDefaults);
    applyPercentageFormat(format, false);
    EXPECT_EQ(format.number().currencySymbolType, CurrencySymbolType::noSymbol);
    EXPECT_EQ(format.currency().currencySymbol, u"$");
    EXPECT_TRUE(format.common().useSystemDefaults);
}

}  // namespace
}  // namespace varnock
