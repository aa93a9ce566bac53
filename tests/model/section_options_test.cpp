// The options of areas and sections: their defaults, where they are available, their formulas, and how they
// are saved.
#include "model/areas/section_options.h"

#include "foundation/files/memory_files.h"
#include "support/conditions.h"
#include "support/formula_fixture.h"

namespace varnock {
namespace {

// Runs the tests on the formula fixture, whose records supply the rows that the formulas read and
// whose fields own the formulas that the tests add.
class SectionOptions : public FormulaTest {
protected:
    // Evaluates the formulas for the record that is current in records, so a test moves to another
    // record and calls this again to see the next result. An error fails the test but doesn't stop
    // it, and the caller then gets whatever the evaluation left in result.
    CountedPtr<const RDSectionOptionsInstance> evaluated(const RDSectionOptions& options) {
        CountedPtr<const RDSectionOptionsInstance> result;
        EXPECT_EQ(options.evaluateConditions(&records, {}, result), errors::none);
        return result;
    }
};

TEST_F(SectionOptions, HaveDefaultsForEachKindOfArea) {
    // The arguments are the kind of area, whether it is a header, and whether the options are
    // those of a section rather than of the whole area.
    const RDSectionOptionsInstance reportHeader(AreaPairKind::report, true, false);
    EXPECT_TRUE(reportHeader.newPageBefore);
    // The flags are joined with "or", so a single one that is set fails the check.
    EXPECT_FALSE(reportHeader.newPageAfter || reportHeader.keepTogether || reportHeader.printAtBottomOfPage);
    const RDSectionOptionsInstance pageFooter(AreaPairKind::page, false, false);
    EXPECT_TRUE(pageFooter.newPageAfter && pageFooter.keepTogether && pageFooter.printAtBottomOfPage);
    // Same kind and side as the first case, but for a section: keepTogether is now on and
    // newPageBefore off, so the last argument alone changes the defaults.
    const RDSectionOptionsInstance section(AreaPairKind::report, true, true);
    EXPECT_TRUE(section.keepTogether);
    EXPECT_FALSE(section.newPageBefore);
}

TEST_F(SectionOptions, AreAvailableWhereTheyMakeSense) {
    using enum SectionOption;
    // One area or section with the options it must refuse. An option that isn't in missing must be
    // available, so the table has to be exact in both directions.
    struct Case {
        AreaPairKind kind;
        bool isHeader;
        bool isSection;
        std::vector<SectionOption> missing;
    };
    // Options that the area cases below lack. Only the last case, which is a section, leaves them
    // out of its missing list.
    const std::vector<SectionOption> sectionsOnly{suppressIfBlank, underlaySection,  backColor,
                                                  cssClass,        guidelineSetting, settingA};
    // Takes its list by value, so it can append the shared options to it and hand it back without
    // touching the caller's.
    const auto with = [&](std::vector<SectionOption> more) {
        more.insert(more.end(), sectionsOnly.begin(), sectionsOnly.end());
        return more;
    };
    // Page footers lose the most, a report header lacks newPageBefore and a report footer lacks
    // newPageAfter. The details section lacks just three options, none of them from sectionsOnly.
    const Case cases[] = {{AreaPairKind::page, false, false,
                           with({showArea, newPageBefore, newPageAfter, keepTogether, printAtBottomOfPage})},
                          {AreaPairKind::report, true, false, with({newPageBefore, settingD})},
                          {AreaPairKind::report, false, false, with({newPageAfter, settingD})},
                          {AreaPairKind::group, true, false, with({settingD})},
                          {AreaPairKind::details, true, true, {showArea, horizontalOffset, settingD}}};
    for (const Case& c : cases) {
        RDSectionOptionsInstance options(c.kind, c.isHeader, c.isSection);
        // Walks the numeric values from 0 up to and including settingD. An option with a higher
        // value would not be checked here, so the bound has to move if one is added after it.
        for (BYTE i = 0; i <= static_cast<BYTE>(settingD); ++i) {
            const auto option = static_cast<SectionOption>(i);
            const bool isMissing = std::ranges::find(c.missing, option) != c.missing.end();
            // The message turns the byte into an int, because a byte would be printed as a
            // character.
            EXPECT_EQ(options.isAvailable(option), !isMissing)
                << int{i} << " of " << static_cast<int>(c.kind);
        }
        // The two flags restrict in steps. The first takes away resetPageNumberAfter but leaves
        // visible, and the second takes away visible too. Neither option is in a missing list
        // above, so the flags alone make the difference.
        options.restrictFlag = true;
        EXPECT_TRUE(options.isAvailable(visible));
        EXPECT_FALSE(options.isAvailable(resetPageNumberAfter));
        options.areaRestrictFlag = true;
        EXPECT_FALSE(options.isAvailable(visible));
    }
}

TEST_F(SectionOptions, FollowTheirFormulas) {
    addColumn(u"Orders", u"Amount", ValueType::number);
    // The limit of 10 in the visibility formula lies between the two amounts, so the two records
    // give opposite results.
    records.rows = {{number(5)}, {number(50)}};
    RDSectionOptions options(AreaPairKind::details, true, true, false);
    options.horizontalOffset = 7;
    // Without formulas there is nothing to work out, and the evaluation hands back the options
    // themselves instead of a changed copy.
    EXPECT_EQ(evaluated(options).get(), &options);

    // The formula says when to hide the section: for the amount 5 it is true, and visible becomes
    // false.
    options.setConditionFormula(
        addCondition(fields(), ConditionId::sectionVisibility, u"{Orders.Amount} < 10"),
        ConditionId::sectionVisibility);
    // Reversed in the same way: TRUE here makes showArea false.
    options.setConditionFormula(addCondition(fields(), ConditionId::showArea, u"TRUE"),
                                ConditionId::showArea);
    options.setConditionFormula(addCondition(fields(), ConditionId::sectionBackgroundColour, u"255"),
                                ConditionId::sectionBackgroundColour);
    // The formula for the CSS class has a setter of its own, and asking for it by its condition
    // below finds nothing.
    options.setCssClassFormula(addCondition(fields(), ConditionId::cssClassText, u"'wide'"));
    // A formula for an option that sections don't have is ignored.
    options.setConditionFormula(addCondition(fields(), ConditionId::fontColour, u"1"),
                                ConditionId::fontColour);
    EXPECT_EQ(options.getConditionFormula(ConditionId::fontColour), nullptr);
    EXPECT_EQ(options.getConditionFormula(ConditionId::cssClassText), nullptr);
    ASSERT_EQ(options.compileConditions(nullptr), errors::none);

    // The first record, with the amount 5, is still the current one.
    CountedPtr<const RDSectionOptionsInstance> first = evaluated(options);
    EXPECT_FALSE(first->visible);
    EXPECT_FALSE(first->showArea);
    EXPECT_EQ(first->backColor, 255);
    EXPECT_EQ(first->cssClass, u"wide");
    // An option without a formula keeps its plain value in the evaluated options.
    EXPECT_EQ(first->horizontalOffset, 7);
    using Options = RDSectionOptionsInstance;
    // The mask must hold exactly these three bits. The formula for showArea changed its value as
    // well but adds no further bit.
    EXPECT_EQ(first->overriddenMask,
              Options::visibleOverridden | Options::backColorOverridden | Options::cssClassOverridden);
    // The evaluation writes to a separate object, so the options of the design keep their own
    // value.
    EXPECT_TRUE(options.visible);

    // Records count from 0, so this is the second one: 50 < 10 is false, and the section is shown
    // again.
    records.moveTo(1);
    EXPECT_TRUE(evaluated(options)->visible);
}

// The copy must have a formula object of its own with the same text. Comparing the pointers shows
// that the two aren't shared.
TEST_F(SectionOptions, AreCopiedWithFormulasOfTheirOwn) {
    RDSectionOptions options(AreaPairKind::group, true, false, false);
    options.horizontalOffset = 7;
    // The formula for the horizontal offset is made under the condition areaNumber and, like the
    // one for the CSS class, has its own setter.
    options.setHorizontalOffsetFormula(addCondition(fields(), ConditionId::areaNumber, u"3"));
    const RDSectionOptions copy(options);
    EXPECT_EQ(copy.horizontalOffset, 7);
    ASSERT_TRUE(copy.horizontalOffsetFormula());
    EXPECT_NE(copy.horizontalOffsetFormula(), options.horizontalOffsetFormula());
    EXPECT_EQ(copy.horizontalOffsetFormula()->text(), u"3");
}

TEST_F(SectionOptions, AreSavedAndLoaded) {
    // Each value set here is meant to differ from what a failed load would leave behind, and
    // settingB stays off as a counter-check.
    RDSectionOptions options(AreaPairKind::group, false, true, false);
    options.visible = false;
    // The top byte doesn't survive: 0x12345678 comes back as 0x345678.
    options.backColor = 0x12345678;
    options.settingA = options.followsPreviousObject = true;
    options.horizontalOffset = -2;
    // 300 characters are more than a length of one byte can count, which ends at 255.
    options.cssClass = CString(300, u'c');
    options.setConditionFormula(addCondition(fields(), ConditionId::underlaySection, u"TRUE"),
                                ConditionId::underlaySection);
    options.setHorizontalOffsetFormula(addCondition(fields(), ConditionId::areaNumber, u"3"));
    options.setCssClassFormula(addCondition(fields(), ConditionId::cssClassText, u"'x'"));

    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    ASSERT_EQ(options.save(stream), errors::none);
    // An older record ends after the setting for guidelines.
    ASSERT_EQ(stream.beginRecord(254, TslvStream::reportVersion, LengthWidth::one), errors::none);
    // Writes eleven values by hand: a packed 4 first, then ten zeros of 16 bits.
    for (int i = 0; i < 11; ++i)
        ASSERT_EQ(i ? stream.writeInt16(0) : stream.writePackedInt15(4), errors::none);
    // The 1 is for underlaySection, the -1 for a background without colour, and the 0 for the
    // guidelines. The record then ends, so settingA has no value in it.
    ASSERT_EQ(stream.writeInt16(1), errors::none);
    ASSERT_EQ(stream.writeInt32(-1), errors::none);
    ASSERT_EQ(stream.writeInt16(0), errors::none);
    ASSERT_EQ(stream.endRecord(), errors::none);
    // Both records lie one after the other in the stream, so they must be loaded in the order in
    // which they were written.
    ASSERT_EQ(stream.rewind(), errors::none);

    RDSectionOptions loaded;
    ASSERT_EQ(loaded.load(stream, fields()), errors::none);
    EXPECT_EQ(loaded.areaKind, AreaPairKind::group);
    EXPECT_FALSE(loaded.visible);
    EXPECT_EQ(loaded.backColor, 0x345678);
    EXPECT_TRUE(loaded.settingA && loaded.followsPreviousObject && !loaded.settingB);
    EXPECT_EQ(loaded.horizontalOffset, -2);
    EXPECT_EQ(loaded.cssClass, options.cssClass);
    // The pointers are equal because loading finds the formulas again among the fields passed to
    // it, unlike copying, which makes new ones.
    EXPECT_EQ(loaded.getConditionFormula(ConditionId::underlaySection),
              options.getConditionFormula(ConditionId::underlaySection));
    EXPECT_EQ(loaded.horizontalOffsetFormula(), options.horizontalOffsetFormula());
    EXPECT_EQ(loaded.cssClassFormula(), options.cssClassFormula());

    // The plain instance has no formulas, so it loads without a list of fields.
    RDSectionOptionsInstance old;
    ASSERT_EQ(old.load(stream), errors::none);
    EXPECT_EQ(old.areaKind, AreaPairKind::details);
    EXPECT_TRUE(old.underlaySection);
    EXPECT_EQ(old.backColor, RDSectionOptionsInstance::noBackColor);
    // An option that the short record doesn't reach stays off, and the load still succeeds.
    EXPECT_FALSE(old.guidelineSetting || old.settingA);
}

TEST_F(SectionOptions, HaveFormulasThatHostsName) {
    // Starts with another value than the expected one, so the test sees that the call has set it.
    auto type = QVSectionAreaFormatConditionFormulaType::suppress;
    // Case doesn't matter in these names: "backcolor" finds backColor. A name that isn't on offer
    // gives E_INVALIDARG.
    EXPECT_EQ(parseConditionFormulaType(u"backcolor", type), S_OK);
    EXPECT_EQ(type, QVSectionAreaFormatConditionFormulaType::backColor);
    EXPECT_EQ(parseConditionFormulaType(u"HideForDrillDown", type), E_INVALIDARG);
}

}  // namespace
}  // namespace varnock
