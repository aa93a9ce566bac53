// Subreports on the pages of the report that contains them.
#include <gmock/gmock.h>

#include "short_pages.h"

namespace varnock {
namespace {

using designs::column;
using designs::rowHeight;
using testing::ElementsAre;

TEST(Subreports, SeeWhatTheMainReportSharesAndTakeNoRoomWhenBlank) {
    ShortPages report;
    report.clear(report.details());
    const CString shared = u"WhilePrintingRecords; Shared StringVar region";
    report.addField(report.addFormula(u"Share", shared + u" := {Orders.Region}; ''"), report.header(1),
                    column(1));
    RDSubreportObject* object = nullptr;
    const PageDesigner inner = report.addSubreportOfOrders(report.footer(1), column(0, 4000), &object);
    RDPromptingVarFieldDefinition& region = inner.addParameter(u"Region", ValueType::string);
    inner.select(u"{Orders.Region} = {?Region} And {Orders.Id} Mod 8 = 1");
    report.report().subreports().setLink(region, &report.field(u"Orders.Region"), nullptr, *object, -1);
    inner.addField(inner.addFormula(u"Shown", shared + u"; region + ToText({Orders.Id}, 0)"), inner.details(),
                   column(0));
    inner.addText(u"of", inner.header(0), column(0));
    object->setSuppressIfBlank(true);
    report.footer(1).ownOptions().suppressIfBlank = true;
    EXPECT_EQ(report.shown(), "A of A1 B C / of C9");
}

TEST(Subreports, ContinueOverPagesAndShareTheirVariables) {
    designs::Sales sales(60);
    sales.setContentSize({9000, 10 * rowHeight});
    designs::subreports(sales);
    std::string shown;
    for (const std::string& page : sales.texts()) shown += page;
    EXPECT_EQ(shown,
              sales.query("WITH counted AS (SELECT Region, Id, row_number() OVER (ORDER BY Region, Id) AS n "
                          "FROM Orders) SELECT shown FROM ("
                          "SELECT Region, Id, Id || '.00|' || n || '.00' AS shown FROM counted UNION ALL "
                          "SELECT Region, 0, Region FROM counted GROUP BY Region UNION ALL "
                          "SELECT Region, 1e9, max(n) || '.00' FROM counted GROUP BY Region) "
                          "ORDER BY Region, Id"));
}

// The frame has room for ten rows, so the last two of the twelve aren't shown.
TEST(Subreports, ThatCanNotGrowContinueToTheEndOfTheirFrames) {
    for (const bool isKeptTogether : {false, true}) {
        designs::Sales sales(12);
        sales.select(u"{Orders.Id} = 1");
        sales.setContentSize({6000, 2000});
        sales.addText(u"Above", sales.header(0), {0, 0, 1500, 950});
        RDSubreportObject* object = nullptr;
        const PageDesigner inner = sales.addSubreportOfOrders(sales.details(), {0, 0, 4000, 3000}, &object);
        inner.addField(inner.addFormula(u"Number", u"ToText({Orders.Id}, 0)"), inner.details(),
                       {0, 0, 1500, 300});
        object->formatToChange().canGrow = false;
        object->formatToChange().keepTogether = isKeptTogether;
        sales.details().ownOptions().keepTogether = isKeptTogether;
        sales.addText(u"Below", sales.footer(0), column(0));
        if (isKeptTogether) {
            EXPECT_THAT(sales.texts(), ElementsAre("Above\n", "1\n2\n3\n4\n5\n6\n", "7\n8\n9\n10\nBelow\n"));
        } else {
            EXPECT_THAT(sales.texts(), ElementsAre("Above\n1\n2\n3\n", "4\n5\n6\n7\n8\n9\n", "10\nBelow\n"));
        }
    }
}

TEST(Subreports, NumberTheirOwnPages) {
    ShortPages report;
    report.select(u"{Orders.Id} <= 3");
    report.footer(0).ownOptions().newPageBefore = true;
    const PageDesigner inner = report.addSubreportOfOrders(report.footer(0), column(0, 4000));
    inner.select(u"{Orders.Id} <= 5");
    inner.addField(inner.special(QVSpecialVarType::pageNofM), inner.details(), column(0, 3000));
    inner.details().setHeight(2 * rowHeight);
    EXPECT_EQ(report.shown(), "A 1 2 3 / Page 1 of 3 Page 1 of 3 / Page 2 of 3 Page 2 of 3 / Page 3 of 3");
}

TEST(Subreports, AreWidenedForGridsThatContinueOnTheNextSheet) {
    designs::Sales sales(60);
    sales.setContentSize({9000, 9000});
    const PageDesigner inner = sales.addSubreportOfOrders(sales.header(0), {1000, 0, 4000, 300});
    inner.addFormula(u"Month", u"ToText({Orders.Day}, 'MM')");
    designs::addCrossTab(inner, inner.header(0), {u"Orders.City"}, {u"@Month"});
    inner.addText(u"Cut at the frame", inner.footer(0), {2000, 0, 5000, 240});

    const PagePtr page = sales.page(1);
    const auto& shown =
        static_cast<PFFormattedInPlaceSubReportObject&>(*page->sections().front()->objects().front());
    std::size_t columns = 0;
    LONG end = 0;
    for (const auto& object : shown.subreportPage()->sections().front()->objects()) {
        columns += static_cast<PFFormattedGridObject&>(*object).piece()->bands.columns.size();
        end = 1000 + object->getBounds().right;
        EXPECT_EQ((1000 + object->getBounds().left) / 9000, (end - 1) / 9000);
    }
    EXPECT_EQ(columns, 13u);
    EXPECT_GE(shown.getBounds().right, end);
    EXPECT_GE(page->computeExtent(), end);
    EXPECT_EQ(shown.subreportPage()->sections().back()->size().cx, 3000);
}

}  // namespace
}  // namespace varnock
