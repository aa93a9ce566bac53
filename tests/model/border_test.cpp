// Borders: their sizes and looks, the formulas and highlighting rules that change them, and how they are
// saved and exchanged with components.
#include "model/borders/border.h"

#include "fields/definitions/field_collector.h"
#include "fields/format_component.h"
#include "fields/highlighting/highlighting_formulas.h"
#include "fields/highlighting/highlighting_rules.h"
#include "foundation/drawing/draw_context.h"
#include "foundation/files/memory_files.h"
#include "support/conditions.h"
#include "support/formula_fixture.h"
#include "support/ink.h"

namespace varnock {
namespace {

using enum QVLineStyle;

// Builds borders from four line styles and checks the room they take, the pixels they leave on a
// bitmap and the values they get for the current record. The drawing tests give sizes in twips and
// read back pixels. The formula tests set formulas or highlighting rules, prepare them and then
// evaluate the border, which gives either the border itself or an instance with changed values.
// The remaining tests send borders through records, copies, merging and a component, and compare
// what arrives.
RDAdornmentType borderOf(QVLineStyle left, QVLineStyle right, QVLineStyle top, QVLineStyle bottom,
                         LinePlacement placement = LinePlacement::outside) {
    RDAdornmentType border;
    border.leftLineStyle = left;
    border.rightLineStyle = right;
    border.topLineStyle = top;
    border.bottomLineStyle = bottom;
    border.linePlacement = placement;
    return border;
}

TEST(BorderGeometry, CoversLinesGapsAndShadow) {
    const RECT object{1000, 1000, 3000, 2000};
    struct Case {
        RDAdornmentType border;
        bool hasShadow;
        // The order here is left, top, right, bottom as in any RECT, while borderOf takes left,
        // right, top, bottom.
        RECT grownBy;
    };
    // The numbers fit a line width of 20 with a gap of 20: a single line needs 20 + 20 = 40 and a
    // double one 3 × 20 + 20 = 80. The shadow adds 60 below the double line, which makes 140.
    // Lines inside the object need no further room.
    const Case cases[] = {{borderOf(none, none, none, none), false, {}},
                          {borderOf(single, single, single, single), false, {40, 40, 40, 40}},
                          {borderOf(single, single, single, single, LinePlacement::inside), false, {}},
                          {borderOf(none, none, none, twofold), false, {0, 0, 0, 80}},
                          {borderOf(none, none, none, twofold), true, {0, 0, 80, 140}},
                          {borderOf(twofold, none, none, none, LinePlacement::crossed), false, {0, 0, 60, 0}},
                          // An `unseen` line takes room without being drawn. At an `open` side, a page break
                          // splits the object.
                          {borderOf(unseen, open, none, none), false, {20, 0, 0, 0}}};
    for (const Case& c : cases) {
        RDAdornmentType border(c.border);
        border.dropShadow = c.hasShadow;
        const RECT& by = c.grownBy;
        EXPECT_EQ(border.getAdornedRect(object), (RECT{object.left - by.left, object.top - by.top,
                                                       object.right + by.right, object.bottom + by.bottom}));
    }
    RDAdornmentType border;
    // Even with a width of 0, a double line takes 20. Otherwise it takes three times the width,
    // one part for each line and one between them: 3 × 35 = 105.
    border.lineWidth = 0;
    EXPECT_EQ(border.lineGap(), 20);
    EXPECT_EQ(border.doubleLineWidth(), 20);
    border.lineWidth = 35;
    EXPECT_EQ(border.doubleLineWidth(), 105);
}

class BorderDrawing : public testing::Test {
protected:
    // Draws the border on paper where a pixel is 15 twips wide.
    void draw(const RDAdornmentType& border, const RDAdornmentType::Colours* colours = nullptr) {
        // From 300 to 900 twips are the pixels 20 to 60, so each side of the box is 40 pixels
        // long.
        border.draw({300, 300, 900, 900}, context_, colours);
    }
    // The top byte isn't part of the colour and is cut off, so that results can be compared with
    // plain colour values.
    COLORREF at(LONG x, LONG y) const { return paper_->pixel(x, y) & 0xFFFFFF; }

    // The paper must stay declared before the context, because members are initialized in this
    // order and the context is made from the paper.
    BitmapPtr paper_ = whitePaper(100, 100);
    CZDrawContext context_{createBitmapContext(paper_)};
};

TEST_F(BorderDrawing, PaintsBackgroundLinesAndShadow) {
    draw(RDAdornmentType());
    EXPECT_EQ(inkBox(*paper_), RECT{});

    RDAdornmentType border = borderOf(single, single, single, single, LinePlacement::inside);
    border.gapToContent = false;
    // 45 twips are three pixels, so the left line covers the columns 20 to 22 and the background
    // begins at 23.
    border.lineWidth = 45;
    border.backColor = 0x00FF00;
    border.dropShadow = true;
    draw(border);
    EXPECT_EQ(at(20, 20), 0u);         // the corner where the lines meet
    EXPECT_EQ(at(22, 40), 0u);         // the line is three pixels wide
    EXPECT_EQ(at(23, 40), 0x00FF00u);  // the background is inside the line
    EXPECT_EQ(at(59, 59), 0u);
    EXPECT_EQ(at(61, 22), 0xFFFFFFu);  // the shadow begins lower than the box
    // The ink ends four pixels, or 60 twips, past the box at the right and at the bottom. That
    // part is the shadow.
    EXPECT_EQ(inkBox(*paper_), (RECT{20, 20, 64, 64}));
}

TEST_F(BorderDrawing, DashesOnlyThinLines) {
    const auto inkOfTop = [&](LONG width) {
        paper_ = whitePaper(100, 100);
        // Without this, the context would go on drawing on the earlier paper and the new one would
        // stay white.
        context_.attach(createBitmapContext(paper_));
        RDAdornmentType border = borderOf(none, none, dashed, none);
        border.gapToContent = false;
        border.lineWidth = width;
        draw(border);
        LONG ink = 0;
        // The row depends on where the line is placed, so it is looked up in the picture instead
        // of being computed.
        const LONG y = inkBox(*paper_).top;
        for (LONG x = 0; x < 100; ++x) ink += at(x, y) == 0;
        return ink;
    };
    // 30 twips are two pixels and give a solid line, so all 40 pixels of the side are black. 20
    // twips are little more than one pixel, and there the gaps lower the count.
    EXPECT_EQ(inkOfTop(30), 40);
    const LONG broken = inkOfTop(20);
    EXPECT_GT(broken, 10);
    EXPECT_LT(broken, 40);
}

TEST_F(BorderDrawing, RoundsCornersAndFillsNarrowBoxes) {
    RDAdornmentType border = borderOf(single, single, single, single);
    // A corner of 300 twips is 20 pixels wide, half the side. The outermost pixel therefore stays
    // white, and the middle of the top, at 40, is still on the line.
    border.cornerWidth = border.cornerHeight = 300;
    border.gapToContent = false;
    draw(border);
    EXPECT_EQ(at(20, 20), 0xFFFFFFu);
    EXPECT_EQ(at(40, 20), 0u);

    RDAdornmentType narrow = borderOf(single, single, single, single, LinePlacement::inside);
    narrow.gapToContent = false;
    // 900 twips are 60 pixels, more than the 40 of the whole box, so the line colour fills it up
    // to the middle. The colour comes from the argument and not from the border.
    narrow.lineWidth = 900;
    const RDAdornmentType::Colours red{0x0000FF, RDAdornmentType::noBackColor};
    draw(narrow, &red);
    EXPECT_EQ(at(40, 40), red.border);
}

class Borders : public FormulaTest {
protected:
    // Evaluates for the current record, so a test moves the records first. After an error the
    // result is empty, and a test that goes on to read it has to check this.
    CountedPtr<const RDAdornmentTypeInstance> evaluated(const RDAdornmentType& border,
                                                        ErrorNumber expected = {}) {
        CountedPtr<const RDAdornmentTypeInstance> result;
        EXPECT_EQ(border.evaluate(&records, {}, result), expected);
        return result;
    }
    // The rule holds if the amount is greater than the limit. Rules count in the order in which
    // they are added.
    void addRule(std::vector<std::unique_ptr<HighlightingItem>>& rules, double limit, DWORD borderStyle,
                 COLORREF background) {
        auto rule = std::make_unique<OtherFieldHighlightingItem>();
        rule->comparison = HighlightingOperator::greater;
        rule->setFirstValue(std::make_unique<HighlightingValue>(ValueType::number, number(limit)));
        rule->setTestedField(&amount());
        rule->borderStyle = borderStyle;
        rule->backgroundColour = background;
        rules.push_back(std::move(rule));
    }
    RDFieldDefinition& amount() {
        RDFieldDefinition* field = nullptr;
        EXPECT_EQ(fields().findFieldByFormulaName(u"Orders.Amount", field), errors::none);
        return *field;
    }
    void SetUp() override {
        addColumn(u"Orders", u"Amount", ValueType::number);
        // The limits of 10 and 100 in the tests lie between these amounts, so each record leads to
        // another outcome.
        records.rows = {{number(5)}, {number(50)}, {number(500)}};
    }
};

TEST_F(Borders, FollowTheirFormulas) {
    RDAdornmentType border;
    EXPECT_EQ(border.optionMask(), 0x07FF3FFFu);
    // Without formulas there is nothing to work out, and the border itself comes back instead of a
    // new instance.
    EXPECT_EQ(evaluated(border).get(), &border);

    // DefaultAttribute falls back to this style. For the amount 5 the line stays dashed and isn't
    // listed in changedOptions; for 50 it becomes double and is listed.
    border.bottomLineStyle = dashed;
    border.setConditionFormula(addCondition(fields(), ConditionId::bottomLineStyle,
                                            u"if {Orders.Amount} > 10 then DoubleLine else DefaultAttribute"),
                               ConditionId::bottomLineStyle);
    border.setConditionFormula(addCondition(fields(), ConditionId::borderColour, u"Red"),
                               ConditionId::borderColour);
    border.compileConditions(nullptr).ignore();
    auto result = evaluated(border);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->bottomLineStyle, dashed);
    EXPECT_EQ(result->borderColor, 0xFFu);
    EXPECT_EQ(result->changedOptions, RDAdornmentType::borderColorChanged);
    EXPECT_TRUE(border.hasActiveSizeFormulas());
    records.moveTo(1);
    result = evaluated(border);
    EXPECT_EQ(result->bottomLineStyle, twofold);
    EXPECT_EQ(result->changedOptions, RDAdornmentType::borderColorChanged | RDAdornmentType::bottomChanged);

    // No line style has this number, so the evaluation fails as a whole and gives no border, not
    // even one with the other values.
    border.setConditionFormula(addCondition(fields(), ConditionId::leftLineStyle, u"7"),
                               ConditionId::leftLineStyle);
    border.compileConditions(nullptr).ignore();
    EXPECT_FALSE(evaluated(border, ErrorNumber{28931}));

    border.setLineWidthFormula(addCondition(fields(), ConditionId::lineWidth, u"30"));
    // The formula for the line width is kept apart from those that a ConditionId reaches. Clearing
    // it this way has no effect on it, and it is still one of the four formulas that the collector
    // finds below.
    border.setConditionFormula(nullptr, ConditionId::lineWidth);
    EXPECT_FALSE(border.getConditionFormula(ConditionId::lineWidth));
    FieldCollector collector(FieldCollector::Choice::all, true);
    border.collectFields(collector);
    EXPECT_EQ(collector.fields().size(), 5u);  // four formulas, and the column that one of them uses
}

TEST_F(Borders, LetTheFirstRuleThatHoldsWin) {
    RDAdornmentType border;
    border.setConditionFormula(addCondition(fields(), ConditionId::bottomLineStyle, u"DottedLine"),
                               ConditionId::bottomLineStyle);
    std::vector<std::unique_ptr<HighlightingItem>> rules;
    // The flag means that this rule leaves the background alone, so a later rule may still set it.
    addRule(rules, 100, 4, defaultColourFlag);
    addRule(rules, 10, 3, 0x123456);
    ASSERT_EQ(border.buildHighlightingFormulas(fields(), rules, &amount()), errors::none);

    struct Case {
        LONG row;
        QVLineStyle left;
        QVLineStyle bottom;
        COLORREF back;
    };
    // No rule holds for 5, so the formula's dotted line remains. For 50 the second rule replaces
    // it with double lines. For 500 both rules hold: the first one decides the lines, but it has
    // no background, so the colour comes from the second. The first rule thus wins for each
    // property, not for the whole border.
    for (const Case& c : {Case{0, none, dotted, RDAdornmentType::noBackColor},
                          Case{1, twofold, twofold, 0x123456}, Case{2, none, single, 0x123456}}) {
        records.moveTo(c.row);
        const auto result = evaluated(border);
        ASSERT_TRUE(result);
        EXPECT_EQ(result->leftLineStyle, c.left) << c.row;
        EXPECT_EQ(result->bottomLineStyle, c.bottom) << c.row;
        EXPECT_EQ(result->backColor, c.back) << c.row;
    }
    border.setConditionFormula(nullptr, ConditionId::bottomLineStyle);
    // The border's own formula is gone, so only the rules can make this true.
    EXPECT_TRUE(border.hasActiveSizeFormulas());
    // A copy doesn't get the highlighting rules, because these belong to one object.
    EXPECT_FALSE(RDAdornmentType(border).hasActiveSizeFormulas());
    // With the rules gone as well, nothing is left to evaluate and the border itself comes back.
    border.discardHighlightingCode();
    EXPECT_EQ(evaluated(border).get(), &border);
}

TEST_F(Borders, ComeBackFromTheirRecords) {
    RDAdornmentType border = borderOf(single, twofold, dashed, unseen, LinePlacement::crossed);
    border.backColor = 0xAB123456;
    border.lineWidth = 35;
    border.cornerHeight = 100;
    border.setFillStyleFormula(addCondition(fields(), ConditionId::fillStyle, u"3"));

    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    ASSERT_EQ(border.save(stream), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    RDAdornmentType loaded;
    ASSERT_EQ(loaded.load(stream, fields()), errors::none);
    // The top byte of the colour isn't kept in the record. It is put back by hand below, so that
    // the comparison can cover the other values.
    EXPECT_EQ(loaded.backColor, 0x123456u);
    loaded.backColor = border.backColor;
    EXPECT_TRUE(loaded.hasSameValues(border));
}

TEST_F(Borders, LoseTheirShadowInCopiesWithRoundCorners) {
    RDAdornmentType border = borderOf(single, single, single, single);
    border.dropShadow = true;
    border.cornerWidth = 100;
    EXPECT_TRUE(RDAdornmentType(border).dropShadow);
    // The shadow is lost only when both corner sizes are set and the lines can be seen. With just
    // a width it stays, and it stays with unseen lines too. The border that is copied keeps its
    // own shadow throughout.
    border.cornerHeight = 100;
    EXPECT_FALSE(RDAdornmentType(border).dropShadow);
    border.setAllLineStyles(unseen);
    EXPECT_TRUE(RDAdornmentType(border).dropShadow);

    RDAdornmentType top = borderOf(twofold, twofold, twofold, twofold);
    top.tightVertical = true;
    // Of the four double lines, this mask lets only the top one through to the merged border.
    top.setOptionMask(0x0028);
    RDAdornmentType merged;
    merged.mergeSetOptions(top);
    EXPECT_TRUE(merged.hasSameValues(borderOf(none, none, twofold, none)));
}

TEST_F(Borders, AreExchangedWithComponents) {
    const FormatComponent component;
    const CountedPtr<OutsideBorderObject> outside(new OutsideBorderObject);
    RDAdornmentType border = borderOf(single, open, dotted, none);
    border.dropShadow = true;
    border.setConditionFormula(addCondition(fields(), ConditionId::backgroundColour, u"Red"),
                               ConditionId::backgroundColour);
    ASSERT_EQ(border.writeToComponent(outside.get()), S_OK);
    // An open side is written as 0, the same as none, so it can't be told apart when it is read
    // back. True is written as -1, as is usual for COM. The check covers only the beginning of the
    // calls, including their order.
    EXPECT_TRUE(outside->calls.starts_with(
        "LeftLineStyle=1 RightLineStyle=0 TopLineStyle=4 BottomLineStyle=0 TightHorizontal=0 DropShadow=-1"))
        << outside->calls;

    RDAdornmentType read;
    ASSERT_EQ(read.readFromComponent(outside.get(), &fields()), S_OK);
    EXPECT_TRUE(read.hasSameValues([] {
        RDAdornmentType expected = borderOf(single, none, dotted, none);
        expected.dropShadow = true;
        return expected;
    }()));
    ASSERT_TRUE(read.getConditionFormula(ConditionId::backgroundColour));
    // The formula travels as text and is made anew among the given fields.
    EXPECT_EQ(read.getConditionFormula(ConditionId::backgroundColour)->text(), u"Red");
    // One property that can't be read is enough to fail the whole exchange, and its error reaches
    // the caller unchanged.
    outside->refused.insert("TopLineStyle");
    EXPECT_EQ(read.readFromComponent(outside.get(), &fields()), E_ACCESSDENIED);
}

}  // namespace
}  // namespace varnock
