#include "fields/values/value_formatter.h"

#include <gtest/gtest.h>

#include "fields/definitions/special_variable_field.h"
#include "fields/definitions/summary_field.h"
#include "fields/formats/field_format.h"
#include "fields/formats/font_colour_format.h"
#include "fields/formats/object_format.h"
#include "fields/values/data_value.h"
#include "fields/values/display_numbers.h"
#include "foundation/drawing/draw_context.h"
#include "foundation/printing/printer.h"
#include "support/fonts.h"
#include "support/ink.h"
#include "support/text.h"

namespace varnock {
namespace {

template <class T>
CString display(ValueType type, const T& value, const RDFieldFormat& format, bool showCurrencySymbol = true) {
    ValueFormatter formatter;
    ValueBox box;
    box.showCurrencySymbol = showCurrencySymbol;
    EXPECT_EQ(formatter.formatStoredValue(type, &value, format, box), errors::none);
    return formatter.getFormattedText();
}
CString displayNumber(double value, const RDFieldFormat& format) {
    return display(ValueType::number, value * 100, format);
}

TEST(ValueFormatter, WritesNumbersAsTheirFormatSays) {
    struct Case {
        double value;
        WORD decimals;
        RoundingType rounding;
        const char16_t* text;
    };
    const Case cases[] = {{1234567.891, 2, RoundingType::toHundredth, u"1,234,567.89"},
                          {0, 0, RoundingType::toUnit, u"0"},
                          {2.5, 0, RoundingType::toUnit, u"3"},
                          {-2.5, 0, RoundingType::toUnit, u"-3"},
                          {1.005, 2, RoundingType::toHundredth, u"1.01"},
                          {1.2345, 4, RoundingType::toHundredth, u"1.2300"},
                          {1234567, 0, RoundingType::toThousand, u"1,235,000"},
                          {999.995, 2, RoundingType::toHundredth, u"1,000.00"},
                          {1e18, 2, RoundingType::toHundredth, u"1.00e+018"}};
    for (const Case& one : cases) {
        RDFieldFormat format;
        format.number().setRoundingType(one.rounding);
        format.number().setDecimalPlaces(one.decimals);
        EXPECT_EQ(displayNumber(one.value, format), one.text) << one.value;
    }

    RDFieldFormat format;
    format.number().useLeadingZero = false;
    EXPECT_EQ(displayNumber(0.5, format), u".50");
    EXPECT_EQ(displayNumber(0, format), u".00");
    RDFieldFormat whole(format);
    whole.number().setDecimalPlaces(0);
    EXPECT_EQ(displayNumber(0, whole), u"0");
    format.number().displayReverseSign = true;
    EXPECT_EQ(displayNumber(5, format), u"-5.00");
    EXPECT_EQ(displayNumber(-5, format), u"5.00");
    format.number().zeroValueString = u"nil";
    EXPECT_EQ(displayNumber(0.001, format), u"nil  ");
    format.number().decimalSymbol = u"::";
    format.number().thousandSymbol = u"--";
    EXPECT_EQ(displayNumber(-12345.25, format), u"12--345::25");
}

TEST(ValueFormatter, WritesWholeNumbers) {
    RDFieldFormat format;
    format.number().setDecimalPlaces(0);
    format.number().setRoundingType(RoundingType::toTen);
    EXPECT_EQ(display(ValueType::int32s, LONG{15}, format), u"20");
    EXPECT_EQ(display(ValueType::int32u, DWORD{15}, format), u"15");
    EXPECT_EQ(display(ValueType::int32s, LONG{2147483647}, format), u"2,147,483,650");
    EXPECT_EQ(display(ValueType::int8s, std::int8_t{-55}, format), u"-60");
    EXPECT_EQ(display(ValueType::int32u, DWORD{4294967295}, format), u"4,294,967,295");
    format.number().setDecimalPlaces(1);
    EXPECT_EQ(display(ValueType::int16u, WORD{7}, format), u"7.0");
}

TEST(ValueFormatter, PutsSignsAndSymbolsWhereTheyBelong) {
    using enum CurrencyPosition;
    using enum NegativeType;
    struct Case {
        CurrencyPosition position;
        NegativeType negative;
        const char16_t* text;
    };
    const Case cases[] = {{leadingInsideNegative, leadingMinus, u"$-5.00"},
                          {leadingOutsideNegative, leadingMinus, u"-$5.00"},
                          {trailingInsideNegative, trailingMinus, u"5.00-$"},
                          {trailingOutsideNegative, trailingMinus, u"5.00$-"},
                          {leadingInsideNegative, bracketed, u"$(5.00)"},
                          {leadingOutsideNegative, bracketed, u"($5.00)"},
                          {trailingOutsideNegative, bracketed, u"(5.00$)"},
                          {trailingInsideNegative, notNegative, u"5.00$"}};
    for (const CurrencySymbolType type :
         {CurrencySymbolType::fixedSymbol, CurrencySymbolType::floatingSymbol}) {
        for (const Case& one : cases) {
            RDFieldFormat format;
            format.currency().currencySymbolType = type;
            format.currency().currencyPosition = one.position;
            format.currency().negativeType = one.negative;
            EXPECT_EQ(display(ValueType::currency, -500.0, format), one.text);
        }
    }

    // A value without its currency symbol keeps the room for it, so that all digits are in the same column.
    RDFieldFormat format;
    format.currency().currencySymbolType = CurrencySymbolType::fixedSymbol;
    format.currency().useOneSymbolPerPage = true;
    EXPECT_EQ(display(ValueType::currency, 500.0, format, false), u"5.00");
    FormattedParts parts;
    ASSERT_EQ(writeNumber(parts, 500, format.currency(), {.showCurrencySymbol = false}), errors::none);
    EXPECT_EQ(parts.leadingFixed.full, u"$");
    EXPECT_EQ(parts.leadingFixed.shown, u"");
}

TEST(ValueFormatter, TellsWhatItCannotWrite) {
    ValueFormatter formatter;
    ValueBox box;
    const WORD value = 1;
    RDFieldFormat format;
    EXPECT_EQ(formatter.formatStoredValue(ValueType::blob, &value, format, box).value(), 30017);
    format.boolean().outputType = BooleanOutputType::yesOrNo;
    EXPECT_EQ(display(ValueType::boolean, value, format), u"Yes");
    EXPECT_EQ(display(ValueType::boolean, WORD{0}, format), u"No");
    EXPECT_EQ(formatter.formatStoredValue(ValueType::number, nullptr, format, box), errors::none);
    EXPECT_EQ(formatter.getFormattedText(), u"");
}

TEST(ValueFormatter, FindsText) {
    ValueFormatter formatter;
    ValueBox box;
    const char16_t text[] = u"Some\u00A0other text";
    ASSERT_EQ(formatter.formatStoredValue(ValueType::string, text, RDFieldFormat(), box), errors::none);
    LONG position = 0;
    EXPECT_TRUE(formatter.findText(u"e OTHER", position, false, false));
    EXPECT_EQ(position, 3);
    position = 6;
    EXPECT_FALSE(formatter.findText(u"ther", position, true, true));
    EXPECT_EQ(position, 6);
    EXPECT_TRUE(formatter.findText(u"text", position, true, true));
    EXPECT_EQ(position, 11);
}

class ValueDrawing : public testing::Test {
protected:
    static void SetUpTestSuite() { pinFonts(); }

    // Draws the value in a box one inch from the paper's corner, and returns the area that has ink.
    RECT drawn(ValueType type, const void* value, QVAlignment alignment, LONG width = 2880) {
        const BitmapPtr paper = whitePaper(600, 600);
        CZDrawContext screen{createBitmapContext(paper)};
        ValueBox box;
        box.fontColour = &fontColour_;
        box.alignment = alignment;
        EXPECT_EQ(formatter_.formatStoredValue(type, value, format_, box), errors::none);
        RECT bounds;
        formatter_.draw(screen, {1440, 1440, 1440 + width, 1800}, bounds);
        return inkBox(*paper);
    }

    std::unique_ptr<Printer> printer_ = createDefaultPrinter();
    FontManager fonts_{printer_.get()};
    RDFontColourInstance fontColour_{fonts_.getFont(u"Arial", fontFamily::swiss, fontPitch::variable, {200}),
                                     0};
    RDFieldFormat format_;
    ValueFormatter formatter_;
};

TEST_F(ValueDrawing, KeepsDigitsInTheirColumn) {
    format_.number().negativeType = NegativeType::bracketed;
    const double positive = 1100;
    const double negative = -1100;
    const RECT withoutSign = drawn(ValueType::number, &positive, QVAlignment::right);
    const RECT withSign = drawn(ValueType::number, &negative, QVAlignment::right);
    EXPECT_NEAR(withSign.right, 288, 2);
    EXPECT_GT(withSign.right, withoutSign.right + 2);

    const RECT left = drawn(ValueType::number, &positive, QVAlignment::left);
    EXPECT_NEAR(left.left, 100, 4);
    const RECT centred = drawn(ValueType::number, &positive, QVAlignment::centred);
    EXPECT_NEAR(centred.left - 96, 288 - centred.right, 5);
}

TEST_F(ValueDrawing, FillsABoxThatIsTooNarrow) {
    format_.number().allowFieldClipping = false;
    const double value = 12345678900;
    const RECT ink = drawn(ValueType::number, &value, QVAlignment::right, 720);
    // The marks (#) that replace the number fill the box, except for less than the width of one mark.
    EXPECT_NEAR(ink.left, 100, 4);
    EXPECT_NEAR(ink.right, 144, 4);
}

TEST_F(ValueDrawing, RotatesText) {
    DataValueView value(ValueType::string, u"Turned");
    RDReportObjectFormatInstance objectFormat;
    ValueBox box;
    box.fontColour = &fontColour_;
    for (const WORD rotation : {WORD{90}, WORD{270}}) {
        objectFormat.rotation = rotation;
        ASSERT_EQ(formatter_.formatForFieldObject(
                      {.value = &value, .format = &format_, .objectFormat = &objectFormat}, box),
                  errors::none);
        const BitmapPtr paper = whitePaper(600, 600);
        CZDrawContext screen{createBitmapContext(paper)};
        const RECT place{1440, 1440, 1800, 4320};
        RECT bounds;
        formatter_.draw(screen, place, bounds);
        const RECT ink = inkBox(*paper);
        EXPECT_GT(ink.height(), 2 * ink.width());
        // At 90 degrees, the text begins at the bottom and reads upwards. At 270 degrees, it begins at the
        // top.
        EXPECT_NEAR(rotation == 90 ? ink.bottom : ink.top, rotation == 90 ? 288 : 96, 4);
        EXPECT_GE(ink.left, 96);
        EXPECT_LE(ink.right, 120);
        RECT fitted;
        ASSERT_TRUE(formatter_.getTextBounds(place, fitted, true, true, screen, rotation));
        EXPECT_NEAR(screen.toDeviceRect(fitted).height(), ink.height(), 6);
    }
}

TEST_F(ValueDrawing, ShowsWhatTheObjectFormatAllows) {
    const LONG pages = -1;
    DataValueView value(ValueType::int32s, &pages);
    RDSpecialVarFieldDefinition pageCount(nullptr, QVSpecialVarType::totalPageCount);
    RDReportObjectFormatInstance objectFormat;
    objectFormat.displayString = u"shown";
    ValueBox box;
    box.fontColour = &fontColour_;
    FormattedFieldObject object{.value = &value, .format = &format_, .objectFormat = &objectFormat};
    const auto hasInk = [&] {
        EXPECT_EQ(formatter_.formatForFieldObject(object, box), errors::none);
        const BitmapPtr paper = whitePaper(600, 600);
        CZDrawContext screen{createBitmapContext(paper)};
        RECT bounds;
        formatter_.draw(screen, {0, 0, 2880, 1440}, bounds);
        return inkBox(*paper) != RECT();
    };
    EXPECT_TRUE(hasInk());
    EXPECT_EQ(formatter_.getFormattedText(), u"-1.00");
    object.showsDisplayString = true;
    EXPECT_TRUE(hasInk());
    EXPECT_EQ(formatter_.getFormattedText(), u"shown");
    objectFormat.visible = false;
    EXPECT_FALSE(hasInk());
    objectFormat.visible = true;
    // A count stays a whole number if it is shown as a percentage.
    object.showsDisplayString = false;
    RDFieldDefinition counted;
    RDSummaryFieldDefinition summary(
        nullptr, {.field = &counted, .operation = QVSummaryType::count, .gridPercentageKind = 1});
    object.field = &summary;
    EXPECT_TRUE(hasInk());
    EXPECT_EQ(formatter_.getFormattedText(), u"-1");
    // The number of pages isn't known yet, so nothing is shown.
    object.field = &pageCount;
    EXPECT_FALSE(hasInk());
}

}  // namespace
}  // namespace varnock
