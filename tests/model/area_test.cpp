// Areas, their pairs and their sections: order, names, visibility, heights, and what a host changes while
// they are formatted.
#include "foundation/files/memory_files.h"
#include "model/areas/ruler.h"
#include "model/objects/drawing_object.h"
#include "model/objects/field_object.h"
#include "model/settings/new_object_defaults.h"
#include "support/conditions.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

// Creates a stored report for each test that uses the fixture, changes its areas and sections, and
// checks the names, heights, object positions and saved records that follow. The way leads from
// the report to an area pair, its header or footer area, the sections and then their objects.
// Section numbers and names depend on the place in the area, so they change when a section is
// inserted or removed. Changes for formatting lie between beginFormatEvent and resume, and the
// record tests save, rewind and then read, in this order.
class Areas : public testing::Test {
protected:
    RDReportDefinition& report() const { return document->report(); }
    // Gives the details one section for each height.
    RDArea& details(const std::vector<LONG>& heights) {
        RDDetailArea& pair = *report().getDetailArea();
        RDArea& area = pair.headerArea();
        // The details of a new report already have one section, so index 0 only gets its height
        // and the others are inserted: {300, 200, 500} inserts two. This counts on an area that
        // still has just that section. A second call would insert further sections instead of
        // replacing the earlier ones.
        for (std::size_t i = 0; i < heights.size(); ++i) {
            if (i > 0) area.insertSection(pair.createSection(true, static_cast<WORD>(i)));
            area.sections()[i]->setHeight(heights[i]);
        }
        return area;
    }

    CountedPtr<StoredReport> document = StoredReport::create();
};

TEST_F(Areas, TellTheirNames) {
    RDGroupAreaPair& group = document->addGroup(u"Orders.Region");
    RDGroupAreaPair& months = document->addGroup(u"Orders.Date");
    // The display name shows this grouping in parentheses and ends with the sort direction, A or
    // D. The first group keeps its defaults, so it has no parentheses and ends with A.
    months.setGroupOptions(RDGroupOptions(&document->field(u"Orders.Date"), 4, QVSortDirection::descending));
    EXPECT_EQ(months.getLevel(), 2);
    EXPECT_EQ(months.getShortName(), u"Group #2");
    EXPECT_EQ(group.getDisplayName(), u"Group #1: Orders.Region - A");
    EXPECT_EQ(months.getDisplayName(), u"Group #2: Orders.Date (monthly) - D");
    EXPECT_EQ(group.footerArea().getName(), u"GroupFooterArea1");
    EXPECT_EQ(report().getDetailArea()->footerArea().getName(), u"DetailFooter1");

    const RDSection& header = *group.headerArea().sections().front();
    // A section that is alone in its area gets no letter. Once there are two, the second one is b.
    EXPECT_EQ(header.getShortName(), u"GH1");
    EXPECT_EQ(header.getPlainLongName(), u"Group Header #1: Orders.Region - A");
    const RDArea& area = details({100, 100});
    EXPECT_EQ(area.getDisplayName(), u"Details");
    EXPECT_EQ(area.sections()[1]->getLongName(), u"Details b");
    EXPECT_EQ(area.sections()[1]->getShortName(), u"Db");
    EXPECT_EQ(area.sections()[1]->getName(), u"DetailSection2");
    const RDSection& pageHeader = *report().getPageAreaPair()->headerArea().sections().front();
    // The space that stands before a letter stays in the long name even when no letter follows.
    EXPECT_EQ(pageHeader.getLongName(), u"Page Header ");
}

TEST_F(Areas, CountSectionsWithLetters) {
    // 702 is 26 + 26 × 26, the number of names with one or two letters. Index 25 is the last
    // single letter, 26 starts again with aa, and 701 ends with zz.
    RDArea& area = details(std::vector<LONG>(702, 1));
    EXPECT_EQ(area.sections()[25]->getShortName(), u"Dz");
    EXPECT_EQ(area.sections()[26]->getShortName(), u"Daa");
    EXPECT_EQ(area.sections()[701]->getShortName(), u"Dzz");
}

TEST_F(Areas, GiveNamesToFormattedOutput) {
    RDArea& area = report().getDetailArea()->headerArea();
    area.registerTagName();
    EXPECT_EQ(area.tag().name(), u"FormattedArea");
    // Both get a name, but the output flag differs: it is off for the area and on for the pair.
    EXPECT_FALSE(area.tag().output);
    RDPageAreaPair& page = *report().getPageAreaPair();
    page.registerTagName();
    EXPECT_EQ(page.tag().name(), u"FormattedAreaPair");
    EXPECT_TRUE(page.tag().output);
}

TEST_F(Areas, NumberTheirSections) {
    RDArea& area = details({1, 2});
    RDSection& first = *area.sections()[0];
    // Inserting at index 0 pushes the old sections to 1 and 2, and the index in their codes has to
    // follow. When the first old section is removed, the one with height 2 goes from 2 back to 1.
    area.insertSection(report().getDetailArea()->createSection(true, 0));
    EXPECT_EQ(area.findSection(first), 1);
    EXPECT_EQ(first.code().sectionIndex, 1);
    EXPECT_EQ(area.sections()[2]->code().sectionIndex, 2);
    area.removeSection(first);
    EXPECT_EQ(area.sections()[1]->code().sectionIndex, 1);
    EXPECT_EQ(area.sections()[1]->getHeight(), 2);
}

TEST_F(Areas, TakeOverThePageControlOfTheLastSection) {
    RDArea& area = details({1, 2});
    RDSectionOptions options(area.sections()[0]->getOptions());
    options.newPageAfter = options.keepTogether = true;
    options.setConditionFormula(addCondition(document->fieldsOf(), ConditionId::newPageBefore, u"TRUE"),
                                ConditionId::newPageBefore);
    ASSERT_EQ(area.sections()[0]->setOptions(options), errors::none);
    // Only one section is left after this, and its page breaks become a matter of the area:
    // newPageAfter and the formula for newPageBefore move up and are cleared in the section, so
    // that no break is asked for twice. keepTogether stays in the section, so the move must not
    // take every option along.
    area.removeSection(*area.sections()[1]);

    const RDSectionOptions& section = area.sections()[0]->getOptions();
    EXPECT_TRUE(area.options().newPageAfter);
    EXPECT_FALSE(area.options().keepTogether);
    ASSERT_TRUE(area.getConditionFormula(ConditionId::newPageBefore));
    EXPECT_EQ(area.getConditionFormula(ConditionId::newPageBefore)->text(), u"TRUE");
    EXPECT_FALSE(section.newPageAfter);
    EXPECT_TRUE(section.keepTogether);
    EXPECT_EQ(section.getConditionFormula(ConditionId::newPageBefore), nullptr);
}

TEST_F(Areas, KnowTheRoomThatTheyNeed) {
    RDArea& area = details({300, 200, 500});
    EXPECT_EQ(area.getMaxHeight(), 1000);
    RDSectionOptions& second = area.sections()[1]->ownOptions();
    second.underlaySection = true;
    // A section that underlays others takes no room of its own, neither in the maximum nor in the
    // minimum: 300 + 500 = 800.
    EXPECT_EQ(area.getMaxHeight(), 800);
    EXPECT_EQ(area.getMinHeight(), 800);

    // The flag is taken back so that the next heights depend on the formula alone.
    second.underlaySection = false;
    RDFormulaFieldDefinition* suppress =
        addCondition(document->fieldsOf(), ConditionId::sectionVisibility, u"TRUE");
    second.setConditionFormula(suppress, ConditionId::sectionVisibility);
    ASSERT_EQ(suppress->compile(), errors::none);
    // The maximum still counts a section that a formula may suppress, and the minimum leaves it
    // out, hence 1000 and 800. Even a formula that is just TRUE doesn't lower the maximum.
    EXPECT_EQ(area.getMaxHeight(), 1000);
    EXPECT_EQ(area.getMinHeight(), 800);
    area.options().visible = false;
    EXPECT_EQ(area.getMaxHeight(), 0);

    RDPageAreaPair& page = *report().getPageAreaPair();
    RDArea& footer = page.footerArea();
    footer.insertSection(page.createSection(false, 1));
    footer.sections()[1]->setHeight(700);
    // The first footer section brings 600 from the new report, so the sum is 1300. With settingA,
    // the heights are no longer added up, and the result is 700, the height of the larger section.
    EXPECT_EQ(footer.getMaxHeight(), 1300);
    footer.options().settingA = true;
    EXPECT_EQ(footer.getMaxHeight(), 700);
}

TEST_F(Areas, AreHiddenOrSuppressed) {
    RDGroupAreaPair& pair = document->addGroup(u"Orders.Region");
    EXPECT_TRUE(pair.isNeverHidden());
    EXPECT_FALSE(pair.isHiddenOrSuppressed());
    // The header is hidden by its area option and the footer by its section, and both ways count
    // for the pair.
    pair.headerArea().options().showArea = false;
    pair.footerArea().sections()[0]->ownOptions().visible = false;
    EXPECT_TRUE(pair.isHiddenOrSuppressed());
    EXPECT_TRUE(pair.isHiddenWithDrillDown());
    // Drill-down is possible only while the header is hidden by showArea but its visible option is
    // still on. Turning that off suppresses the header for good.
    pair.headerArea().options().visible = false;
    EXPECT_FALSE(pair.isHiddenWithDrillDown());
    EXPECT_TRUE(report().getDetailArea()->footerArea().isHiddenOrSuppressed());
}

TEST_F(Areas, ForgetWhatAHostSetWhileFormatting) {
    RDSection& section = *details({300}).sections()[0];
    // From here on, the setters change values that are only meant for this formatting. They
    // outlast endFormatEvent, and it is resume that brings back the height of 300 and the visible
    // section.
    section.beginFormatEvent();
    section.setHeight(500);
    RDSectionOptions options(section.getOptions());
    options.visible = false;
    ASSERT_EQ(section.setOptions(options), errors::none);
    section.endFormatEvent();
    EXPECT_EQ(section.getHeight(), 500);
    EXPECT_FALSE(section.getOptions().visible);
    // This answer goes by the options from before the event, so it is true although getOptions
    // already says invisible.
    EXPECT_TRUE(section.isAreaAndSectionVisible());
    section.resume();
    EXPECT_EQ(section.getHeight(), 300);
    EXPECT_TRUE(section.getOptions().visible);
}

TEST_F(Areas, SortTheirObjectsByTheLeftEdge) {
    RDSection& section = *details({300}).sections()[0];
    const auto add = [&](LONG x, WORD index) {
        DrawingShape shape{.start = {x, 10}, .endSection = &section, .end = {x, 90}};
        auto line = std::make_unique<RDLineObject>(&section, shape);
        // The plain pointer is taken before the move, because the unique_ptr is empty afterwards.
        RDReportObject* added = line.get();
        section.insertObjectAt(std::move(line), index);
        return added;
    };
    RDReportObject* right = add(500, 0);
    RDReportObject* left = add(100, 1);
    EXPECT_EQ(section.getObjectByLeft(0), left);
    RDReportObject* same = add(100, 0);
    // The list and the order by left edge are independent. The new object is first in the list,
    // but by its edge it comes after the older one that also lies at 100.
    EXPECT_EQ(section.objects().front().get(), same);
    EXPECT_EQ(section.getObjectByLeft(1), same);
    // The order has to follow later moves. The edges are now 100 for same, 500 for right and 700
    // for left.
    left->setLeft(700);
    EXPECT_EQ(section.getObjectByLeft(2), left);
    section.beginFormatEvent();
    // The move to 0 puts this object first, but only until resume gives it back its edge of 500.
    // An order remembered from the event would then be wrong.
    right->setLeft(0);
    EXPECT_EQ(section.getObjectByLeft(0), right);
    section.resume();
    EXPECT_EQ(section.getObjectByLeft(0), same);
    ObjectPosition position;
    EXPECT_TRUE(section.locateObject(*right, position));
    EXPECT_EQ(section.getObjectAt(position), right);
    section.deleteObject(*same);
    EXPECT_EQ(section.getObjectByLeft(0), right);
    // Two objects are left, at 500 and 700, and an index past them gives null.
    EXPECT_EQ(section.getObjectByLeft(2), nullptr);
}

TEST_F(Areas, DeletedSectionsMayBeKeptForLongerThanTheirReport) {
    RDDetailArea& pair = *report().getDetailArea();
    report().addSection(pair.createSection(true, 1));
    // The caller owns the deleted section, so it can live on after the report. Its link to the
    // report must become null when the report goes, or it would point to freed memory. The pair
    // belongs to the report and must not be used after the reset.
    const std::unique_ptr<RDSection> kept = report().deleteSection(*pair.headerArea().sections()[1], false);
    EXPECT_EQ(kept->getReportDefinition(), &report());
    document.reset();
    EXPECT_EQ(kept->getReportDefinition(), nullptr);
}

TEST_F(Areas, GrowWhenTheirObjectsMoveDown) {
    RDSection& section = *details({300}).sections()[0];
    section.addGuideline(250, false);
    DrawingShape shape{.start = {0, 100}, .endSection = &section, .end = {0, 280}};
    section.addObject(std::make_unique<RDLineObject>(&section, shape));
    // The line starts at 100, below the limit of 50, so both ends move by 100, to 200 and 380. The
    // section grows from 300 to 380 to hold them.
    section.shiftObjectsBelow(50, 100, true, false);
    const auto& line = static_cast<const RDLineObject&>(*section.objects().front());
    EXPECT_EQ(line.getPosition().y, 200);
    EXPECT_EQ(line.endPoint().y, 380);
    EXPECT_EQ(section.getHeight(), 380);
    // Moving the line back doesn't shrink the section. The line ends at 280 again, which is the
    // required height, but the section keeps 380.
    section.shiftObjectsBelow(50, -100, true, false);
    EXPECT_EQ(section.getHeight(), 380);
    EXPECT_EQ(section.getRequiredHeight(false), 280);

    // The guideline at 250 lies just past the limit of 249 and moves to 450, and the section grows
    // with it. No object is attached to it, so pruning removes it. Only then does the fit go by
    // the end of the line, at 280.
    EXPECT_TRUE(section.shiftGuidelinesBelow(249, 200));
    EXPECT_EQ(section.getHeight(), 450);
    section.pruneGuidelines(false);
    EXPECT_EQ(section.getMostUsedGuideline(), nullptr);
    section.fitHeightToContent(false, nullptr, nullptr);
    EXPECT_EQ(section.getHeight(), 280);
}

TEST_F(Areas, ArrangeTextsInLines) {
    RDSection& section = *details({2000}).sections()[0];
    RDFieldDefinition& city = document->field(u"Orders.City");
    LogicalFont* font = getDefaultObjectFont(*report().getFontCache(), 0);
    ASSERT_TRUE(font);
    // With a height of 220, the texts at 100 and 160 overlap and form one line, while the text at
    // 1000 stands alone. They are added from the bottom up, so index 0 is the lowest text and
    // index 2 the topmost.
    for (const LONG top : {1000, 160, 100}) {
        auto object = std::make_unique<RDFieldObject>(&section, &city, font, 0);
        object->setRect({0, top, 900, top + 220});
        section.addObject(std::move(object));
    }
    const auto& objects = section.objects();
    const auto baseline = [](const RDReportObject& object) {
        LONG offset = 0;
        EXPECT_TRUE(object.getBaseline(offset));
        return object.getPosition().y + offset;
    };
    // Both baselines are measured before the texts are arranged, because arranging may move the
    // objects.
    const LONG first = baseline(*objects[2]);
    const LONG last = baseline(*objects[0]);

    ASSERT_TRUE(section.arrangeOnGuidelines(false, false));
    ASSERT_EQ(section.verticalRuler()->guidelines().size(), 2u);
    // Two of the three texts share the first guideline, which makes it the most used. The topmost
    // text decides its position, and the text from 160 is moved to it.
    EXPECT_EQ(section.getMostUsedGuideline()->position(), first);
    EXPECT_EQ(baseline(*objects[1]), first);
    EXPECT_EQ(baseline(*objects[0]), last);

    // The guidelines now fill the free room above, between and below the texts.
    ASSERT_TRUE(section.arrangeOnGuidelines(true, false));
    const auto& lines = section.verticalRuler()->guidelines();
    const LONG lineHeight = lines.front()->getLineHeight();
    // The tolerance leaves room for about one line more or less, as the guidelines have to fit
    // around two baselines that are already given.
    EXPECT_NEAR(static_cast<double>(lines.size()), 2000.0 / lineHeight, 1.5);
    EXPECT_LE(section.verticalRuler()->getLast()->position(), 2000);
    EXPECT_GE(section.verticalRuler()->getLast()->position(), 2000 - 80);
    // The reference still shows the ruler's own list, so the pruned state can be read from it:
    // only the two guidelines with texts are left.
    section.pruneGuidelines(false);
    EXPECT_EQ(lines.size(), 2u);
    // All three objects show this field. The first in the list is found, although it is the lowest
    // in the section.
    EXPECT_EQ(section.findFieldObject(city), objects[0].get());
    EXPECT_EQ(section.getWidth(), report().page().getPrintableSize().cx - 720);
}

TEST_F(Areas, KeepLinesOfTextApart) {
    RDSection& section = *details({300}).sections()[0];
    section.ownOptions().guidelineSetting = false;
    LogicalFont* font = getDefaultObjectFont(*report().getFontCache(), 0);
    for (const LONG top : {200, 0, 100}) {
        auto object = std::make_unique<RDFieldObject>(&section, &document->field(u"Orders.City"), font, 0);
        object->setRect({0, top, 900, top + 220});
        section.addObject(std::move(object));
    }
    const DrawingShape shape{.start = {0, 600}, .endSection = &section, .end = {900, 600}};
    section.addObject(std::make_unique<RDLineObject>(&section, shape));

    // Objects below the last line of text move down with it.
    ASSERT_TRUE(section.arrangeOnGuidelines(true, true));
    std::vector<LONG> tops;
    for (const auto& object : section.objects()) tops.push_back(object->getPosition().y);
    // The texts from 0, 100 and 200 are 220 high, so they are stacked at 0, 220 and 440. The last
    // one moves down by 240, and the drawn line goes with it, from 600 to 840. The numbers stand
    // in the order in which the objects were added, not from top to bottom.
    EXPECT_EQ(tops, (std::vector<LONG>{440, 0, 220, 840}));
    EXPECT_EQ(section.getHeight(), 840);
    for (const auto& guideline : section.verticalRuler()->guidelines()) {
        EXPECT_EQ(guideline->getSpacing(), guideline->getLineSpacing());
    }
}

// --- Records

class AreaRecords : public Areas {
protected:
    // Writing and reading share one position in this stream, so a test must rewind between them.
    TslvStream stream{std::make_unique<CZMemoryFile>(), TslvStream::reportVersion};
};

TEST_F(AreaRecords, KeepEverythingOfAGroup) {
    RDGroupAreaPair& pair = document->addGroup(u"Orders.Region");
    pair.keepGroupTogether = true;
    pair.groupIndent = 30;
    pair.headerArea().insertSection(pair.createSection(true, 1));
    RDSection& second = *pair.headerArea().sections()[1];
    second.setHeight(777);
    second.addGuideline(100, false);
    DrawingShape shape{.start = {10, 20}, .endSection = &second, .end = {10, 90}};
    second.addObject(std::make_unique<RDLineObject>(&second, shape));
    // This name is worked out for the section and never set by the test, yet it has to be in the
    // record.
    const CString name = second.getName();
    ASSERT_EQ(pair.save(stream), errors::none);

    ASSERT_EQ(stream.rewind(), errors::none);
    std::unique_ptr<RDAreaPair> loaded;
    ASSERT_EQ(RDAreaPair::readAreaPair(stream, report(), loaded), errors::none);
    // The reader picks the kind of pair from the record, so the cast holds only because a group
    // was saved.
    const auto& group = static_cast<const RDGroupAreaPair&>(*loaded);
    EXPECT_TRUE(group.keepGroupTogether);
    EXPECT_EQ(group.groupIndent, 30);
    EXPECT_EQ(group.groupField(), pair.groupField());
    // The saved sections must not be added to one that a new area has already.
    ASSERT_EQ(group.headerArea().sections().size(), 2u);
    const RDSection& section = *group.headerArea().sections()[1];
    EXPECT_EQ(section.getHeight(), 777);
    EXPECT_EQ(section.storedName(), name);
    EXPECT_TRUE(section.verticalRuler());
    ASSERT_EQ(section.objects().size(), 1u);
    EXPECT_EQ(section.objects()[0]->getPosition().y, 20);
}

TEST_F(AreaRecords, RefuseOtherRecords) {
    // The record is complete but of another kind, so the refusal is about the kind and not about
    // damaged data. Both readers leave their result empty when they refuse.
    ASSERT_EQ(saveRecord(stream, areaKindCodeRecord, AreaKindCode{}), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    std::unique_ptr<RDAreaPair> pair;
    EXPECT_EQ(RDAreaPair::readAreaPair(stream, report(), pair), errors::notSupported);
    EXPECT_FALSE(pair);
    std::unique_ptr<RDSection> section;
    EXPECT_EQ(RDSection::readSection(stream, report().getDetailArea()->headerArea(), section),
              errors::notSupported);
    EXPECT_FALSE(section);
}

TEST(XmlTag, SavesOnlyNamesThatAuthorsChose) {
    const auto savedAndLoaded = [](const RDXmlTag& tag) {
        TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
        EXPECT_EQ(tag.save(stream), errors::none);
        EXPECT_EQ(stream.rewind(), errors::none);
        RDXmlTag loaded;
        EXPECT_EQ(loaded.load(stream), errors::none);
        return loaded;
    };
    RDXmlTag made;
    // Areas get this same name from registerTagName, so it counts as made by the program. It is
    // left out when saving and comes back empty.
    made.setName(u"FormattedArea");
    EXPECT_EQ(savedAndLoaded(made).name(), u"");

    // An XML tag as another program may write it: two attributes have the same name, so the later one wins.
    TslvStream stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion);
    ASSERT_EQ(saveFields(stream,
                         [](RecordFields& record) {
                             record.record({.tag = 337}, [](RecordFields& inner) {
                                 CString name = u"orders";
                                 WORD number = 0;
                                 bool output = true;
                                 WORD count = 3;
                                 inner.string(name);
                                 inner.packed15(number);
                                 inner.int16(output);
                                 inner.int16(count);
                             });
                             for (const char16_t* name : {u"a", u"b", u"a"}) {
                                 record.record({.tag = 339, .width = LengthWidth::one},
                                               [name](RecordFields& inner) {
                                                   CString text = name;
                                                   WORD literal = 1;
                                                   // 300 characters are more than a single byte can
                                                   // count. The value must come back whole although the
                                                   // record asks for the length width of one.
                                                   CString value(300, u'v');
                                                   inner.string(text);
                                                   inner.packed15(literal);
                                                   inner.string(value);
                                                   inner.spareString();
                                               });
                             }
                             record.mark(338);
                         }),
              errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    RDXmlTag tag;
    ASSERT_EQ(tag.load(stream), errors::none);
    // The first round checks the tag from the other program, the second the same tag after saving
    // and loading it here. Of a, b, a the first is dropped and the last keeps its place at the
    // end, which gives b at 0 and a at 1, although the record counts 3.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(tag.name(), u"orders");
        EXPECT_TRUE(tag.output);
        ASSERT_EQ(tag.attributes().size(), 2u);
        EXPECT_EQ(tag.attributes()[0].name, u"b");
        EXPECT_EQ(tag.findAttribute(u"a"), 1);
        EXPECT_EQ(tag.attributes()[1].value.length(), 300);
        tag = savedAndLoaded(tag);
    }
    // A name that exists already is replaced, and the new attribute goes to the end. So a moves up
    // to 0 and b is now at 1.
    tag.addAttribute({.name = u"b", .value = u"new", .thirdText = {}});
    EXPECT_EQ(tag.findAttribute(u"b"), 1);
}

TEST_F(Areas, TakeAttributesLiterallyIfNoObjectShowsTheirField) {
    RDXmlTag tag;
    tag.addAttribute({.name = u"a", .value = u"Orders.City", .thirdText = {}, .isLiteral = false});
    // The text could be the name of a field, but with no object to take the value from, the
    // attribute falls back to the text itself and has no target.
    tag.resolveAttributes(report());
    EXPECT_TRUE(tag.attributes()[0].isLiteral);
    EXPECT_FALSE(tag.attributes()[0].target);
}

}  // namespace
}  // namespace varnock
