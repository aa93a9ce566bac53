#include "model/text/rich_text_document.h"

#include <gtest/gtest.h>

#include <string>

#include "fields/definitions/field_definition.h"
#include "model/text/rich_text_fields.h"
#include "support/text.h"

namespace varnock {

namespace {

// Returns the text as "one|two / three": "|" is between runs, " / " between paragraphs.
std::string outline(TextView text) {
    RichTextDocument document;
    if (ErrorNumber error = document.read(text)) return std::to_string(error.value());
    std::string result;
    for (const RichTextParagraph& paragraph : document.paragraphs) {
        if (&paragraph != &document.paragraphs.front()) result += " / ";
        for (const RichTextRun& run : paragraph.runs) {
            if (&run != &paragraph.runs.front()) result += "|";
            result += narrow(run.text);
        }
    }
    return result;
}

}  // namespace

TEST(RichTextDocumentTest, ReadsTexts) {
    const std::pair<TextView, std::string> cases[] = {
        {u"{\\rtf1 a\\par b\\par}", "a / b"},
        {u"{\\rtf1 a\r\nb\\line c\\par\\par d}", "ab / c /  / d"},
        {u"{\\rtf1 a\\page b\\sect c\\column d}", "a / b / c / d"},
        {u"{\\rtf1 a{\\b b}{\\b c}\\b d\\plain e}", "a|bcd|e"},
        {u"{\\rtf1{\\info{\\title T}}{\\*\\unknown x{y}}a{\\pict ffff}b}", "ab"},
        {u"{\\rtf1 \\{a\\}\\\\ \\tab\\~\\emdash}", "{a}\\ \t\\u00A0\\u2014"},
        {u"{\\rtf1\\ansicpg1251 \\'c0\\u1025 ?\\uc2\\u-4000 \\'41\\'42x}", "\\u0410\\u0401\\uF060x"},
        {u"{\\rtf1{\\fonttbl{\\f0\\fcharset128 A;}}\\f0 \\'82\\'a0}", "\\u3042"},
        {u"{\\rtf1{\\fonttbl{\\f0\\fcharset128 A;}}\\f0 \\'83A\\'83\\\\b}", "\\u30A2\\u30BDb"},
        {u"{\\rtf1\\ansicpg1250{\\fonttbl{\\f0\\fcharset2 Wingdings;}}\\f0 \\'fe}", "\\u00FE"},
        {u"{\\rtf1 \x0416\x4E2D}", "\\u0416\\u4E2D"},
        {u"{\\rtf1 a\\bin3 }}}b}c", "ab"},
        // Recorded changes, superscripts and subscripts, and links.
        {u"{\\rtf1 a{\\deleted 100}{\\revised 120}\\par{\\deleted b}\\par c\\deleted d\\plain e}",
         "a120 / ce"},
        {u"{\\rtf1 a{\\deleted b\\par}c}", "ac"},
        {u"{\\rtf1 a\\par{\\deleted b\\par}\\par c}", "a /  / c"},
        {u"{\\rtf1 10{\\super 6,5}x{\\sub 2}\\up6 -1\\nosupersub 3}",
         "10\\u2076,\\u2075x\\u2082\\u207B\\u00B93"},
        {u"{\\rtf1{\\field{\\*\\fldinst X \"y\"}{\\*\\fldrslt a}}{\\b0\\*\\cs7 b}{\\*\\cs7 c}}", "abc"},
        // Tables, the second with another table in its first cell.
        {u"{\\rtf1 a\\cell b\\cell\\row c\\par 1\\nestcell "
         u"2\\nestcell{\\*\\nesttableprops\\nestrow}{\\nonesttables\\par}"
         u"\\cell d\\cell\\row}",
         "a \tb \t / c / 1 \t2 \t /  \td \t"},
        // Labels of list items, text boxes and footnotes.
        {u"{\\rtf1{\\listtext\\tab}a\\par{\\listtext 1.\\tab}b}", "a / 1.\tb"},
        {u"{\\rtf1 a{\\shp{\\*\\shpinst{\\sp{\\sn x}}{\\shptxt c\\par d}}{\\shprslt c}}b\\par}",
         "c / d / ab"},
        {u"{\\rtf1 a\\chftn{\\*\\footnote\\chftn: c\\par d}b\\par e}", "a1b / e / 1: c / d"},
        {u"", ""},
        {u"plain", "14598"},
        {u"{\\rtf1 open{\\b", "open"}};
    for (const auto& [text, expected] : cases) EXPECT_EQ(outline(text), expected) << narrow(text);

    std::u16string deep = u"{\\rtf1 ";
    deep.append(100'000, u'{');
    EXPECT_EQ(outline(deep), "14598");
}

TEST(RichTextDocumentTest, ReadsLooks) {
    RichTextDocument document;
    ASSERT_EQ(document.read(u"{\\rtf1\\deff1{\\fonttbl{\\f0 Arial;}{\\f1\\froman Times New Roman;}}"
                            u"{\\colortbl;\\red255\\green16\\blue1;}"
                            u"first \\f0\\fs18\\b\\i\\uldb\\strike\\cf1 second\\b0\\ulnone\\v third}"),
              errors::none);
    ASSERT_EQ(document.paragraphs.size(), 1u);
    const std::vector<RichTextRun>& runs = document.paragraphs[0].runs;
    ASSERT_EQ(runs.size(), 3u);
    EXPECT_EQ(runs[0].looks.font.faceName, u"Times New Roman");
    EXPECT_EQ(runs[0].looks.font.size, 240u);
    EXPECT_EQ(runs[0].looks.colour, 0u);
    const RichTextLooks& second = runs[1].looks;
    EXPECT_EQ(second.font.faceName, u"Arial");
    EXPECT_EQ(second.font.size, 180u);
    EXPECT_EQ(second.font.weight, 700u);
    EXPECT_EQ(second.font.effects, fontGroup::italic | fontGroup::underline | fontGroup::strikeout);
    EXPECT_EQ(second.colour, 0x0110FFu);
    EXPECT_FALSE(second.isHidden);
    EXPECT_EQ(runs[2].looks.font.weight, 400u);
    EXPECT_EQ(runs[2].looks.font.effects, fontGroup::italic | fontGroup::strikeout);
    EXPECT_TRUE(runs[2].looks.isHidden);

    // The name of a font is encoded in the character set of this font.
    ASSERT_EQ(document.read(u"{\\rtf1{\\fonttbl{\\f0\\fcharset128 \\'82l\\'82r;}}a}"), errors::none);
    EXPECT_EQ(document.paragraphs[0].runs[0].looks.font.faceName, u"\xFF2D\xFF33");
}

TEST(RichTextDocumentTest, ReadsParagraphFormats) {
    struct Case {
        TextView words;
        LONG spacing;
        LineSpacingType type;
    };
    const Case spacings[] = {{u"", 0x10000, LineSpacingType::multiple},
                             {u"\\sl480\\slmult1", 0x20000, LineSpacingType::multiple},
                             {u"\\sl360\\slmult1", 0x18000, LineSpacingType::multiple},
                             {u"\\sl-240\\slmult0", 240, LineSpacingType::exact},
                             {u"\\sl300", 300, LineSpacingType::exact},
                             {u"\\sl280", 0x10000, LineSpacingType::multiple}};
    for (const Case& c : spacings) {
        RichTextDocument document;
        ASSERT_EQ(document.read(u"{\\rtf1" + std::u16string(c.words) + u" x}"), errors::none);
        EXPECT_EQ(document.paragraphs[0].format.lineSpacing, c.spacing) << narrow(c.words);
        EXPECT_EQ(document.paragraphs[0].format.lineSpacingType, c.type);
    }
    RichTextDocument document;
    ASSERT_EQ(document.read(
                  u"{\\rtf1\\sl480\\slmult1\\qc\\fi-100\\li200\\ri300\\tqr\\tx900\\tx500\\rtlpar a\\line b"
                  u"\\par\\pard\\qj c}"),
              errors::none);
    ASSERT_EQ(document.paragraphs.size(), 3u);
    for (int i = 0; i < 2; ++i) {
        const ParagraphFormat& format = document.paragraphs[static_cast<std::size_t>(i)].format;
        EXPECT_EQ(format.alignment(), QVAlignment::centred);
        EXPECT_EQ(format.firstLineIndent, -100);
        EXPECT_EQ(format.leftIndent, 200);
        EXPECT_EQ(format.rightIndent, 300);
        EXPECT_TRUE(format.rightToLeft);
        ASSERT_EQ(format.tabStops().size(), 2u);
        EXPECT_EQ(format.tabStops()[0].position, 500);
        EXPECT_EQ(format.tabStops()[1].alignment, RDTabStop::right);
    }
    EXPECT_EQ(document.paragraphs[2].format.alignment(), QVAlignment::justified);
    EXPECT_TRUE(document.paragraphs[2].format.tabStops().empty());
    EXPECT_EQ(document.paragraphs[2].format.lineSpacing, 0x10000);

    // A row is aligned like its first cell, and negative indents don't move text out of the object.
    ASSERT_EQ(document.read(u"{\\rtf1 a\\cell\\pard\\qr b\\cell\\row\\ri-800\\fi-300\\li200 c}"),
              errors::none);
    EXPECT_EQ(document.paragraphs[0].format.alignment(), QVAlignment::left);
    const ParagraphFormat& last = document.paragraphs[1].format;
    EXPECT_EQ(last.alignment(), QVAlignment::right);
    EXPECT_EQ(last.rightIndent, 0);
    EXPECT_EQ(last.firstLineIndent, -200);
}

class RichTextFieldsTest : public testing::Test {
protected:
    class NamedField : public RDFieldDefinition {
    public:
        CString computeName() const override { return u"Name"; }
    };

    // Adds the field whose placeholder is "{1Name}" in the text "ab{1Name}cd".
    RichTextFieldsTest() { fields_.add(u"1", field_, {}, {}, {3, 9}); }

    NamedField field_;
    RichTextFields fields_;
};

TEST_F(RichTextFieldsTest, PlaceholdersAreSelectedAndDeletedAsAWhole) {
    using Range = RichTextRange;
    EXPECT_EQ(fields_.getDeletedRange(2, true), (Range{2, 9}));
    EXPECT_EQ(fields_.getDeletedRange(9, false), (Range{2, 9}));
    EXPECT_FALSE(fields_.getDeletedRange(9, true));
    EXPECT_FALSE(fields_.getDeletedRange(2, false));
    EXPECT_EQ(fields_.leavePlaceholder(5, true), 9);
    EXPECT_EQ(fields_.leavePlaceholder(5, false), 2);
    EXPECT_EQ(fields_.leavePlaceholder(1, true), 1);
    const std::pair<Range, Range> selections[] = {
        {{0, 5}, {0, 9}}, {{5, 11}, {2, 11}}, {{4, 6}, {2, 9}}, {{0, 2}, {0, 2}}, {{9, 10}, {9, 10}}};
    for (const auto& [selected, expected] : selections) EXPECT_EQ(fields_.widenSelection(selected), expected);
}

TEST_F(RichTextFieldsTest, PlaceholdersAreFoundAgain) {
    fields_.add(u"1", field_, {}, {}, {});
    RichTextDocument document;
    ASSERT_EQ(document.read(u"{\\rtf1 \\{1Name\\}\\par x\\{{\\v 1}Name\\}}"), errors::none);
    fields_.relocate(document);
    ASSERT_TRUE(fields_.lookupField(u"1"));
    EXPECT_EQ(fields_.lookupField(u"1")->range, (RichTextRange{10, 16}));
}

}  // namespace varnock
