#include "fields/values/line_layout.h"

#include <gtest/gtest.h>

#include "fields/formats/field_format.h"
#include "fields/formats/font_colour_format.h"
#include "fields/values/value_formatter.h"
#include "fields/values/value_marks.h"
#include "foundation/drawing/draw_context.h"
#include "foundation/printing/printer.h"
#include "support/fonts.h"
#include "support/ink.h"
#include "support/text.h"

namespace varnock {
namespace {

class LineLayout : public testing::Test {
protected:
    static void SetUpTestSuite() { pinFonts(); }

    LineLayout() { context_.selectFont(font_); }

    LONG widthOf(TextView text) { return context_.getTextExtent(text).cx; }
    LONG lineHeight() const { return font_->height() + font_->externalLeading(); }

    // Returns the lines of the text in a box that is as wide as `widest`, each followed by "|".
    CString lines(TextView text, TextView widest, WORD maximumLines = 0) {
        TextLayout layout;
        DWORD start = 0;
        layoutLines(layout, text,
                    {.width = widthOf(widest),
                     .canGrow = true,
                     .pageRoom = 100000000,
                     .lineHeight = lineHeight(),
                     .maximumLines = maximumLines},
                    context_, start);
        CString result;
        for (const FormattedTextLine& line : layout.lines) result += line.text + u"|";
        return result;
    }

    std::unique_ptr<Printer> printer_ = createDefaultPrinter();
    FontManager fonts_{printer_.get()};
    LogicalFont* font_ = fonts_.getFont(u"Courier New", fontFamily::modern, fontPitch::fixed, {200});
    CZDrawContext& context_ = printer_->getDrawContext();
};

TEST_F(LineLayout, MakesDatesSmallerInFontsOfAnySize) {
    LogicalFont& huge = *fonts_.getFont(u"Courier New", fontFamily::modern, fontPitch::fixed, {0x7FFFFFFF});
    ASSERT_TRUE(context_.selectFont(&huge));
    const LONG room = context_.getTextExtent(u"1/7/2000").cx - 1;
    const WholeText shown = keptWhole(context_, &fonts_, huge, u"1/7/2000", ValueType::date, {room, 0});
    ASSERT_TRUE(context_.selectFont(shown.font));
    EXPECT_EQ(shown.text, u"1/7/2000");
    EXPECT_LE(context_.getTextExtent(shown.text).cx, room);
}

TEST_F(LineLayout, BreaksWhereAReaderWould) {
    struct Case {
        const char16_t* text;
        const char16_t* widest;
        const char16_t* lines;
    };
    const Case cases[] = {{u"ab cd", u"xxx", u"ab|cd|"},
                          {u"ab cd", u"xx", u"ab|cd|"},
                          {u"abcdefg h", u"xxx", u"abc|def|g h|"},
                          {u"abc", u"", u"a|b|c|"},
                          {u"a\r\nb\n\rc\n\nd\r", u"xxx", u"a|b|c||d|"},
                          {u"ab  \ncd", u"xx", u"ab  |cd|"},
                          {u"a\tb", u"xxx", u"a b|"},
                          {u"\U0001F600\U0001F600", u"", u"\U0001F600|\U0001F600|"}};
    for (const Case& one : cases) EXPECT_EQ(lines(one.text, one.widest), one.lines) << narrow(one.text);
    EXPECT_EQ(lines(u"a\nb\nc", u"xxx", 2), u"a|b|");
    // Wrapping one very long word must not take much longer than wrapping other texts.
    const CString endless(300000, u'x');
    EXPECT_EQ(lines(endless, CString(100, u'x'), 0).length(), 300000 / 100 + 300000);
}

// Joins the text of all pages, because a word that is missing or printed twice shows there.
TEST_F(LineLayout, LaysOutLongTextsOverManyPages) {
    std::u16string memo;
    for (int word = 0; memo.size() < 70000; ++word) {
        for (const char digit : std::to_string(word)) memo += static_cast<char16_t>(digit);
        memo += word % 50 == 49 ? u'\n' : u' ';
    }
    RDFontColourInstance fontColour(font_, 0);
    RDFieldFormat format;
    ValueFormatter formatter;
    std::u16string together;
    int pages = 0;
    do {
        ValueBox box;
        box.context = &context_;
        box.fontColour = &fontColour;
        box.canGrow = true;
        box.pageRoom = 14400;
        box.size = {widthOf(CString(80, u'x')), 200};
        ASSERT_EQ(formatter.formatStoredValue(ValueType::persistentMemo, memo.c_str(), format, box),
                  errors::none);
        ASSERT_FALSE(formatter.lines().empty());
        EXPECT_LE(box.size.cy, box.pageRoom);
        EXPECT_EQ(box.size.cy, static_cast<LONG>(formatter.lines().size()) * lineHeight());
        for (const FormattedTextLine& line : formatter.lines()) {
            EXPECT_LE(line.text.length(), 80);
            EXPECT_EQ(line.text.view(),
                      TextView(memo).substr(line.offset, static_cast<std::size_t>(line.text.length())));
            together += line.text;
            together += line.isParagraphEnd ? u'\n' : u' ';
        }
        formatter.continuation.linesBefore += static_cast<DWORD>(formatter.lines().size());
        ASSERT_LT(++pages, 100);
    } while (formatter.textContinues());
    EXPECT_GT(pages, 10);
    together.resize(memo.size());
    EXPECT_TRUE(together == memo);
}

TEST_F(LineLayout, CutsTextsThatMayNotGrow) {
    const char16_t text[] = u"one\ntwo\nthree\nfour";
    RDFontColourInstance fontColour(font_, 0);
    RDFieldFormat format;
    ValueFormatter formatter;
    ValueBox box;
    box.context = &context_;
    box.fontColour = &fontColour;
    box.pageRoom = 14400;
    box.size = {5000, lineHeight()};
    ASSERT_EQ(formatter.formatStoredValue(ValueType::string, text, format, box), errors::none);
    EXPECT_EQ(formatter.getFormattedText(), u"one");
    box.size.cy = lineHeight() * 2 - 10;
    ASSERT_EQ(formatter.formatStoredValue(ValueType::string, text, format, box), errors::none);
    EXPECT_EQ(formatter.getFormattedText(), u"onetwo");
    EXPECT_FALSE(formatter.textContinues());
    // If the box has no size, the whole text is formatted.
    box.size = {};
    ASSERT_EQ(formatter.formatStoredValue(ValueType::string, text, format, box), errors::none);
    EXPECT_EQ(formatter.getFormattedText(), text);
}

TEST_F(LineLayout, JustifiesWrappedLinesOnly) {
    const char16_t text[] = u"aa bb cc dd ee";
    RDFontColourInstance fontColour(font_, 0);
    RDFieldFormat format;
    ValueFormatter formatter;
    const BitmapPtr paper = whitePaper(400, 400);
    CZDrawContext screen{createBitmapContext(paper)};
    ValueBox box;
    box.context = &context_;
    box.fontColour = &fontColour;
    box.alignment = QVAlignment::justified;
    box.canGrow = true;
    box.pageRoom = 14400;
    const LONG width = widthOf(u"aa bb cc d");
    box.size = {width, 200};
    ASSERT_EQ(formatter.formatStoredValue(ValueType::string, text, format, box), errors::none);
    ASSERT_EQ(formatter.lines().size(), 2u);
    RECT bounds;
    formatter.draw(screen, {0, 0, width, box.size.cy}, bounds);
    const LONG edge = screen.toDevicePoint({width, 0}).x;
    EXPECT_NEAR(inkBox(*paper).right, edge, 3);
    // The last line isn't justified, so it fills only half of the width.
    const BitmapPtr rest = whitePaper(400, 400);
    CZDrawContext below{createBitmapContext(rest)};
    below.intersectClipRect({0, lineHeight(), width, box.size.cy});
    formatter.draw(below, {0, 0, width, box.size.cy}, bounds);
    EXPECT_NEAR(inkBox(*rest).right, edge / 2, 3);
    formatter.removeLinesFrom(1);
    ASSERT_EQ(formatter.lines().size(), 1u);
}

}  // namespace
}  // namespace varnock
