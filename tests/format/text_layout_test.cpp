// Breaking texts into lines.
#include "format/text/text_layout.h"

#include <gmock/gmock.h>

#include "designs.h"
#include "support/ink.h"
#include "support/placed_objects.h"

namespace varnock {
namespace {

class TextLines : public PlacedObjects {
protected:
    CountedPtr<const ScriptTextLayout> layOut(TextView characters, LONG width,
                                              const ParagraphFormat& format = {}, LONG spacing = 0) {
        const TextStyle style{.font = font(), .characterSpacing = spacing};
        StyledText text;
        text.beginParagraph(format, style);
        text.append(characters, style);
        CountedPtr<const ScriptTextLayout> layout;
        EXPECT_EQ(ScriptTextLayout::create(std::move(text), *FormatEnvironment(report()).measuringContext(),
                                           width, layout),
                  errors::none);
        return layout;
    }
    // Draws the text in the box, and returns the area with ink in twips.
    RECT inkOf(TextView characters, const ParagraphFormat& format, const RECT& box = {0, 0, 3000, 400}) {
        const BitmapPtr paper = whitePaper(300, 40);
        CZDrawContext context(createBitmapContext(paper));
        context.setParent(FormatEnvironment(report()).measuringContext());
        layOut(characters, 3000, format)->draw({0, 1}, context, box, 0);
        return context.toLogicalRect(inkBox(*paper));
    }
};

TEST_F(TextLines, BreakBetweenWordsAndInsideThemOnlyWhereTheyMust) {
    const std::pair<TextView, const char*> cases[] = {
        {u"", "/"},
        {u"one two three four", "one two /three four/"},
        {u"one\r\n\r\ntwo", "one//two/"},
        {u"one\vtwo\u2028three", "one/two/three/"},
        {u"well-considered", "well-/considered/"},
        {u"one two\u00A0three", "one /two\u00A0three/"},
        {u"mmmmmmmmmm", "mmmmmm/mmmm/"},
        {u"one                        two", "one                        /two/"},
    };
    for (const auto& [text, expected] : cases) {
        const auto layout = layOut(text, 1100);
        std::string lines;
        for (const auto& line : layout->lines()) lines += toUtf8(line.text) + '/';
        EXPECT_EQ(lines, expected);
    }
}

TEST_F(TextLines, EndWithAHyphenWhereAWordIsDividedAtASoftOne) {
    const std::pair<TextView, const char*> cases[] = {
        {u"lia\u00ADbi\u00ADlity insu\u00ADrance", "lia\u00ADbi-/lity /insu-/rance/"},
        {u"mmm\u00AD one", "mmm\u00AD /one/"},
        {u"mmm\u00ADone", "mmm\u00AD/one/"},
    };
    for (const auto& [text, expected] : cases) {
        const auto layout = layOut(text, 500);
        std::string shown;
        for (const auto& line : layout->lines()) {
            for (const auto& piece : layout->piecesOf(line))
                for (const auto& run : layout->runsOf(piece)) shown += toUtf8(run.glyphs.text);
            shown += '/';
            EXPECT_LE(line.width, 500);
        }
        EXPECT_EQ(shown, expected);
    }
}

TEST_F(TextLines, ShowUnreadableMarkupAsPlainText) {
    std::u16string nested;
    for (int i = 0; i < 5000; ++i) nested += u"<div>";
    for (const TextView value : {TextView(u"<frameset></frameset>"), TextView(nested)}) {
        const TextStyle style{.font = font()};
        StyledText text;
        text.beginParagraph({}, style);
        text.appendInterpreted(value, TextFormat::html, style, report());
        EXPECT_EQ(text.getText(false), value);
    }
}

TEST_F(TextLines, KeepEveryCharacterAndStayInsideAnyBox) {
    // In the second text, a line ends at the soft hyphen, which belongs to the letter before it.
    for (const TextView text : {TextView(designs::mixedScripts), TextView(u"\u202E\u0E01\u0E33\u00ADfb/")}) {
        for (const bool rightToLeft : {false, true}) {
            ParagraphFormat format;
            format.rightToLeft = rightToLeft;
            for (const LONG width : {-50, 0, 1, 300, 400, 777, 1500, 4000}) {
                const auto layout = layOut(text, width, format);
                std::u16string joined;
                for (const auto& line : layout->lines()) {
                    joined += line.text;
                    if (width >= 300) {
                        EXPECT_LE(line.width, width) << toUtf8(line.text);
                    }
                }
                EXPECT_EQ(toUtf8(joined), toUtf8(text)) << width;
            }
        }
    }
}

// Authors use character spacing to fill the boxes of printed forms, so each letter needs a cell of the same
// width.
TEST_F(TextLines, GiveSpacedLettersEqualCells) {
    for (const LONG spacing : {200, 201, 203, 337}) {
        const auto layout = layOut(CString(60, u'i'), 60 * spacing + 10, {}, spacing);
        ASSERT_EQ(layout->lines().size(), 1u);
        EXPECT_NEAR(layout->lines()[0].width, 60 * spacing, 3);
    }
}

TEST_F(TextLines, AreDrawnWhereAlignmentAndTabsPutThem) {
    const auto aligned = [](QVAlignment alignment) {
        ParagraphFormat format;
        format.setAlignment(alignment);
        return format;
    };
    const auto tabbed = [](LONG kind) {
        ParagraphFormat format;
        format.insertTabStop(RDTabStop(2000, kind));
        return format;
    };
    // "HH" is 290 twips wide, "88" 222.
    const struct {
        TextView text;
        ParagraphFormat format;
        LONG left;
        LONG right;
    } cases[] = {
        {u"HH", {}, 0, 290},
        {u"HH", aligned(QVAlignment::right), 2710, 3000},
        {u"HH", aligned(QVAlignment::centred), 1355, 1645},
        {u"HH HH HHHHHHHHHHHHHHHHHH", aligned(QVAlignment::justified), 0, 3000},
        {u"\tHH", tabbed(RDTabStop::left), 2000, 2290},
        {u"\tHH", tabbed(RDTabStop::right), 1710, 2000},
        {u"\tHH", tabbed(RDTabStop::centred), 1855, 2145},
        {u"\t88.88", tabbed(RDTabStop::decimal), 1778, 2278},
        {u"\t8,888.88", tabbed(RDTabStop::decimal), 1500, 2278},
    };
    for (const auto& [text, format, left, right] : cases) {
        const RECT ink = inkOf(text, format);
        EXPECT_NEAR(ink.left, left, 40) << toUtf8(text);
        EXPECT_NEAR(ink.right, right, 40) << toUtf8(text);
    }
    // Only the first line has the indent for it.
    ParagraphFormat indented;
    indented.firstLineIndent = 100;
    EXPECT_EQ(layOut(u"HH HH", 400, indented)->lines().back().startX, 0);
}

TEST_F(TextLines, KeepTheMarksOfTheirLettersInLowBoxes) {
    // In some fonts only the first of these letters is so high, in others only the second.
    EXPECT_LT(inkOf(u"\u1EA4\u047C", {}, {0, 100, 3000, 300}).top, 100);
    const LONG bottom = 100 + font()->ascent() + font()->descent();
    EXPECT_GT(inkOf(u"\u063A\u064D", {}, {0, 100, 3000, bottom}).bottom, bottom);
}

}  // namespace
}  // namespace varnock
