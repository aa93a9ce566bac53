#include "model/text/text_object.h"

#include <gmock/gmock.h>

#include "fields/definitions/special_variable_field.h"
#include "fields/formats/condition_slot.h"
#include "support/placed_objects.h"

namespace varnock {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::Not;

constexpr DWORD objectChanged = 1004;

class TextObjectTest : public PlacedObjects {
protected:
    RDFieldElement& insertField(RDTextObject& text, const CString& name, LONG position) {
        EXPECT_TRUE(text.insertFieldElement(&document_->field(name), font(), 0, position));
        return *text.getEmbeddedFieldElement(0);
    }
};

TEST_F(TextObjectTest, SettersChangeAllOfTheText) {
    RDTextObject& text = placeText(u"one");
    EXPECT_EQ(text.content().appendText(u" two\nthree", true), errors::none);
    EXPECT_EQ(text.getText(true), u"one two\r\nthree");
    text.setFont(font(300));
    text.setTextColour(0xFF);
    text.setHorAlignment(QVAlignment::right);
    text.setIndent(TextIndent::left, 120);
    text.setLineSpacing(300, LineSpacingType::exact);
    text.setCharacterSpacing(5);
    for (const auto& paragraph : text.content().paragraphs()) {
        EXPECT_EQ(paragraph->format.alignment(), QVAlignment::right);
        EXPECT_EQ(paragraph->format.leftIndent, 120);
        EXPECT_EQ(paragraph->format.lineSpacing, 300);
        EXPECT_EQ(paragraph->elements().front()->font(), font(300));
        EXPECT_EQ(paragraph->elements().front()->colour(), 0xFFu);
        EXPECT_EQ(paragraph->elements().front()->characterSpacing, 5);
    }
    text.setText(u"a\r\nb\r\n");
    EXPECT_EQ(text.getText(true), u"a\r\nb");
    EXPECT_EQ(text.content().paragraphs().back()->format.alignment(), QVAlignment::right);
    EXPECT_EQ(text.content().paragraphs().back()->elements().front()->font(), font(300));

    text.setText(text.content().firstElement()->getText());
    EXPECT_EQ(text.getText(), u"a");

    // A field at the beginning stays when the text is set.
    insertField(text, u"Orders.City", 0);
    text.setText(u"new");
    EXPECT_EQ(text.getText(), u"[]new");
}

TEST_F(TextObjectTest, EmbeddedFieldsHavePlaces) {
    RDTextObject& text = placeText(u"from to");
    insertField(text, u"Orders.City", 5);
    insertField(text, u"Orders.Region", 9);
    EXPECT_EQ(text.getText(), u"from []to[]");
    EXPECT_EQ(text.countEmbeddedFieldElements(), 2);
    EXPECT_EQ(text.getEmbeddedFieldElement(2), nullptr);
    LONG start = 0;
    LONG end = 0;
    EXPECT_TRUE(text.getElementPosition(*text.getEmbeddedFieldElement(1), start, end));
    EXPECT_EQ(start, 9);
    EXPECT_EQ(end, 11);
    EXPECT_TRUE(text.removeElement(*text.getEmbeddedFieldElement(0)));
    EXPECT_EQ(text.getText(), u"from to[]");
}

TEST_F(TextObjectTest, EmbeddedFieldsAreDeletedWithTheirDefinition) {
    RDFormulaFieldDefinition& formula = document_->addFormula(u"Sum", u"1");
    RDTextObject& text = placeText(u"a");
    EXPECT_TRUE(text.insertFieldElement(&formula, font(), 0, 1));
    document_->changes.clear();
    document_->fieldsOf().deleteField(formula);
    EXPECT_EQ(text.getText(), u"a");
    EXPECT_THAT(document_->changes, Contains(objectChanged));
}

TEST_F(TextObjectTest, FormulasOfFieldFormatsSeeTheFieldAfterLoading) {
    RDTextObject& text = placeText(u"a");
    RDFieldElement& amount = insertField(text, u"Orders.Amount", 1);
    ConditionSlot slot;
    ASSERT_EQ(
        createConditionFormulaFromText(document_->fieldsOf(), u"if CurrentFieldValue > 0 then 255 else 0",
                                       ConditionId::fontColour, amount.getFieldDefinition(), slot),
        errors::none);
    amount.fontColour().setConditionFormula(slot.formula(), ConditionId::fontColour);
    EXPECT_TRUE(slot.isActive());
    const CountedPtr<StoredReport> loaded = document_->savedAndLoaded();
    const RDFieldElement& again = *objectOf<RDTextObject>(loaded).getEmbeddedFieldElement(0);
    const RDFormulaFieldDefinition* formula = again.fontColour().getConditionFormula(ConditionId::fontColour);
    ASSERT_NE(formula, nullptr);
    EXPECT_TRUE(formula->code());
}

TEST_F(TextObjectTest, NewTextKeepsTheFormulasOfItsLooks) {
    RDTextObject& text = placeText(u"one");
    ConditionSlot slot;
    ASSERT_EQ(
        createConditionFormulaFromText(document_->fieldsOf(), u"255", ConditionId::fontColour, nullptr, slot),
        errors::none);
    text.content().firstElement()->fontColour().setConditionFormula(slot.formula(), ConditionId::fontColour);
    text.setText(u"two\nthree");
    EXPECT_EQ(text.content().paragraphs().size(), 2u);
    text.content().forEachElement([](const RDParagraphElement& element) {
        EXPECT_NE(element.fontColour().getConditionFormula(ConditionId::fontColour), nullptr);
    });
}

TEST_F(TextObjectTest, FormatEventsLeaveTheContentAlone) {
    RDTextObject& text = placeText(u"stored");
    details().beginFormatEvent();
    text.setText(u"shown");
    text.setFont(font(400));
    text.setTextColour(7);
    text.setHorAlignment(QVAlignment::centred);
    text.setMaxNumberOfLines(3);
    text.setSuppressIfDuplicated(true);
    EXPECT_EQ(text.getText(), u"shown");
    EXPECT_EQ(text.getFont(), font(400));
    EXPECT_EQ(text.getHorAlignment(), QVAlignment::centred);
    EXPECT_EQ(text.getMaxNumberOfLines(), 3);
    EXPECT_TRUE(text.hasTemporaryState());
    details().resume();
    EXPECT_FALSE(text.hasTemporaryState());
    EXPECT_EQ(text.getText(), u"stored");
    EXPECT_EQ(text.getFont(), font());
    EXPECT_EQ(text.getTextColour(), 0u);
    EXPECT_EQ(text.getMaxNumberOfLines(), 0);
    EXPECT_FALSE(text.getSuppressIfDuplicated());
}

TEST_F(TextObjectTest, ComesBackFromItsRecords) {
    RDTextObject& text = placeText(u"Total:\x00A0");
    insertField(text, u"Orders.Amount", 7);
    EXPECT_EQ(text.content().appendText(u"\nnext", true), errors::none);
    ParagraphFormat& format = text.content().paragraphs().back()->format;
    format.setAlignment(QVAlignment::justified);
    format.firstLineIndent = -50;
    format.rightToLeft = true;
    format.insertTabStop(RDTabStop(700, RDTabStop::decimal));
    text.setSuppressBlankFieldLines(true);
    text.setMaxNumberOfLines(9);
    auto heading = std::make_unique<RDFieldHeadingObject>(&details(), u"Amount", font(), 3);
    heading->setHeadingText(u"Amount1");
    place(std::move(heading));

    const std::vector<BYTE> saved = document_->saved();
    const CountedPtr<StoredReport> loaded = StoredReport::loaded(saved);
    RDTextObject& again = objectOf<RDTextObject>(loaded);
    EXPECT_EQ(again.getText(true), text.getText(true));
    EXPECT_EQ(again.getEmbeddedFieldElement(0)->getFieldDefinition(), &loaded->field(u"Orders.Amount"));
    const ParagraphFormat& read = again.content().paragraphs().back()->format;
    EXPECT_EQ(read.alignment(), QVAlignment::justified);
    EXPECT_EQ(read.firstLineIndent, -50);
    EXPECT_TRUE(read.rightToLeft);
    ASSERT_EQ(read.tabStops().size(), 1u);
    EXPECT_EQ(read.tabStops()[0].alignment, RDTabStop::decimal);
    EXPECT_TRUE(again.getSuppressBlankFieldLines());
    EXPECT_EQ(again.getMaxNumberOfLines(), 9);
    EXPECT_EQ(again.getRect(), text.getRect());
    EXPECT_FALSE(again.isFieldHeadingObject());

    auto& headingAgain = objectOf<RDFieldHeadingObject>(loaded, 1);
    EXPECT_TRUE(headingAgain.isFieldHeadingObject());
    EXPECT_EQ(headingAgain.headingText(), u"Amount1");
    EXPECT_EQ(headingAgain.getTextColour(), 3u);
    EXPECT_EQ(findFieldHeadingByText(loaded->report(), u"Amount1"), &headingAgain);
    EXPECT_TRUE(loaded->saved() == saved);
}

TEST_F(TextObjectTest, LineBreaksWithinElementsAreReadAsBlanks) {
    const std::pair<CString, CString> cases[] = {
        {u"x\r\ny\n", u"x y"}, {u"x\r\n", u"x "}, {u"\n\n", u" "}, {u"a\n\rb", u"a b"}, {u"plain", u"plain"}};
    RDTextObject& text = placeText({});
    for (const auto& [stored, expected] : cases) {
        static_cast<RDTextElement&>(*text.content().firstElement()).setText(stored);
        EXPECT_EQ(objectOf<RDTextObject>(document_->savedAndLoaded()).getText(), expected) << narrow(stored);
    }
}

// Lays out every text as one line that is 150 twips high above its baseline.
class OneLineLayouter : public RDTextLayouter {
public:
    class Layout : public RDTextLayout {
    public:
        LONG getFirstLineAscent() const override { return 150; }
        ErrorNumber writePageRecords(TslvStream& stream) const override { return saveMark(stream, 500); }
    };
    ErrorNumber layout(const RDTextContent&, CZDrawContext&, LONG width,
                       CountedPtr<const RDTextLayout>& result) const override {
        widths.push_back(width);
        result = new Layout;
        return errors::none;
    }
    mutable std::vector<LONG> widths;
};

TEST_F(TextObjectTest, TextIsLaidOutOnlyWhenNeeded) {
    RDTextObject& text = placeText(u"text");
    const auto tagsOfPage = [&](ErrorNumber expected) {
        TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
        EXPECT_EQ(text.writeGeometry(stream), expected);
        std::vector<WORD> tags;
        EXPECT_EQ(stream.rewind(), errors::none);
        WORD tag = 0;
        WORD version = 0;
        while (!stream.readRecordHeader(tag, version)) {
            tags.push_back(tag);
            if (stream.closeRecord()) break;
        }
        return tags;
    };
    LONG baseline = 0;
    EXPECT_TRUE(text.getBaseline(baseline));
    EXPECT_EQ(baseline, font()->ascent());
    tagsOfPage(31569);

    const OneLineLayouter layouter;
    const RDTextLayouterRegistration registration(layouter);
    EXPECT_TRUE(text.getBaseline(baseline));
    EXPECT_EQ(baseline, 150);
    EXPECT_THAT(tagsOfPage(errors::none), ElementsAre(28, 500, 29));
    EXPECT_THAT(layouter.widths, ElementsAre(2000));
    text.setSize({900, 300});
    insertField(text, u"Orders.City", 0);
    EXPECT_TRUE(text.getBaseline(baseline));
    EXPECT_THAT(layouter.widths, ElementsAre(2000, 900));
    EXPECT_THAT(tagsOfPage(errors::none), ElementsAre(27));
}

}  // namespace
}  // namespace varnock
