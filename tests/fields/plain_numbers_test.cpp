// Two ways to write a number must agree.
#include "fields/values/plain_numbers.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <random>

#include "fields/formats/default_formats.h"
#include "fields/formats/font_colour_format.h"
#include "fields/values/value_formatter.h"
#include "foundation/drawing/draw_context.h"
#include "foundation/printing/printer.h"
#include "platform/locale/locale_items.h"
#include "support/fonts.h"
#include "support/text.h"

namespace varnock {
namespace {

// Each instance runs under one locale tag, with a fresh fixture, so the random sequence starts
// again for every locale.
class PlainNumbersAndTheFormatter : public testing::TestWithParam<const char*> {
protected:
    static void SetUpTestSuite() { pinFonts(); }
    PlainNumbersAndTheFormatter() { use(GetParam()); }
    // Puts back en-US so that tests running later in this process don't inherit the last locale.
    ~PlainNumbersAndTheFormatter() override { use("en-US"); }

    static void use(const char* tag) {
        setUserLocale(tag);
        // Without this, getDefaultFieldFormats could still hand out formats made for the previous
        // locale.
        releaseDefaultFieldFormats();
    }

    // Returns 0 to limit - 1. The limit must be above zero, since it is the divisor.
    int below(int limit) { return static_cast<int>(random_() % static_cast<unsigned>(limit)); }
    bool oneIn(int count) { return below(count) == 0; }
    // The result refers into the list's own array, so a caller that passes a braced list must copy
    // it before its statement ends.
    template <class T>
    const T& oneOf(const std::initializer_list<T>& choices) {
        return choices.begin()[below(static_cast<int>(choices.size()))];
    }

    void change(RDNumericFieldFormat& format) {
        const std::initializer_list<CString> symbols = {u",", u".", u"\u00A0", u"\u066B", u"", u"::"};
        if (oneIn(2)) format.setDecimalPlaces(static_cast<WORD>(below(11)));
        if (oneIn(3)) format.setRoundingType(static_cast<RoundingType>(below(18)));
        if (oneIn(3)) format.negativeType = static_cast<NegativeType>(below(4));
        if (oneIn(3)) format.currencySymbolType = static_cast<CurrencySymbolType>(below(3));
        if (oneIn(3)) format.currencyPosition = static_cast<CurrencyPosition>(below(4));
        if (oneIn(6)) format.currencySymbol = oneOf<CString>({u"\u20AC", u"kr. ", u"", u"a long symbol "});
        if (oneIn(6)) format.thousandSymbol = oneOf(symbols);
        if (oneIn(6)) format.decimalSymbol = oneOf(symbols);
        if (oneIn(6)) format.zeroValueString = u"nil";
        for (bool* flag : {&format.displayReverseSign, &format.thousandsSeparators, &format.useLeadingZero,
                           &format.useOneSymbolPerPage}) {
            if (oneIn(8)) *flag = !*flag;
        }
    }

    // As 8 bytes of a stored value.
    std::uint64_t value(ValueType type) {
        // below(3) - 1 gives -1, 0 or 1. The -1 wraps to 64 set bits, which read as -1 in a signed
        // integer of any width.
        if (isIntegerType(type)) return oneIn(4) ? static_cast<std::uint64_t>(below(3)) - 1 : random_();
        // Cents, decimal fractions, values around halves, and any size.
        double number = std::ldexp(random_(), -below(64)) * oneOf({1.0, -1.0});
        // A number of 1.234 is first rounded to 123, and then becomes 123, 1.23, 61.5 or 12.3.
        if (oneIn(2)) number = std::round(number * 100) * oneOf({1.0, 0.01, 0.5, 0.1});
        // Moves a tie such as 61.5 to the closest double below it, where rounding may go the other
        // way.
        if (oneIn(8)) number = std::nextafter(number, 0);
        if (oneIn(8)) number *= 1e9;
        if (oneIn(16)) number = oneOf({0.0, -0.0, 50.0, 99.995, 1e18, std::nan(""), HUGE_VAL});
        return std::bit_cast<std::uint64_t>(number);
    }

    std::mt19937 random_{1};
    std::unique_ptr<Printer> printer_ = createDefaultPrinter();
    // Declared after the printer because it is built from a pointer to it, and so is destroyed
    // first.
    FontManager fonts_{printer_.get()};
};

TEST_P(PlainNumbersAndTheFormatter, PutTheSameTextInTheSamePlace) {
    constexpr int formats = 1000;
    constexpr int values = 50;
    CZDrawContext& context = printer_->getDrawContext();
    ValueFormatter formatter;
    int plain = 0;
    for (int i = 0; i < formats; ++i) {
        const ValueType type = static_cast<ValueType>(below(8));
        RDFieldFormat format(*getDefaultFieldFormats().getFormat(type));
        // Refers into format, so a change reaches both PlainNumbers, which gets these options, and
        // the formatter, which gets the whole format.
        RDNumericFieldFormat& options = type == ValueType::currency ? format.currency() : format.number();
        if (!oneIn(8)) change(options);
        const RDFontColourInstance look(
            fonts_.getFont(oneOf<CString>({u"Liberation Sans", u"DejaVu Serif"}), fontFamily::swiss,
                           fontPitch::variable, {.size = 100 + below(200)}),
            0);
        // PlainNumbers::make gets the context but no font, so the font has to be selected before
        // it.
        ASSERT_TRUE(context.selectFont(look.font.get()));
        const LONG width = below(2500);
        const auto numbers = PlainNumbers::make(type, options, context, width);
        for (int j = 0; numbers && j < values; ++j) {
            const std::uint64_t stored = value(type);
            PlainNumbers::Text text;
            // Values that the plain way declines are left out of the comparison and of the count.
            if (!numbers->write(&stored, text)) continue;
            ++plain;
            ValueBox box{.fontColour = &look, .alignment = QVAlignment::right, .size = {width, 240}};
            ASSERT_EQ(formatter.formatStoredValue(type, &stored, format, box), errors::none);
            ValueFormatter::OneText one;
            ASSERT_TRUE(formatter.getOneText(context, width, one));
            CString whole;
            assignJoined(whole, {one.pieces[0], one.pieces[1], one.pieces[2]});
            ASSERT_EQ(CString(text.view()), whole) << "format " << i << ", value " << j;
            // text.end can be compared with the anchor only if the anchor marks the end of the
            // formatter's text.
            ASSERT_TRUE(one.endsAtAnchor);
            ASSERT_EQ(text.end, one.anchor) << narrow(whole);
        }
    }
    // More than 5000 of the 50000 possible values must take the plain way. Otherwise the test
    // could pass after comparing next to nothing.
    EXPECT_GT(plain, formats * values / 10);
}

INSTANTIATE_TEST_SUITE_P(, PlainNumbersAndTheFormatter,
                         testing::Values("en-US", "de-DE", "ja-JP", "fr-FR", "bg-BG", "ar-SA", "de-CH"));

}  // namespace
}  // namespace varnock
