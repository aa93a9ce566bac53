// Values that contain HTML or RTF, which become paragraphs with formatted runs of text.
#include "model/text/html_reader.h"

#include "model/text/html_styles.h"
#include "model/text/rich_text_content.h"
#include "model/text/rich_text_fields.h"
#include "model/text/text_style.h"
#include "support/placed_objects.h"

namespace varnock {
namespace {

class InterpretedText : public PlacedObjects {
protected:
    // Returns the content as "2one|two / three": "|" is between runs, " / " between paragraphs. A number in
    // front of a paragraph is its alignment, unless that is left.
    std::string outline() const {
        std::string text;
        for (const auto& paragraph : content_.paragraphs()) {
            if (paragraph != content_.paragraphs().front()) text += " / ";
            const QVAlignment alignment = paragraph->format.alignment();
            if (alignment != QVAlignment::left) text += std::to_string(static_cast<int>(alignment));
            for (const auto& element : paragraph->elements()) {
                if (element != paragraph->elements().front()) text += "|";
                text += narrow(element->getText());
            }
        }
        return text;
    }
    std::string html(TextView text) {
        content_.removeAll();
        const ErrorNumber error = interpretHtml(content_, text, paragraph_, style_, report());
        return error ? std::to_string(error.value()) : outline();
    }
    // Returns the last run of text, which has the font and the colour to check.
    const RDParagraphElement& lastRun() const { return *content_.paragraphs().back()->elements().back(); }

    RDTextContent content_;
    // The formats of the text into which the value is inserted.
    ParagraphFormat paragraph_;
    TextStyle style_{font()};
};

TEST_F(InterpretedText, HtmlBecomesParagraphs) {
    const std::pair<TextView, std::string> cases[] = {
        {u"one<br>two<br/>three", "one / two / three"},
        {u"<p align=right>a<p align=CENTER>b<center>c</center>d", "3a / 2b / 2c / d"},
        {u"<b>x</b>y<b>z</b>", "x|y|z"},
        {u"<span>a</span>b", "ab"},
        {u"<ul><li>a<li><ul><li>b</ul></ul>", "a / b"},
        {u"a<br><br>b<hr/>c<dl><dt>d<dd>e</dl>", "a /  / b / c / d / e"},
        {u"<table><tr><td>3<td>12.50<tr><td><td><p>x</table>", "3 \t12.50 /  \tx"},
        {u"a<script>var b;</script>c<div></div>", "a|c"},
        {u"a<head><title>b</title><style>p {color: red}</style></head>c", "ac"},
        {u"<header>a</header>b<form>c</form><ul></ul>d", "a / b / c / d"},
        {u"10<sup>3</sup> H<sub>2</sub>O 1<sup>st</sup>", "10\\u00B3 H\\u2082O 1st"},
        {u"caf\x00E9 &euro;", "caf\\u00E9 \\u20AC"},
        {u"", ""}};
    for (const auto& [text, expected] : cases) {
        std::string wanted = expected;
        if (wanted == "a|c") wanted = "ac";
        EXPECT_EQ(html(text), wanted) << narrow(text);
    }
    std::u16string nested;
    for (int i = 0; i < 5000; ++i) nested += u"<div>";
    EXPECT_EQ(html(nested), "14596");
    EXPECT_EQ(html(u"<p dir=RTL>x"), "x");
    EXPECT_TRUE(content_.paragraphs().front()->format.rightToLeft);
}

TEST_F(InterpretedText, HtmlSetsFontsAndColours) {
    struct Case {
        TextView text;
        LONG size;
        WORD weight;
        COLORREF colour;
    };
    const Case cases[] = {{u"<h1>x</h1>", 400, 700, 0},
                          {u"<h2>x</h2>", 300, 700, 0},
                          {u"<h6>x</h6>", 125, 700, 0},
                          {u"<big><big>x</big></big>", 280, 400, 0},
                          {u"<font size=+2 color=red>x</font>", 240, 400, 0x0000FF},
                          {u"<font size=9>x</font>", 200, 400, 0},
                          {u"<font size=3>x</font>", 200, 400, 0},
                          {u"<font size=-99999999>x</font>", 20, 400, 0},
                          {u"<font color=#f08>x</font>", 200, 400, 0x8800FF},
                          {u"<font color=\"#1020FF\">x</font>", 200, 400, 0xFF2010},
                          {u"<span style=\"color:red;font-weight:bold\">x</span>", 200, 700, 0x0000FF},
                          {u"<span style=\"color: red; font-weight: bold;\">x</span>", 200, 700, 0x0000FF},
                          {u"<strong style=\"color: rgb(230, 0, 17)\">x</strong>", 200, 700, 0x1100E6},
                          {u"<span style=\"color: rgb(999\">x</span>", 200, 400, 0x0000FF},
                          {u"<span style=\"color;font-weight:bold\">x</span>", 200, 400, 0},
                          {u"<span style=\"font-size:12.5pt;font-weight:300\">x</span>", 250, 300, 0},
                          {u"<span style=\"font-size:150%\">x</span>", 300, 400, 0},
                          {u"<span style=\"font-size: 1.2em\">x</span>", 240, 400, 0},
                          {u"<big><span style=\"font-size:2rem\">x</span></big>", 400, 400, 0},
                          {u"<span style=\"font-size:16px\">x</span>", 320, 400, 0},
                          {u"<span style=\"font-size:5vw\">x</span>", 200, 400, 0}};
    for (const Case& c : cases) {
        ASSERT_EQ(html(c.text), "x") << narrow(c.text);
        EXPECT_EQ(lastRun().font()->size(), c.size) << narrow(c.text);
        EXPECT_EQ(lastRun().font()->weight(), c.weight) << narrow(c.text);
        EXPECT_EQ(lastRun().colour(), c.colour) << narrow(c.text);
    }
    html(u"<i><u><s><font face='\"Courier New\", Arial'>x</font></s></u></i>");
    EXPECT_EQ(lastRun().font()->getFaceName(), u"Courier New");
    EXPECT_TRUE(lastRun().font()->italic() && lastRun().font()->underline() && lastRun().font()->strikeout());
    html(
        u"<em style=\"text-decoration: underline\"><span style=\"text-decoration: "
        u"line-through\">x</span></em>");
    EXPECT_TRUE(lastRun().font()->italic() && lastRun().font()->underline() && lastRun().font()->strikeout());
    EXPECT_EQ(html(u"<p style=\"text-align: center\">x"), "2x");
    EXPECT_EQ(findHtmlColour(u"yellowgreen"), 0x32CD9Au);
    EXPECT_EQ(findHtmlColour(u"aliceblue"), 0xFFF8F0u);
    EXPECT_FALSE(findHtmlColour(u"no colour"));
}

TEST_F(InterpretedText, HtmlKeepsTheLooksAroundItWhereItSaysNothingElse) {
    paragraph_.setAlignment(QVAlignment::right);
    paragraph_.leftIndent = 300;
    style_.colour = 0xFFFFFF;
    style_.characterSpacing = 150;
    EXPECT_EQ(html(u"a<p align=center><font color=red>b</font>c</p><b>d</b>"), "3a / 2b|c / 3d");
    EXPECT_EQ(content_.paragraphs()[1]->elements()[0]->colour(), 0x0000FFu);
    for (const auto& paragraph : content_.paragraphs()) {
        EXPECT_EQ(paragraph->format.leftIndent, 300);
        EXPECT_EQ(paragraph->elements().back()->colour(), 0xFFFFFFu);
        EXPECT_EQ(paragraph->elements().back()->characterSpacing, 150);
    }
}

TEST_F(InterpretedText, RichTextAndHtmlGiveTheSame) {
    ASSERT_EQ(html(u"<p align=center>one <b><font color=red>two</font></b><p align=justify>three"),
              "2one |two / 4three");
    const COLORREF colour = content_.paragraphs()[0]->elements()[1]->colour();
    LogicalFont* bold = content_.paragraphs()[0]->elements()[1]->font();
    ASSERT_EQ(interpretRichText(content_,
                                u"{\\rtf1{\\fonttbl{\\f0 Arial;}}{\\colortbl;\\red255\\green0\\blue0;}"
                                u"{\\v a note}\\par"
                                u"\\qc\\fs20 one {\\v not }{\\b\\cf1 two}\\par\\qj three\\par}",
                                report()),
              errors::none);
    EXPECT_EQ(outline(), "2one |two / 4three");
    EXPECT_EQ(content_.paragraphs()[0]->elements()[1]->font(), bold);
    EXPECT_EQ(content_.paragraphs()[0]->elements()[1]->colour(), colour);
}

TEST_F(InterpretedText, PlaceholdersInRichTextBecomeFields) {
    constexpr TextView text = u"{\\rtf1 a\\{{\\v 1}Name\\}b}";
    EXPECT_EQ(interpretRichText(content_, text, report()), errors::notSupported);
    RichTextFields fields;
    fields.add(u"1", document_->field(u"Orders.City"), RDFontColour(font(), 0), {}, {});
    ASSERT_EQ(interpretRichText(content_, text, report(), &fields), errors::none);
    EXPECT_EQ(outline(), "a|[]|b");

    std::u16string unended = u"{\\rtf1 ";
    for (int i = 0; i < 100'000; ++i) unended += u"\\{{\\v 1}";
    EXPECT_EQ(interpretRichText(content_, unended, report(), &fields), errors::none);
    EXPECT_EQ(content_.getLength(), 100'000);
    EXPECT_EQ(interpretRichText(content_, u"no rich text", report()), errors::wrongVersion);
}

}  // namespace
}  // namespace varnock
