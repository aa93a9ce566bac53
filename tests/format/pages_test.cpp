// The places of sections on pages, and how sections continue on the next page.
#include <gmock/gmock.h>

#include "short_pages.h"
#include "support/ink.h"
#include "support/outside_readers.h"

namespace varnock {
namespace {

using designs::column;
using designs::rowHeight;
using testing::ElementsAre;

TEST(Pages, KeepTheFormatsOfADividedSection) {
    ShortPages report;
    report.clear(report.header(1));
    report.clear(report.details());
    report.select(u"{Orders.Id} < 5");
    RDFormulaFieldDefinition& text = report.addFormula(u"Long", u"ReplicateString('words ', 50)");
    RDFieldObject& field = report.addField(text, report.details(), column(0));
    field.formatToChange().canGrow = true;
    field.formatToChange().keepTogether = false;
    report.details().ownOptions().keepTogether = false;
    const auto alternating = [&](ConditionId id, const CString& name) {
        const CString count = u"NumberVar " + name + u"; " + name + u" := " + name + u" + 1; ";
        return addCondition(report.fields(), id,
                            count + u"If " + name + u" Mod 2 = 0 Then Silver Else White");
    };
    constexpr auto ofSection = ConditionId::sectionBackgroundColour;
    report.details().setConditionFormula(alternating(ofSection, u"a"), ofSection);
    for (const auto& [id, name] :
         {std::pair(ConditionId::fontColour, u"b"), {ConditionId::backgroundColour, u"c"}})
        field.setConditionFormula(alternating(id, name), static_cast<LONG>(id));

    std::size_t slices = 0;
    report.forEachPage([&](const PFFormattedPage& page) {
        for (const auto& section : page.sections()) {
            const COLORREF colour = section->recordNumber() % 2 == 0 ? 0xFFFFFF : 0xC0C0C0;
            const auto& shown = static_cast<const PFFormattedFieldObject&>(*section->objects().front());
            EXPECT_EQ(section->options().backColor, colour) << section->recordNumber();
            EXPECT_EQ(shown.fontColour().colour, colour) << section->recordNumber();
            EXPECT_EQ(shown.borderFormat().backColor, colour) << section->recordNumber();
            ++slices;
        }
    });
    EXPECT_GT(slices, 6u);
}

TEST(Pages, EvaluateTheFormatsOfAnObjectOnlyWhereItIsShown) {
    ShortPages report;
    report.clear(report.header(1));
    report.select(u"{Orders.Id} < 5");
    report.details().ownOptions().keepTogether = false;
    RDFieldObject& low = report.addField(report.field(u"Orders.Id"), report.details(),
                                         {0, 6 * rowHeight, 1400, 7 * rowHeight});
    const auto count = addCondition(report.fields(), ConditionId::fontColour,
                                    u"NumberVar n; n := n + 1; If n Mod 2 = 0 Then Silver Else White");
    low.setConditionFormula(count, static_cast<LONG>(ConditionId::fontColour));

    std::vector<COLORREF> colours;
    report.forEachPage([&](const PFFormattedPage& page) {
        for (const auto& section : page.sections())
            for (const auto& object : section->objects())
                if (&object->reportObject() == &low)
                    colours.push_back(
                        static_cast<const PFFormattedFieldObject&>(*object).fontColour().colour);
    });
    EXPECT_THAT(colours, ElementsAre(0xFFFFFF, 0xC0C0C0, 0xFFFFFF, 0xC0C0C0));

    // If the object is hidden, there is no page for it alone, whether or not its formats use variables.
    const auto hides = addCondition(report.fields(), ConditionId::objectVisibility, u"{Orders.Id} < 0");
    low.setConditionFormula(hides, static_cast<LONG>(ConditionId::objectVisibility));
    report.startAnew();
    const std::vector<std::string> pages = report.texts();
    low.setConditionFormula(nullptr, static_cast<LONG>(ConditionId::fontColour));
    report.startAnew();
    EXPECT_EQ(pages, report.texts());
}

// The section is a form with 75 lines, which may overlap a little. No line may be cut or shown twice.
TEST(Pages, DivideATallSectionBetweenItsLines) {
    constexpr LONG lineHeight = 223, count = 75;
    for (const LONG step : {lineHeight, lineHeight - 1, LONG{100}}) {
        SCOPED_TRACE(step);
        designs::Sales sales(1);
        RDSection& form = sales.header(0);
        std::vector<std::string> written, shown;
        for (LONG line = 0; line < count; ++line) {
            written.push_back("Line " + std::to_string(line));
            const LONG top = line * step, column = line % 2 * 3000;
            sales.addText(fromUtf8(written.back()), form, {column, top, column + 2900, top + lineHeight});
            const DrawingShape rule{.start = {0, top}, .endSection = &form, .end = {5900, top}};
            form.addObject(std::make_unique<RDLineObject>(&form, rule));
        }
        sales.setContentSize({6000, 6000});
        std::size_t rules = 0;
        LONG pages = 0;
        sales.forEachPage([&](const PFFormattedPage& page) {
            ++pages;
            rules += page.lines().size();
            for (const auto& section : page.sections()) {
                for (const auto& object : section->objects()) {
                    shown.push_back(textOfObject(*object));
                    EXPECT_EQ(object->getBounds().height(), lineHeight);
                    EXPECT_LE(object->getBounds().bottom, 6000);
                }
            }
        });
        EXPECT_EQ(shown, written);
        EXPECT_EQ(rules, std::size_t{count});
        EXPECT_EQ(pages, (count * step + 5999) / 6000);
    }
}

TEST(Pages, HaveTheirDetailsInColumnsOrOnLabels) {
    const struct {
        ReportKind kind;
        ColumnDirection direction;
        std::vector<POINT> firstPlaces;
        std::size_t pages;
    } cases[] = {
        {ReportKind::multiColumn, ColumnDirection::acrossThenDown, {{0, 0}, {3000, 0}, {0, 440}}, 2},
        {ReportKind::multiColumn, ColumnDirection::downThenAcross, {{0, 0}, {0, 440}, {0, 880}}, 2},
        {ReportKind::label, ColumnDirection::acrossThenDown, {{0, 0}, {3000, 0}, {0, 700}}, 3},
        {ReportKind::label, ColumnDirection::downThenAcross, {{0, 0}, {0, 700}, {3000, 0}}, 3},
    };
    for (const auto& [kind, direction, firstPlaces, pages] : cases) {
        // Two columns and two rows of labels fill a page exactly.
        ShortPages report;
        report.setContentSize({5800, 1200});
        report.clear(report.header(1));
        report.report().reportKind = kind;
        DetailColumnLayout& layout = report.report().detailColumnLayout;
        layout.detailWidth = 2800;
        layout.detailHeight = 500;
        layout.horizontalGap = layout.verticalGap = 200;
        layout.direction = direction;
        std::vector<POINT> places;
        report.forEachPage([&](const PFFormattedPage& page) {
            for (const auto& section : page.sections()) places.push_back(section->position());
        });
        ASSERT_EQ(places.size(), 12u);
        places.resize(3);
        EXPECT_EQ(places, firstPlaces);
        EXPECT_EQ(report.texts().size(), pages);
    }
}

// Orders of different heights must not cover each other or the report's footer, which spans all columns.
TEST(Pages, KeepColumnsAndLabelsApart) {
    for (const ReportKind kind : {ReportKind::multiColumn, ReportKind::label}) {
        for (const auto direction : {ColumnDirection::acrossThenDown, ColumnDirection::downThenAcross}) {
            SCOPED_TRACE(kind == ReportKind::label ? "labels" : "columns");
            ShortPages report;
            report.select(u"{Orders.Id} <= 11");
            report.clear(report.header(1));
            report.report().reportKind = kind;
            DetailColumnLayout& layout = report.report().detailColumnLayout;
            layout.detailWidth = 2800;
            layout.detailHeight = 480;
            layout.horizontalGap = 200;
            layout.verticalGap = 90;
            layout.direction = direction;
            report.fields().findFormulaFieldByName(u"Id")->setFormulaText(
                u"ToText({Orders.Id}, 0) + If {Orders.Id} in [1, 7] Then Chr(10) + 'urgent' Else ''",
                QVFormulaSyntax::varnock);
            report.details().objects().front()->formatToChange().canGrow = true;
            report.footer(0).setHeight(50);
            report.footer(0).ownOptions().backColor = 0xC0C0C0;
            std::size_t orders = 0;
            report.forEachPage([&](const PFFormattedPage& page) {
                std::vector<RECT> places;
                for (const auto& section : page.sections()) {
                    const RECT place = section->getRect();
                    orders += section->section().code().kind == AreaPairKind::details;
                    for (const RECT& other : places) {
                        const bool isBeside =
                            place.left >= other.right + 200 || other.left >= place.right + 200;
                        EXPECT_TRUE(isBeside || place.top >= other.bottom + 90)
                            << "page " << page.pageNumber();
                    }
                    places.push_back(place);
                }
            });
            EXPECT_EQ(orders, 11u);
        }
    }
}

// In each second row, an order fits, but not the empty section below it.
TEST(Pages, EndWhereNoColumnHasRoom) {
    ShortPages report;
    report.clear(report.header(1));
    report.report().reportKind = ReportKind::multiColumn;
    report.report().detailColumnLayout.detailWidth = 2800;
    report.report().detailColumnLayout.direction = ColumnDirection::acrossThenDown;
    report.fields().findFormulaFieldByName(u"Id")->setFormulaText(
        u"ToText({Orders.Id}, 0) + If {Orders.Id} Mod 2 = 0 Then Chr(10) + 'urgent' Else ''",
        QVFormulaSyntax::varnock);
    report.details().objects().front()->formatToChange().canGrow = true;
    RDArea& area = *report.details().area();
    report.report().addSection(area.areaPair()->createSection(true, 1));
    area.sections()[1]->setHeight(rowHeight);
    area.options().keepTogether = true;
    EXPECT_EQ(report.shown(), "1 2urgent 3 / 4urgent 5 / 6urgent 7 / 8urgent 9 / 10urgent 11 12urgent");
}

TEST(Pages, HaveTheTotalsOfGroupsAtTheirBottom) {
    for (const bool isForArea : {false, true}) {
        ShortPages report;
        report.setContentSize({6000, 7 * rowHeight});
        RDSection& terms = report.splitFooter();
        report.addText(u"Terms", terms, column(0));
        report.addText(u"Foot", report.pageFooter(), column(0));
        (isForArea ? report.group->footerArea().options() : terms.ownOptions()).printAtBottomOfPage = true;
        EXPECT_EQ(report.shown(), "A 1 2 Sum Terms Foot / C 11 12 Sum Terms Foot");
        report.forEachPage([&](const PFFormattedPage& page) {
            EXPECT_EQ(page.sections().at(3)->position().y, (isForArea ? 4 : 3) * rowHeight);
            EXPECT_EQ(page.sections().at(4)->position().y, 5 * rowHeight);
        });
    }
}

// The total has the first order of each group: 1, 4 and 8, of 13.
TEST(Pages, ShowTheShareOfAllGroupsUpToTheLastHeader) {
    ShortPages report;
    RunningTotalSettings settings;
    settings.name = u"Share";
    settings.field = &report.field(u"Orders.Id");
    settings.isPercentage = true;
    settings.evaluateCondition = new RDRunningTotalCondition;
    settings.evaluateCondition->setKind(QVRunningTotalCondition::changeOfGroup);
    settings.evaluateCondition->setGroup(report.group);
    RDFieldDefinition* share = nullptr;
    ASSERT_EQ(report.fields().getOrCreateRunningTotalField(settings, share), errors::none);
    report.addField(*share, report.pageFooter(), column(0));
    report.group->headerArea().options().newPageAfter = true;
    EXPECT_EQ(report.shown(),
              "A 7.69 / 1 2 3 B 38.46 / 4 5 6 7 38.46 / C 100.00 / 8 9 10 11 100.00 / 12 100.00");
}

TEST(Pages, FillAllColumnsAlthoughABlankRowLacksRoom) {
    ShortPages report;
    report.clear(report.header(1));
    report.report().reportKind = ReportKind::multiColumn;
    DetailColumnLayout& layout = report.report().detailColumnLayout;
    layout.detailWidth = 2800;
    layout.horizontalGap = 200;
    layout.direction = ColumnDirection::downThenAcross;
    report.fields().findFormulaFieldByName(u"Id")->setFormulaText(
        u"If {Orders.Id} = 6 Then '' Else ToText({Orders.Id}, 0)", QVFormulaSyntax::varnock);
    EXPECT_EQ(report.shown(), "1 2 3 4 5 7 8 9 10 / 11 12");
}

TEST(Pages, KeepObjectsInsideASectionThatOnlyATextContinues) {
    designs::Sales sales(3);
    sales.setContentSize({6000, 10 * rowHeight});
    const CString words = u"ReplicateString('some words ', 40)";
    RDFieldObject& text =
        sales.addField(sales.addFormula(u"Words", words), sales.details(), {0, 0, 1800, rowHeight});
    text.formatToChange().canGrow = true;
    text.formatToChange().keepTogether = false;
    sales.details().ownOptions().keepTogether = false;
    sales.addPicture(*designs::flag(), sales.details(), {3000, 200, 3600, 200 + 4 * rowHeight});
    std::size_t cuts = 0;
    sales.forEachPage([&](const PFFormattedPage& page) {
        for (const auto& section : page.sections()) {
            cuts += section->isContinued() && section->objects().size() == 1;
            for (const auto& object : section->objects())
                EXPECT_LE(object->getBounds().bottom, section->size().cy) << "page " << page.pageNumber();
        }
    });
    EXPECT_GT(cuts, 0u);
}

TEST(Pages, HaveTightFramesAroundTheWordsOfFieldsOnly) {
    designs::Sales sales(1);
    RDReportObject* const objects[] = {
        &sales.addField(sales.addFormula(u"Words", u"'some words'"), sales.details(), column(0, 3000)),
        &sales.addText(u"some words", sales.details(), column(0, 3000))};
    for (RDReportObject* object : objects) object->borderToChange().tightHorizontal = true;
    sales.forEachPage([&](const PFFormattedPage& page) {
        std::vector<RECT> frames;
        for (const auto& section : page.sections())
            for (const auto& object : section->objects()) frames.push_back(object->getBounds());
        ASSERT_EQ(frames.size(), 2u);
        EXPECT_LT(frames[0].width(), 1500);
        EXPECT_EQ(frames[1].width(), 2900);
    });
}

TEST(Pages, HaveFramesAroundTheirColumnsAndLabels) {
    for (const ReportKind kind : {ReportKind::columnar, ReportKind::multiColumn, ReportKind::label}) {
        for (const auto direction : {ColumnDirection::acrossThenDown, ColumnDirection::downThenAcross}) {
            ShortPages report;
            report.clear(report.header(1));
            report.setContentSize({6000, 8 * rowHeight});
            report.report().reportKind = kind;
            DetailColumnLayout& layout = report.report().detailColumnLayout;
            layout.detailWidth = 2800;
            layout.detailHeight = 500;
            layout.horizontalGap = 200;
            layout.direction = direction;
            for (RDSection* section :
                 {&report.pageHeader(), &report.pageFooter(), &report.header(0), &report.footer(0)})
                section->setHeight(rowHeight);
            const auto addBox = [](RDSection& from, RDSection& to) {
                const DrawingShape box{.start = {0, 40}, .endSection = &to, .end = {5900, 200}};
                from.addObject(std::make_unique<RDBoxObject>(&from, box));
            };
            addBox(report.pageHeader(), report.pageFooter());
            addBox(report.header(0), report.footer(0));
            report.forEachPage([&](const PFFormattedPage& page) {
                ASSERT_EQ(page.boxes().size(), 2u);
                const PFPageDrawingObject &ofReport = page.boxes()[0], &ofPage = page.boxes()[1];
                // On the first page, the report's header comes before the page header.
                EXPECT_EQ(ofPage.start.y, 40 + (page.pageNumber() == 1 ? rowHeight : 0));
                EXPECT_EQ(ofPage.end.y, 7 * rowHeight + 200);
                LONG lowest = 0;
                for (const auto& section : page.sections())
                    if (!section->isPageArea()) lowest = std::max(lowest, section->bottom());
                EXPECT_EQ(ofReport.end.y, page.isLastPage() ? lowest - 40 : lowest);
                EXPECT_EQ(ofReport.isTopClosed, page.pageNumber() == 1);
                EXPECT_EQ(ofReport.isBottomClosed, page.isLastPage());
            });
        }
    }
}

TEST(Pages, IndentGroupsWithinGroups) {
    designs::Sales sales(5);
    designs::groupAsHierarchy(sales).groupIndent = 100;
    sales.addField(sales.field(u"Orders.Id"), sales.details(), column(0));
    sales.setContentSize({6000, 3 * rowHeight});
    std::vector<LONG> indents;
    sales.forEachPage([&](const PFFormattedPage& page) {
        for (const auto& section : page.sections()) indents.push_back(section->position().x);
    });
    EXPECT_THAT(sales.texts(), ElementsAre("1.00\n2.00\n4.00\n", "5.00\n3.00\n"));
    EXPECT_THAT(indents, ElementsAre(0, 100, 200, 200, 100));
}

TEST(Pages, HaveOneBoxAroundTheRecordsOfAGroup) {
    for (const bool hidesFooter : {false, true}) {
        ShortPages report;
        report.setContentSize({6000, 20 * rowHeight});
        for (const WORD level : {0, 1}) report.footer(level).setHeight(rowHeight);
        report.footer(1).ownOptions().visible = !hidesFooter;
        const DrawingShape box{.start = {0, 40}, .endSection = &report.footer(1), .end = {3000, 100}};
        report.details().addObject(std::make_unique<RDBoxObject>(&report.details(), box));
        std::vector<LONG> heights;
        for (const PFPageDrawingObject& drawn : report.page(1)->boxes())
            heights.push_back(drawn.end.y - drawn.start.y + 40 - (hidesFooter ? 0 : 100));
        EXPECT_THAT(heights, ElementsAre(3 * rowHeight, 4 * rowHeight, 5 * rowHeight));
    }
}

// The other box ends near the top of the section, so later pages must not show a rest of it.
TEST(Pages, ContinueOnlyTheBoxThatGrowsWithItsSection) {
    designs::Sales sales(1);
    sales.setContentSize({6000, 3000});
    sales.addField(sales.addFormula(u"Long", u"ReplicateString('words ', 300)"), sales.details(), column(0))
        .formatToChange()
        .canGrow = true;
    sales.details().ownOptions().keepTogether = false;
    for (const LONG left : {1500, 3000}) {
        const DrawingShape box{.start = {left, 0}, .endSection = &sales.details(), .end = {left + 900, 200}};
        sales.details().addObject(std::make_unique<RDBoxObject>(&sales.details(), box));
    }
    static_cast<RDDrawingObject&>(*sales.details().objects().back()).extendToBottomOfSection = true;
    sales.forEachPage([](const PFFormattedPage& page) {
        const bool isFirst = page.pageNumber() == 1;
        ASSERT_EQ(page.boxes().size(), isFirst ? 2u : 1u);
        const PFPageDrawingObject& growing = page.boxes().back();
        EXPECT_EQ(growing.start.x, 3000);
        EXPECT_EQ(growing.end.y, page.sections().front()->bottom());
        EXPECT_EQ(growing.isTopClosed, isFirst);
        EXPECT_EQ(growing.isBottomClosed, page.isLastPage());
    });
    EXPECT_GT(sales.texts().size(), 2u);
}

TEST(Pages, ShowOrHideTheRestOfABoxLikeItsBeginning) {
    for (const char16_t* hidden : {u"{Orders.Region} = 'North'", u"NumberVar n := n + 1; n = 2"}) {
        PagedSales report(200, 2);
        designs::groupBy(report, u"Orders.Region");
        report.addField(report.field(u"Orders.Id"), report.details(), designs::column(0));
        for (RDSection* section : {&report.header(1), &report.footer(1)}) section->setHeight(300);
        const DrawingShape box{.start = {0, 0}, .endSection = &report.footer(1), .end = {7600, 200}};
        report.header(1).addObject(std::make_unique<RDBoxObject>(&report.header(1), box));
        report.header(1).objects().back()->formatToChange().setConditionFormula(
            addCondition(report.fields(), ConditionId::objectVisibility, hidden),
            ConditionId::objectVisibility);
        const PagePtr page = report.page(2);
        ASSERT_EQ(page->boxes().size(), 2u);
        EXPECT_FALSE(page->boxes()[0].format->visible);
        EXPECT_TRUE(page->boxes()[1].format->visible);
    }
}

TEST(Pages, ContinueTheBoxOfAnInnerGroupBelowRepeatedHeaders) {
    ShortPages report;
    report.group->repeatGroupHeader = true;
    report.addFormula(u"Inner", u"{Orders.Region}");
    designs::groupBy(report, u"@Inner");
    report.header(2).setHeight(rowHeight);
    report.footer(2).setHeight(rowHeight);
    const DrawingShape box{.start = {0, 0}, .endSection = &report.footer(2), .end = {3000, 100}};
    report.header(2).addObject(std::make_unique<RDBoxObject>(&report.header(2), box));
    EXPECT_FALSE(report.page(1)->boxes().back().isBottomClosed);
    // The second page begins with the repeated header and the footer that ends the box.
    const PagePtr page = report.page(2);
    ASSERT_FALSE(page->boxes().empty());
    EXPECT_EQ(page->boxes().front().start.y, rowHeight);
    EXPECT_FALSE(page->boxes().front().isTopClosed);
}

TEST(Pages, OfADrillDownShowDetailsThatAreHiddenBefore) {
    ShortPages report;
    report.addText(u"Head", report.pageHeader(), column(0));
    report.report().toggleAreaHideForDrillDown(*report.details().area());
    EXPECT_EQ(report.shown(), "Head A B C");

    EXPECT_EQ(textOfPage(*DrillDown(report.data().parameters(), 1).page(1)), "B\n4\n5\n6\n7\n");
}

TEST(Pages, AreRefusedWhenTheirHeaderLeavesNoRoom) {
    ShortPages report;
    report.addText(u"Tall", report.pageHeader(), {0, 0, 1000, 5 * rowHeight});
    EXPECT_THAT([&] { report.page(2); },
                testing::ThrowsMessage<std::runtime_error>(testing::HasSubstr("too large for the page")));
}

TEST(Pages, InAPdfFileHaveEveryRowOnceAndTheTotalsOfTheDatabase) {
    designs::Sales sales(400);
    designs::groupBy(sales, u"Orders.Region");
    sales.sortBy(u"Orders.Id");
    sales.addField(sales.field(u"Orders.Id"), sales.details(), column(0));
    sales.addField(sales.total(1), sales.footer(1), column(0));
    std::istringstream words(textOfPdf(sales.writePdf()));
    std::string found;
    for (std::string word; words >> word;) found += word + '\n';
    std::erase(found, ',');
    EXPECT_EQ(found,
              sales.query("SELECT shown FROM (SELECT Region, Id, Id || '.00' AS shown FROM Orders UNION ALL "
                          "SELECT Region, 1e9, printf('%.2f', sum(Amount)) FROM Orders GROUP BY Region) "
                          "ORDER BY Region, Id"));
}

TEST(Pages, HaveArabicAmountsAlikeInFieldsAndTexts) {
    setUserLocale("ar-SA");
    const auto shown = [](bool isInText) {
        designs::Sales sales(1);
        RDFieldDefinition& price = sales.addFormula(u"Price", u"CCur(-1234.5)");
        if (isInText) {
            sales.addText(u"", sales.details(), column(0, 3000))
                .insertFieldElement(&price, sales.font(), 0, 0);
        } else {
            sales.addField(price, sales.details(), column(0, 3000));
        }
        std::string line = textOfPdf(sales.writePdf());
        std::erase(line, ' ');
        return line;
    };
    EXPECT_EQ(shown(true), shown(false));
    setUserLocale("en-US");
}

// If a formula hides a section or text from the second page on, the rest of a text from the first page must
// still be shown.
TEST(Pages, ContinueATextWithoutLosingACharacter) {
    CString whole;
    for (int copy = 0; copy < 20; ++copy) whole += designs::mixedScripts;
    for (const bool isTextHidden : {false, true}) {
        designs::Sales sales(1);
        sales.setContentSize({6000, 3000});
        RDTextObject& text = sales.addText(whole, sales.details(), column(0, 4000));
        text.formatToChange().canGrow = true;
        const auto hidden = [&](ConditionId id) {
            return addCondition(sales.fields(), id, u"PageNumber > 1");
        };
        if (isTextHidden) {
            constexpr auto id = ConditionId::objectVisibility;
            text.setConditionFormula(hidden(id), static_cast<LONG>(id));
        } else {
            constexpr auto id = ConditionId::sectionVisibility;
            for (RDSectionOptions* options :
                 {&sales.details().ownOptions(), &sales.details().area()->options()})
                options->setConditionFormula(hidden(id), id);
        }
        std::string shown;
        sales.forEachPage([&](const PFFormattedPage& page) {
            ASSERT_FALSE(page.sections().empty());
            const PFFormattedReportObject& object = *page.sections().at(0)->objects().at(0);
            EXPECT_LE(object.getBounds().bottom, 3000);
            EXPECT_EQ(object.isSplitAtBottom(), !page.isLastPage());
            shown += textOfObject(object);
        });
        EXPECT_GT(sales.texts().size(), 2u);
        EXPECT_EQ(shown, toUtf8(whole));
    }
}

TEST(Pages, KeepTheAccentsAboveTheFirstLineOfAContinuedText) {
    designs::Sales sales(1);
    sales.setContentSize({6000, 2 * rowHeight});
    sales.addText(u"\u1EA4\n\u1EA4\n\u1EA4\n\u1EA4", sales.details(), column(0)).formatToChange().canGrow =
        true;
    sales.details().ownOptions().keepTogether = false;
    std::vector<LONG> tops;
    sales.forEachPage([&](const PFFormattedPage& page) {
        const BitmapPtr paper = whitePaper(600, 100);
        CZDrawContext context(createBitmapContext(paper));
        context.setParent(FormatEnvironment(sales.report()).measuringContext());
        page.drawObjects(context, {0, 300});
        tops.push_back(inkBox(*paper).top);
    });
    EXPECT_GT(tops.size(), 1u);
    EXPECT_THAT(tops, testing::Each(tops.front()));
}

class ListeningDocument : public PagedDocument {
public:
    bool fireNoData() override { return true; }
    void fireBeforeFormatPage(DWORD page, RecordCursor&) override { events += "(" + std::to_string(page); }
    void fireAfterFormatPage(DWORD, RecordCursor&) override { events += ")"; }
    bool hasFormatListener(const RDSection& section) const override {
        return section.code().kind == AreaPairKind::details;
    }
    void fireFormatEvent(RDSection& section, RecordCursor& cursor) override {
        if (cursor.getCurrentRecordNumber() % 2 != 0) section.optionsToChange().visible = false;
    }

    std::string events;
};

TEST(Pages, ApplyTheChangesThatAHostMakesInEvents) {
    ShortPages<ListeningDocument> report;
    EXPECT_EQ(report.shown(), "A 1 3 B 5 / 7 C 9 11");
    EXPECT_EQ(report.data().document->events, "(1)(2)");

    report.select(u"{Orders.Id} < 0");
    report.startAnew();
    EXPECT_THAT(report.texts(), ElementsAre());
}

// A host that colours the details and their first object on odd pages.
class PaintingDocument : public PagedDocument {
public:
    void fireBeforeFormatPage(DWORD page, RecordCursor&) override { page_ = static_cast<LONG>(page); }
    bool hasFormatListener(const RDSection& section) const override {
        return section.code().kind == AreaPairKind::details;
    }
    void fireFormatEvent(RDSection& section, RecordCursor&) override {
        if (page_ % 2 == 0) return;
        section.optionsToChange().backColor = page_;
        section.objects().front()->borderToChange().backColor = static_cast<COLORREF>(page_);
    }

private:
    LONG page_ = 0;
};

TEST(Pages, ApplyTheChangesOfAHostToEveryPartOfADividedSection) {
    PagedSales<PaintingDocument> sales(1);
    sales.setContentSize({6000, 5 * rowHeight});
    sales.addField(sales.addFormula(u"Long", u"ReplicateString('words ', 200)"), sales.details(), column(0))
        .formatToChange()
        .canGrow = true;
    constexpr auto id = ConditionId::sectionVisibility;
    sales.details().setConditionFormula(addCondition(sales.fields(), id, u"PageNumber > 1"), id);
    LONG number = 0;
    sales.forEachPage([&](const PFFormattedPage& page) {
        const bool isPainted = ++number % 2 != 0;
        ASSERT_EQ(page.sections().size(), 1u);
        const PFFormattedPageContent& section = *page.sections().front();
        EXPECT_EQ(section.options().backColor, isPainted ? number : RDSectionOptionsInstance::noBackColor);
        EXPECT_EQ(section.objects().front()->borderFormat().backColor,
                  isPainted ? static_cast<COLORREF>(number) : RDAdornmentOptions::noBackColor);
    });
    EXPECT_GT(number, 3);
}

TEST(Pages, HaveDetailsForEachRecordOnlyWhereRecordsAreRead) {
    PagedSales<> report(12);
    report.addText(u"order", report.details(), column(0));
    report.addText(u"end", report.footer(0), column(0));
    EXPECT_THAT(report.texts(), ElementsAre("order\nend\n"));
    report.select(u"1 > 2");
    report.startAnew();
    EXPECT_THAT(report.texts(), ElementsAre("end\n"));
    report.addField(report.field(u"Orders.Region"), report.details(), column(1));
    report.select(u"{Orders.Id} < 0");
    report.startAnew();
    EXPECT_THAT(report.texts(), ElementsAre("end\n"));
}

}  // namespace
}  // namespace varnock
