#include "model/text/text_content.h"

#include <gtest/gtest.h>

#include <string>

#include "fields/definitions/special_variable_field.h"
#include "foundation/printing/printer.h"
#include "support/fonts.h"
#include "support/text.h"

namespace varnock {

class TextContentTest : public testing::Test {
protected:
    static void SetUpTestSuite() { pinFonts(); }

    RDTextContent& content() { return *content_; }
    RDParagraph& addParagraph() { return content().appendParagraph(std::make_unique<RDParagraph>()); }
    RDParagraph& addParagraph(const CString& text) {
        RDParagraph& paragraph = addParagraph();
        paragraph.addElement(std::make_unique<RDTextElement>(text, font(200), 0));
        return paragraph;
    }
    LogicalFont* font(LONG size) { return fonts_.getFont(u"Arial", 0, 0, {size}); }
    std::unique_ptr<RDFieldElement> fieldElement() {
        return std::make_unique<RDFieldElement>(&field_, font(200), 0);
    }

    // Returns the content as "abc|[]|def / ghi": "|" is between elements, " / " between paragraphs, and "[]"
    // is a field.
    static std::string outline(const RDTextContent& content) {
        std::string text;
        for (const auto& paragraph : content.paragraphs()) {
            if (paragraph != content.paragraphs().front()) text += " / ";
            for (const auto& element : paragraph->elements()) {
                if (element != paragraph->elements().front()) text += "|";
                text += narrow(element->getText());
            }
        }
        return text;
    }

    std::unique_ptr<Printer> printer_ = createDefaultPrinter();
    FontManager fonts_{printer_.get()};
    RDSpecialVarFieldDefinition field_;
    CountedPtr<RDTextContent> content_{new RDTextContent};
};

TEST_F(TextContentTest, JoinsRunsThatLookAlike) {
    RDParagraph& paragraph = addParagraph(u"a");
    const auto add = [&](const CString& text, LONG size, COLORREF colour, LONG spacing) {
        paragraph.addElement(std::make_unique<RDTextElement>(text, font(size), colour, spacing));
    };
    add(u"b", 200, 0, 0);
    add(u"c", 220, 0, 0);
    add(u"", 300, 5, 5);
    add(u"d", 220, 1, 0);
    add(u"e", 220, 1, 9);
    paragraph.addElement(fieldElement());
    add(u"", 200, 0, 0);
    add(u"f", 220, 1, 9);
    EXPECT_EQ(outline(content()), "ab|c|d|e|[]|f");

    // Text that is added to an empty element gives this element its font and colour.
    addParagraph(u"").addElement(std::make_unique<RDTextElement>(u"g", font(240), 7, 1));
    const RDParagraphElement& joined = *content().paragraphs().back()->elements().front();
    EXPECT_EQ(joined.font(), font(240));
    EXPECT_EQ(joined.colour(), 7u);
}

TEST_F(TextContentTest, InsertsFieldsAtPositions) {
    const std::pair<LONG, std::string> cases[] = {{0, "[]|abcdef / xyz"},   {3, "abc|[]|def / xyz"},
                                                  {6, "abcdef|[]|  / xyz"}, {7, "abcdef / x|[]|yz"},
                                                  {9, "abcdef / xyz|[]"},   {50, "abcdef / xyz|[]"}};
    for (const auto& [position, expected] : cases) {
        content().removeAll();
        addParagraph(u"abcdef");
        addParagraph(u"xyz");
        EXPECT_TRUE(content().insertElementAt(fieldElement(), position));
        std::string wanted = expected;
        if (const auto gap = wanted.find("|  /"); gap != wanted.npos) wanted.erase(gap, 2);
        EXPECT_EQ(outline(content()), wanted) << position;
    }
    // If the position is inside a field, the new field is inserted right behind it.
    content().removeAll();
    addParagraph(u"a").addElement(fieldElement());
    content().paragraphs().front()->addElement(std::make_unique<RDTextElement>(u"b", font(200), 0));
    EXPECT_TRUE(content().insertElementAt(fieldElement(), 2));
    EXPECT_EQ(outline(content()), "a|[]|[]|b");
    content().removeAll();
    EXPECT_FALSE(content().insertElementAt(fieldElement(), 0));
}

TEST_F(TextContentTest, AppendsOneParagraphPerLine) {
    struct Case {
        TextView text;
        bool endsLine;
        std::string expected;
    };
    const Case cases[] = {{u"a\rb\n", true, "a / b"},
                          {u"a\rb\n", false, "a / b / "},
                          {u"a\r\nb\n\rc", true, "a / b / c"},
                          {u"\n\na", true, " /  / a"},
                          {u"", true, ""}};
    for (const Case& c : cases) {
        content().removeAll();
        addParagraph(u"").format.leftIndent = 300;
        EXPECT_EQ(content().appendText(c.text, c.endsLine), errors::none);
        EXPECT_EQ(outline(content()), c.expected) << narrow(c.text);
        EXPECT_EQ(content().paragraphs().back()->format.leftIndent, 300);
    }
    content().removeAll();
    EXPECT_EQ(content().appendText(u"a", true), errors::notSupported);
}

TEST_F(TextContentTest, TellsAndFindsItsPlainText) {
    addParagraph(u"one\x00A0");
    content().paragraphs().front()->addElement(fieldElement());
    addParagraph(u"Two twofold");
    EXPECT_EQ(content().getText(), u"one []Two twofold");
    EXPECT_EQ(content().getText(true), u"one []\r\nTwo twofold");
    struct Case {
        TextView text;
        LONG from;
        bool matchCase;
        bool wholeWord;
        LONG expected;
    };
    const Case cases[] = {{u"two", 0, false, false, 6},  {u"two", 0, true, false, 10},
                          {u"two", 7, false, false, 10}, {u"two", 7, false, true, -1},
                          {u"two", -5, false, true, 6},  {u"two", 99, false, false, -1}};
    for (const Case& c : cases) {
        LONG position = c.from;
        EXPECT_EQ(content().findText(c.text, position, c.matchCase, c.wholeWord), c.expected >= 0);
        EXPECT_EQ(position, c.expected >= 0 ? c.expected : c.from);
    }
}

TEST_F(TextContentTest, CopiesRanges) {
    addParagraph(u"abc").addElement(fieldElement());
    addParagraph(u"def").format.setAlignment(QVAlignment::centred);
    struct Case {
        LONG from;
        LONG to;
        std::string expected;
    };
    const Case cases[] = {{1, 3, ">bc"}, {1, 4, ">bc|[]"},       {4, 6, "> / d"}, {0, 5, ">abc|[]"},
                          {5, 6, ">d"},  {2, 99, ">c|[] / def"}, {3, 3, ">"}};
    for (const Case& c : cases) {
        RDTextContent target;
        auto paragraph = std::make_unique<RDParagraph>();
        paragraph->addElement(std::make_unique<RDTextElement>(u">", font(200), 0));
        target.appendParagraph(std::move(paragraph));
        EXPECT_EQ(target.copyRange(content(), c.from, c.to), errors::none);
        EXPECT_EQ(outline(target), c.expected) << c.from << " to " << c.to;
        if (target.paragraphs().size() > 1) {
            EXPECT_EQ(target.paragraphs()[1]->format.alignment(), QVAlignment::centred);
        }
    }
    RDTextContent empty;
    EXPECT_EQ(empty.copyRange(content(), 0, 1), errors::notSupported);
    EXPECT_EQ(content().copyRange(content(), 2, 1), errors::notSupported);

    // An empty paragraph isn't lost if the text is copied piece by piece.
    content().removeAll();
    for (const TextView text : {u"", u"a", u"", u"b"}) addParagraph(text);
    for (const LONG from : {0, 1}) {
        RDTextContent target;
        target.appendParagraph(std::make_unique<RDParagraph>());
        EXPECT_EQ(target.copyRange(content(), from, from + 1), errors::none);
        EXPECT_EQ(outline(target), from == 0 ? " / a" : " / b");
    }
}

TEST_F(TextContentTest, ParagraphsAreNeverEmpty) {
    RDParagraph& paragraph = addParagraph();
    paragraph.addElement(std::make_unique<RDFieldElement>(&field_, font(260), 3));
    paragraph.removeElementAt(0);
    ASSERT_EQ(paragraph.elements().size(), 1u);
    EXPECT_TRUE(paragraph.elements().front()->isText());
    EXPECT_EQ(paragraph.elements().front()->font(), font(260));
}

TEST_F(TextContentTest, TabStopsStandInOrder) {
    ParagraphFormat format;
    for (const LONG position : {900, 300, 900})
        format.insertTabStop(RDTabStop(position, position == 300 ? 2 : 3));
    format.insertTabStop(RDTabStop(900, 5));
    std::vector<LONG> positions;
    for (const RDTabStop& stop : format.tabStops()) positions.push_back(stop.position);
    EXPECT_EQ(positions, (std::vector<LONG>{300, 900, 900, 900}));
    ParagraphFormat atOnce;
    atOnce.setTabStops({RDTabStop(900, 3), RDTabStop(300, 2), RDTabStop(900, 5)});
    EXPECT_EQ(atOnce.tabStops().front().position, 300);
    EXPECT_EQ(atOnce.findTabStop(300)->alignment, 5);
    struct Case {
        LONG x;
        LONG limit;
        LONG expected;
        LONG alignment;
    };
    const Case cases[] = {{0, 1000, 300, 2},    {300, 1000, 900, 5}, {400, 800, 720, 1},
                          {900, 2000, 1080, 1}, {900, 1000, -1, 0},  {0x7FFFFFFF, 0x7FFFFFFF, -1, 0}};
    for (const Case& c : cases) {
        const auto next = format.getNextTab(c.x, c.limit);
        EXPECT_EQ(next ? next->position : -1, c.expected);
        EXPECT_EQ(next ? next->alignment : 0, c.alignment);
    }
}

}  // namespace varnock
