// The fast way to write plain numbers and dates, which must agree with the formatter for all values.
#include "fields/values/plain_dates.h"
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

// Numbers and dates share the random helpers, the fonts and one formatter. The type of the options
// selects which change() overload varies them.
class PlainValuesAndTheFormatter : public testing::TestWithParam<const char*> {
protected:
    static void SetUpTestSuite() { pinFonts(); }
    PlainValuesAndTheFormatter() { use(GetParam()); }
    ~PlainValuesAndTheFormatter() override { use("en-US"); }

    static void use(const char* tag) {
        setUserLocale(tag);
        releaseDefaultFieldFormats();
    }

    int below(int limit) { return static_cast<int>(random_() % static_cast<unsigned>(limit)); }
    bool oneIn(int count) { return below(count) == 0; }
    template <class T>
    const T& oneOf(const std::initializer_list<T>& choices) {
        return choices.begin()[below(static_cast<int>(choices.size()))];
    }

    // Each option keeps the locale's default unless its draw comes up, so a format can differ from
    // the default in one place or in many.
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
        // Flips the flags instead of setting them, so the result depends on the locale's defaults.
        for (bool* flag : {&format.displayReverseSign, &format.thousandsSeparators, &format.useLeadingZero,
                           &format.useOneSymbolPerPage}) {
            if (oneIn(8)) *flag = !*flag;
        }
    }

    // Returns a random value of the type, as the 8 bytes that would be stored.
    std::uint64_t value(ValueType type) {
        if (isIntegerType(type)) return oneIn(4) ? static_cast<std::uint64_t>(below(3)) - 1 : random_();
        // Mixes whole cents, decimal fractions, numbers near a half, and numbers of any size.
        double number = std::ldexp(random_(), -below(64)) * oneOf({1.0, -1.0});
        if (oneIn(2)) number = std::round(number * 100) * oneOf({1.0, 0.01, 0.5, 0.1});
        if (oneIn(8)) number = std::nextafter(number, 0);
        if (oneIn(8)) number *= 1e9;
        // Replaces whatever the steps above have made, because NaN and infinity can't come out of
        // them.
        if (oneIn(16)) number = oneOf({0.0, -0.0, 50.0, 99.995, 1e18, std::nan(""), HUGE_VAL});
        return std::bit_cast<std::uint64_t>(number);
    }

    // Order, year, month, day and calendar are drawn afresh each time. Only the leading day type
    // and the separators may keep the locale's default.
    void change(RDDateFieldFormat& format) {
        const std::initializer_list<CString> separators = {u"/", u"-", u"", u". ", u"\u5E74", u"a long one "};
        format.dateOrder = static_cast<DateOrder>(below(3));
        // The range is 3 in one draw of six and 2 otherwise, so year type 2 comes up in about one
        // format of 18.
        format.yearType = static_cast<YearType>(below(oneIn(6) ? 3 : 2));
        format.monthType = static_cast<MonthType>(below(oneIn(3) ? 5 : 2));
        format.dayType = static_cast<DayType>(below(oneIn(6) ? 3 : 2));
        if (oneIn(6)) format.leadingDayType = static_cast<LeadingDayType>(below(3));
        // Calendar types are drawn from 1 upwards: 1 or 2 in two thirds of the formats, and 1 to
        // 12 in the others.
        format.calendarType = static_cast<DateCalendarType>(1 + below(oneIn(3) ? 12 : 2));
        for (CString* text : {&format.firstSeparator, &format.secondSeparator, &format.prefixSeparator,
                              &format.suffixSeparator, &format.leadingDaySeparator}) {
            if (oneIn(3)) *text = oneOf(separators);
        }
    }

    // Selects the font as well as returning it, because the plain writers are given only the
    // context, while the formatter is given the font itself.
    LogicalFont* font() {
        const CString name = oneOf<CString>({u"Liberation Sans", u"DejaVu Serif"});
        LogicalFont* const font =
            fonts_.getFont(name, fontFamily::swiss, fontPitch::variable, {.size = 100 + below(200)});
        // ASSERT_TRUE can't be used here, since it returns without a value and this function has a
        // result.
        EXPECT_TRUE(context().selectFont(font));
        return font;
    }
    CZDrawContext& context() { return printer_->getDrawContext(); }

    // A text from the formatter, and its place in the box.
    struct Written {
        CString text;
        LONG anchor;
        // If true, the text ends at the anchor. Otherwise it starts there.
        bool endsAtAnchor;
        // Covers all three members, so a single ASSERT_EQ checks the text, its position and its
        // side.
        friend bool operator==(const Written&, const Written&) = default;
        // GoogleTest finds this function by the type of its argument and uses it to print both
        // sides of a failed comparison.
        friend void PrintTo(const Written& one, std::ostream* out) {
            *out << narrow(one.text) << " at " << one.anchor << (one.endsAtAnchor ? " (end)" : "");
        }
    };
    // Formats the value for a box of the given width, then asks the same formatter for the result
    // as one text. The calls must stay in this order, because getOneText is given neither the
    // value nor the format.
    Written byFormatter(ValueType type, const void* value, const RDFieldFormat& format, LogicalFont* font,
                        LONG width) {
        // The formatter counts references to this object, so it can't be a local variable.
        const CountedPtr<RDFontColourInstance> look = makeCounted<RDFontColourInstance>(font, 0);
        // Names no alignment, so the box's default has to put numbers at the right and dates at
        // the left, as the two tests expect.
        ValueBox box{.fontColour = look.get(), .size = {width, 240}};
        EXPECT_EQ(formatter_.formatStoredValue(type, value, format, box), errors::none);
        ValueFormatter::OneText one;
        EXPECT_TRUE(formatter_.getOneText(context(), width, one));
        Written written{{}, one.anchor, one.endsAtAnchor};
        // The formatter hands out its text in three pieces, which are joined to match the single
        // text of the plain writers.
        assignJoined(written.text, {one.pieces[0], one.pieces[1], one.pieces[2]});
        return written;
    }

    std::mt19937 random_{1};
    std::unique_ptr<Printer> printer_ = createDefaultPrinter();
    FontManager fonts_{printer_.get()};
    ValueFormatter formatter_;
};

constexpr int formats = 1000;
constexpr int values = 50;

TEST_P(PlainValuesAndTheFormatter, PutTheSameNumbersInTheSamePlace) {
    int plain = 0;
    for (int i = 0; i < formats; ++i) {
        const ValueType type = static_cast<ValueType>(below(8));
        RDFieldFormat format(*getDefaultFieldFormats().getFormat(type));
        RDNumericFieldFormat& options = type == ValueType::currency ? format.currency() : format.number();
        if (!oneIn(8)) change(options);
        LogicalFont* const used = font();
        const LONG width = below(2500);
        // The result may be empty for a format that has no plain way. The inner loop is then
        // skipped and draws no values.
        const auto numbers = PlainNumbers::make(type, options, context(), width);
        for (int j = 0; numbers && j < values; ++j) {
            const std::uint64_t stored = value(type);
            PlainText text;
            LONG end = 0;
            if (!numbers->write(&stored, text, end)) continue;
            ++plain;
            // The inner parentheses keep the macro from splitting its arguments at the commas
            // between the braces.
            ASSERT_EQ((Written{text.view(), end, true}), byFormatter(type, &stored, format, used, width))
                << "format " << i << ", value " << j;
        }
    }
    EXPECT_GT(plain, formats * values / 10);
}

TEST_P(PlainValuesAndTheFormatter, PutTheSameDatesInTheSamePlace) {
    int plain = 0;
    for (int i = 0; i < formats; ++i) {
        RDFieldFormat format(*getDefaultFieldFormats().getFormat(ValueType::date));
        if (!oneIn(8)) change(format.date());
        LogicalFont* const used = font();
        const LONG width = below(2500);
        const auto dates = PlainDates::make(format.date(), context(), width);
        for (int j = 0; dates && j < values; ++j) {
            // About half of the days lie between 2400000 and 2499999, the others anywhere from 0
            // to 5999999.
            const LONG day = oneIn(2) ? 2400000 + below(100000) : below(6000000);
            PlainText text;
            if (!dates->write(day, text)) continue;
            ++plain;
            // PlainDates reports no position, so the formatter's text must start at 0, whatever
            // the width.
            ASSERT_EQ((Written{text.view(), 0, false}),
                      byFormatter(ValueType::date, &day, format, used, width))
                << "format " << i << ", day " << day;
        }
    }
    // Asks for more than 2500 compared dates, half as many as the number test asks for.
    EXPECT_GT(plain, formats * values / 20);
}

INSTANTIATE_TEST_SUITE_P(, PlainValuesAndTheFormatter,
                         testing::Values("en-US", "de-DE", "ja-JP", "fr-FR", "bg-BG", "ar-SA", "de-CH"));

}  // namespace
}  // namespace varnock
