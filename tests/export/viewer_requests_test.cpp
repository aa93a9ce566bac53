// Requests of viewers and hosts that don't export to a file.
#include <regex>

#include "export/exported_sales.h"
#include "export/request/page_translator.h"
#include "export/request/row_walk.h"
#include "fields/definitions/sql_expression_field.h"
#include "foundation/files/temp_file.h"
#include "platform/com/safe_array.h"
#include "totals/tree/totaller.h"

namespace varnock {
namespace {

GroupPath pathOf(LONG group) {
    return GroupPath({&group, 1});
}

// A report of four regions with ten orders each. Each region begins a new page.
class ViewerRequests : public ::testing::Test {
protected:
    ViewerRequests() {
        sales.addField(sales.field(u"Orders.Region"), sales.header(1), designs::column(0));
        sales.addField(sales.field(u"Orders.Id"), sales.details(), designs::column(0));
        sales.header(1).ownOptions().newPageBefore = true;
    }

    ExportedSales sales{40, 1};
    ExportRequest& request = sales.request;
};

TEST_F(ViewerRequests, FindPagesOfGroupsTextsAndRecords) {
    LONG page = 0;
    ASSERT_EQ(request.getLastPageNumber(nullptr, page, {}), S_OK) << lastErrorChain();
    EXPECT_EQ(page, 4);
    EXPECT_EQ(request.getPageNumberForGroup(nullptr, pathOf(2), page, {}), S_OK);
    EXPECT_EQ(page, 3);
    EXPECT_EQ(request.getPageNumberForGroup(nullptr, pathOf(7), page, {}), S_OK);
    EXPECT_EQ(page, 0);

    EXPECT_EQ(request.searchForText(nullptr, u"south", false, page = 1, {}), S_OK);
    EXPECT_EQ(page, 3);
    EXPECT_EQ(request.searchForText(nullptr, u"North", true, page = 4, {}), S_OK);
    EXPECT_EQ(page, 2);
    EXPECT_TRUE(failed(request.searchForText(nullptr, u"North", false, page = 3, {})));
    LONG object = 0;
    EXPECT_EQ(request.searchWithFormula(nullptr, u"{Orders.Id} = 39", page = 1, object, {}), S_OK)
        << lastErrorChain();
    EXPECT_EQ(page, 2);
    // A search that goes on behind the last record of a page begins at the top of the next.
    EXPECT_EQ(request.searchWithFormula(nullptr, u"{Orders.Id} = 3", page = 1, object = 11, {}), S_OK);
    EXPECT_EQ(page, 2);

    PageRequestContext ofNorth;
    ofNorth.selection = u"{Orders.Region} < 'S'";
    EXPECT_EQ(request.getLastPageNumber(&ofNorth, page, {}), S_OK);
    EXPECT_EQ(page, 2);
}

TEST_F(ViewerRequests, FindRecordsByColumnsThatTheReportDoesNotShow) {
    const auto search = [&](TextView formula) {
        LONG page = 1, object = 0;
        return succeeded(request.searchWithFormula(nullptr, formula, page, object, {})) ? page : 0;
    };
    EXPECT_EQ(search(u"{Orders.Note} = 'Note 39'"), 2) << lastErrorChain();
    // The pages that were searched can be searched again, although the formula has changed the record layout.
    sales.addFormula(u"Line", u"WhilePrintingRecords; NumberVar line := line + 1");
    EXPECT_EQ(search(u"{@Line} = 0"), 0);
    EXPECT_EQ(search(u"{Orders.Id} = 39"), 2) << lastErrorChain();
    // A search can't use another table, because joining it would change the records.
    sales.query("CREATE TABLE Parts (Name VARCHAR(9)); INSERT INTO Parts VALUES ('a'), ('b')");
    sales.addTable(sales.folder.text("sales.db"), u"Parts");
    EXPECT_EQ(search(u"{Parts.Name} = 'a'"), 0);
    EXPECT_THAT(lastErrorChain(), HasSubstr("cannot use Parts.Name"));
    // If a column can't be read, the pages remain as they were, and later searches don't ask for it again.
    sales.query("ALTER TABLE Orders RENAME COLUMN Day TO Gone");
    EXPECT_EQ(search(u"Year({Orders.Day}) = 2024"), 0);
    EXPECT_THAT(lastErrorChain(), HasSubstr("Day"));
    EXPECT_EQ(search(u"{Orders.Id} = 39"), 2) << lastErrorChain();
    sales.query("DROP TABLE Orders");
    EXPECT_EQ(search(u"{Orders.Id} = 39"), 2) << lastErrorChain();
}

TEST_F(ViewerRequests, FindRecordsThatFollowThePageOfTheirGroupHeader) {
    sales.header(1).ownOptions().newPageAfter = true;
    LONG page = 1, object = 0;
    EXPECT_EQ(request.searchWithFormula(nullptr, u"{Orders.Id} > 0", page, object, {}), S_OK)
        << lastErrorChain();
    EXPECT_EQ(page, 2);
}

// A search may read more columns, but the report must keep the records that it had before.
TEST_F(ViewerRequests, SearchesLeaveTheRecordsOfTheReportAlone) {
    const auto search = [&](TextView formula) {
        LONG page = 1, object = 0;
        return succeeded(request.searchWithFormula(nullptr, formula, page, object, {})) ? page : 0;
    };
    const auto shown = [&] { return wordsOf(sales.textAs(ExportFormatType::commaSeparatedValues)); };
    const auto all = shown();
    sales.select(u"{Orders.Id} > 10");
    const auto some = shown();
    EXPECT_NE(some, all);
    RDSQLExpressionFieldDefinition* key = nullptr;
    ASSERT_EQ(sales.fields().getOrCreateSQLExpressionField(u"Key", key), errors::none);
    sales.report().setSQLExpressionText(*key, u"\"Orders\".\"Id\" + 0");
    EXPECT_EQ(search(u"{Orders.Note} = 'Note 39'"), 2) << lastErrorChain();
    EXPECT_EQ(search(u"{%Key} = 39"), 2) << lastErrorChain();
    EXPECT_EQ(shown(), some);
    sales.select({});
    EXPECT_EQ(shown(), all);

    // The database has changed since the pages were made. A search must fail if it would have to read the new
    // records, because these are on other pages.
    sales.query("UPDATE Orders SET Id = 50 WHERE Id = 5");
    EXPECT_EQ(search(u"{Orders.Note} = 'Note 39'"), 0);
    EXPECT_THAT(lastErrorChain(), HasSubstr("cannot use Orders.Note"));
    EXPECT_EQ(shown(), all);
    EXPECT_EQ(search(u"{Orders.Id} = 5"), 4) << lastErrorChain();

    // A search fails if it uses one of these expressions, because adding it to the query would change the
    // records: with distinct records, every column counts, and an expression on the table Parts would join
    // that table.
    sales.query("CREATE TABLE Parts (Name VARCHAR(9)); INSERT INTO Parts VALUES ('a'), ('b')");
    sales.addTable(sales.folder.text("sales.db"), u"Parts");
    for (const auto& [isDistinct, text] :
         {std::pair{true, u"\"Orders\".\"Amount\" + 0"}, std::pair{false, u"\"Parts\".\"Name\""}}) {
        sales.report().databaseSettings.enableSelectDistinctRecords = isDistinct;
        sales.report().setSQLExpressionText(*key, text);
        EXPECT_EQ(search(u"not IsNull({%Key})"), 0);
        EXPECT_THAT(lastErrorChain(), HasSubstr("cannot use %Key"));
        EXPECT_EQ(shown(), all);
    }
}

TEST_F(ViewerRequests, GiveTheSamePageAfterOptionsAreWrittenBack) {
    sales
        .addField(sales.addFormula(u"Lines", u"'one' + Chr(13) + 'two'"), sales.details(), designs::column(2))
        .formatToChange()
        .canGrow = true;
    const auto page = [&] {
        Variant bytes;
        EXPECT_EQ(request.renderPageEpf(nullptr, 1, false, bytes, {}), S_OK) << lastErrorChain();
        return std::string(static_cast<const char*>(bytes.array->data), bytes.array->elementCount());
    };
    const std::string before = page();
    request.setValueFormatOptions(request.getValueFormatOptions());
    EXPECT_EQ(page(), before);
}

std::string csvOfView(ExportedSales& sales, const PageRequestContext& view) {
    sales.options.formatType = ExportFormatType::commaSeparatedValues;
    sales.options.diskFileName = u"the host's own";
    Variant bytes;
    if (sales.request.exportToArray(&view, bytes, {}) != S_OK) return lastErrorChain();
    EXPECT_EQ(sales.options.diskFileName, u"the host's own");
    return {static_cast<const char*>(bytes.array->data), bytes.array->elementCount()};
}

TEST_F(ViewerRequests, ExportTheViewOfAGroup) {
    PageRequestContext view;
    view.groupPath = {1};
    EXPECT_EQ(wordsOf(csvOfView(sales, view)),
              wordsOf("\"North\" " + sales.query("SELECT Id FROM Orders WHERE Region = 'North'")));
}

TEST(ViewerRequest, DrillsIntoTheSubreportAtAPoint) {
    ExportedSales sales(8);
    designs::subreports(sales);
    PageRequestContext view;
    ASSERT_EQ(sales.request.drill(nullptr, 1, {2000, 1000}, view, {}), S_OK) << lastErrorChain();
    EXPECT_THAT(csvOfView(sales, view), ::testing::MatchesRegex("3,[0-9]+\r\n7,[0-9]+\r\n"));
    EXPECT_TRUE(failed(sales.request.drill(nullptr, 1, {9000, 9000}, view, {})));
}

TEST(ViewerRequest, SubreportsOnDemandAreNeverOlderThanTheReport) {
    ExportedSales sales(8);
    designs::subreports(sales);
    auto& subreport = static_cast<RDSubreportObject&>(*sales.header(1).objects().back());
    subreport.setOnDemand(true);
    subreport.getSubreportDocument()->reportName = u"Orders";
    const auto openSubreport = [&] {
        PageRequestContext view;
        EXPECT_EQ(sales.request.drill(nullptr, 1, {1700, 200}, view, {}), S_OK) << lastErrorChain();
        return csvOfView(sales, view);
    };
    const std::string former = openSubreport();
    sales.query("UPDATE Orders SET Id = Id + 1000");
    EXPECT_EQ(openSubreport(), former);
    // The report needs another column, so it is read again.
    sales.addField(sales.field(u"Orders.City"), sales.header(1), designs::column(5));
    EXPECT_NE(openSubreport(), former);
}

TEST(ViewerRequest, OpensSubreportsWithTheVariablesAndLinksOfTheirPlace) {
    ExportedSales sales(8, 0);
    const CString passed = u"WhilePrintingRecords; Shared NumberVar passed";
    RDSubreportObject* object = nullptr;
    const PageDesigner orders = sales.addSubreportOfOrders(sales.details(), {1600, 60, 6000, 300}, &object);
    object->setOnDemand(true);
    object->setOnDemandFormula(addCondition(sales.fields(), ConditionId::onDemandSubreport,
                                            passed + u" := 10 * {Orders.Id}; 'Open'"));
    orders.addField(orders.field(u"Orders.Id"), orders.details(), designs::column(0));
    orders.addField(orders.addFormula(u"Passed", passed), orders.details(), designs::column(1));
    RDPromptingVarFieldDefinition& line = orders.addParameter(u"Line", ValueType::number);
    orders.select(u"{Orders.Id} = {?Line}");
    RDFieldDefinition& counted =
        sales.addFormula(u"Counted", u"WhilePrintingRecords; NumberVar line := line + 1");
    sales.report().subreports().setLink(line, &counted, nullptr, *object, -1);
    sales.addFormula(u"Other", u"WhilePrintingRecords; NumberVar other := other + 1");
    std::set<std::string> shown;
    for (LONG y = 0; y < 8000; y += 100) {
        PageRequestContext view;
        if (sales.request.drill(nullptr, 1, {2000, y}, view, {}) != S_OK) continue;
        // Searches with another formula, which changes the record layout but not the pages.
        LONG page = 1, section = 0;
        sales.request.searchWithFormula(nullptr, u"{@Other} = 0", page, section, {});
        shown.insert(csvOfView(sales, view));
    }
    EXPECT_THAT(shown, testing::ElementsAre("1,10\r\n", "2,20\r\n", "3,30\r\n", "4,40\r\n", "5,50\r\n",
                                            "6,60\r\n", "7,70\r\n", "8,80\r\n"));
}

TEST(ViewerRequest, ReadsASubreportAgainOnlyForOtherValuesOfItsVariables) {
    ExportedSales sales(8, 0);
    sales.addField(sales.addFormula(u"Pass", u"WhilePrintingRecords; Shared NumberVar passed := {Orders.Id}"),
                   sales.details(), designs::column(0));
    RDSubreportObject* object = nullptr;
    const PageDesigner orders = sales.addSubreportOfOrders(sales.details(), {1600, 60, 6000, 300}, &object);
    object->setOnDemand(true);
    orders.addField(orders.field(u"Orders.Id"), orders.details(), designs::column(0));
    orders.addField(orders.addFormula(u"Title", u"WhilePrintingRecords; Shared StringVar title"),
                    orders.header(0), designs::column(0));
    std::multiset<std::string> shown;
    for (LONG y = 0; y < 2000; y += 100) {
        PageRequestContext view;
        if (sales.request.drill(nullptr, 1, {2000, y}, view, {}) != S_OK) continue;
        shown.insert(csvOfView(sales, view));
        sales.query("UPDATE Orders SET Id = Id + 1000");
    }
    EXPECT_GT(shown.size(), 4u);
    EXPECT_EQ(shown.count(*shown.begin()), shown.size());
}

TEST(ViewerRequest, FindsTextsInSubreportsAndGrids) {
    ExportedSales sales(20, 1);
    sales.clear(sales.header(1));
    designs::addCrossTab(sales, sales.footer(0), {u"Orders.Region"}, {});
    const PageDesigner inner = sales.addSubreportOfOrders(sales.footer(0), {0, 3000, 4000, 3300});
    inner.addText(u"Inside", inner.header(0), designs::column(0));
    inner.addText(u"Hidden", inner.header(0), designs::column(1)).formatToChange().visible = false;
    RDSubreportObject* closed = nullptr;
    sales.addSubreportOfOrders(sales.footer(0), {5000, 3000, 8000, 3300}, &closed)
        .report()
        .document()
        ->reportName = u"Click here";
    closed->setOnDemand(true);
    for (const bool backward : {false, true}) {
        for (const auto& [text, isShown] : {std::pair{u"north", true},
                                            {u"Total", true},
                                            {u"inside", true},
                                            {u"click", true},
                                            {u"hidden", false}}) {
            LONG page = 1;
            EXPECT_EQ(succeeded(sales.request.searchForText(nullptr, text, backward, page, {})), isShown)
                << toUtf8(text) << backward;
        }
    }
}

TEST(ViewerRequest, LinksCaptionsToTheirSubreports) {
    ExportedSales sales(8);
    designs::subreports(sales);
    auto& subreport = static_cast<RDSubreportObject&>(*sales.header(1).objects().back());
    subreport.setOnDemand(true);
    subreport.getSubreportDocument()->reportName = u"Orders";
    PageTranslator translator;
    CZTempFile page;
    ASSERT_EQ(translator.load(), S_OK);
    ASSERT_EQ(sales.request.writePageFile(nullptr, 1, page, {}), S_OK) << lastErrorChain();
    EXPECT_EQ(translator.translatePage(page.name(), sales.folder.text("page"), {}, 0, 0, true, u"/view"),
              S_OK);
    const std::string html = sales.folder.read("page");
    const std::regex link("cmd=drill&amp;group=1&amp;view=&amp;page=1&amp;x=(\\d+)&amp;y=(\\d+)");
    std::smatch place;
    ASSERT_TRUE(std::regex_search(html, place, link)) << html;
    PageRequestContext view;
    ASSERT_EQ(sales.request.drill(nullptr, 1, {std::stoi(place[1]), std::stoi(place[2])}, view, {}), S_OK)
        << lastErrorChain();
    EXPECT_THAT(csvOfView(sales, view), ::testing::MatchesRegex("3,[0-9]+\r\n7,[0-9]+\r\n"));
}

TEST(ViewerRequest, ShowsAGroupTreeOpenAlongOnePath) {
    ExportedSales sales(40, 2);
    sales.query(
        "UPDATE Orders SET City = Region || ' ' || (Id % 2); UPDATE Orders SET Region = ' ', City = "
        "'Nowhere' WHERE Id = 1");
    sales.addField(sales.field(u"Orders.Id"), sales.details(), designs::column(0));
    PageTranslator translator;
    ASSERT_EQ(translator.load(), S_OK);
    CZTempFile tree;
    ASSERT_EQ(sales.request.writeTotallerFile(nullptr, {}, 1, 2, Variant::missing(), tree, {}), S_OK);
    const std::pair<std::vector<LONG>, const char*> cases[] = {
        {{}, "SELECT '–' UNION SELECT Region FROM Orders UNION SELECT City FROM Orders"},
        {{2},
         "SELECT '–' UNION SELECT Region FROM Orders UNION SELECT City FROM Orders WHERE Region = 'North'"}};
    for (const auto& [open, shown] : cases) {
        EXPECT_EQ(translator.translateGroupTree(tree.name(), sales.folder.text("tree"), {}, open, false, {}),
                  S_OK);
        EXPECT_EQ(wordsOf(textOfHtml(sales.folder, sales.folder.path("tree"))), wordsOf(sales.query(shown)));
    }
}

TEST(ViewerRequest, IndentsTheTreeOfAHierarchy) {
    ExportedSales sales(4, 0);
    designs::groupAsHierarchy(sales);
    PageTranslator translator;
    ASSERT_EQ(translator.load(), S_OK);
    CZTempFile tree;
    ASSERT_EQ(sales.request.writeTotallerFile(nullptr, {}, 1, 1, Variant::missing(), tree, {}), S_OK);
    EXPECT_EQ(translator.translateGroupTree(tree.name(), sales.folder.text("tree"), {}, {}, false, {}), S_OK);
    EXPECT_THAT(sales.folder.read("tree"),
                testing::ContainsRegex("<li>1.00</li>\\s*<li style=\"margin-left:2em\">2.00</li>\\s*"
                                       "<li style=\"margin-left:4em\">4.00</li>\\s*"
                                       "<li style=\"margin-left:2em\">3.00</li>"));
}

TEST_F(ViewerRequests, TranslatePagesAndTheGroupTree) {
    PageTranslator translator;
    ASSERT_EQ(translator.load(), S_OK);
    CZTempFile page, tree;
    ASSERT_EQ(request.writePageFile(nullptr, 2, page, {}), S_OK) << lastErrorChain();
    ASSERT_EQ(request.writeTotallerFile(nullptr, {}, 1, 1, Variant::missing(), tree, {}), S_OK)
        << lastErrorChain();
    EXPECT_EQ(translator.translatePage(page.name(), sales.folder.text("page"), {}, 0, 0, true, u"/view?r=1"),
              S_OK);
    EXPECT_EQ(translator.translateGroupTree(tree.name(), sales.folder.text("tree"), {}, {}, true, u"/view"),
              S_OK);
    EXPECT_EQ(wordsOf(textOfHtml(sales.folder, sales.folder.path("page"))),
              wordsOf("North " + sales.query("SELECT Id || '.00' FROM Orders WHERE Region = 'North'")));
    EXPECT_THAT(sales.folder.read("page"), HasSubstr("/view?r=1&amp;cmd=drill&amp;group=1"));
    EXPECT_EQ(wordsOf(textOfHtml(sales.folder, sales.folder.path("tree"))), wordsOf("East North South West"));

    EXPECT_EQ(translator.translatePage(page.name(), sales.folder.text("page"), {}, 1, 3, true, u"/view"),
              S_OK);
    for (const char* part :
         {"cmd=page&amp;page=3", "cmd=last", "cmd=refresh", "cmd=search", "<title>Page 2</title>"})
        EXPECT_THAT(sales.folder.read("page"), HasSubstr(part));

    // Damaged page data must give an error or a page.
    std::filesystem::copy(nativePath(page.name()), sales.folder.path("data"));
    const std::string sound = sales.folder.read("data");
    for (std::size_t i = 0; i < sound.size(); i += 3) {
        std::string damaged = sound;
        damaged[i] = static_cast<char>(~damaged[i]);
        EXPECT_THAT(translator.translatePage(sales.folder.write("data", damaged), sales.folder.text("page"),
                                             {}, 0, 0, true, {}),
                    ::testing::AnyOf(S_OK, E_FAIL));
    }
}

TEST_F(ViewerRequests, GiveRowsFromAnyRecordOn) {
    const auto fields = [this](const RDReportDefinition&) {
        return std::vector{&sales.field(u"Orders.Region"), &sales.field(u"Orders.Id")};
    };
    Variant rows;
    LONG count = 5;
    ASSERT_EQ(request.getNextRows(39, count, rows, fields), S_OK) << lastErrorChain();
    EXPECT_EQ(count, 2);
    const SafeArrayAccess<VARIANT> cells(*rows.array);
    EXPECT_EQ(Variant(cells.elements()[0]).textView(), u"West");
    Variant id, none;
    ASSERT_EQ(variantChangeType(id, cells.elements()[5], 0, VT_I4), S_OK);
    EXPECT_EQ(id.i4, 33);
    EXPECT_EQ(request.getNextRows(41, count, none, fields), S_OK);
    EXPECT_EQ(count, 0);
}

TEST_F(ViewerRequests, GiveTheRowsOfThePagesInAnySteps) {
    RDFieldDefinition* total = nullptr;
    RunningTotalSettings settings;
    settings.name = u"Total";
    settings.field = &sales.field(u"Orders.Id");
    ASSERT_EQ(sales.fields().getOrCreateRunningTotalField(settings, total), errors::none);
    const CString count = u"WhilePrintingRecords; NumberVar count";
    const auto show = [&](const CString& name, const CString& text, RDSection& in) {
        sales.addField(sales.addFormula(name, text), in, designs::column(2));
    };
    show(u"Total", u"{#Total}", sales.details());
    show(u"Begin", count + u" := 0", sales.header(1));
    show(u"Count", count + u"; count := count + 1", sales.details());
    show(u"End", count, sales.footer(1));
    sales.select(u"{Orders.Region} In ['North', 'West']", SpecialFormula::groupSelection);

    const auto fields = [this](const RDReportDefinition&) { return std::vector{&sales.field(u"Orders.Id")}; };
    const auto rowsBy = [&](LONG step) {
        std::string text;
        for (LONG first = 1, got = step; got == step; first += got) {
            Variant rows;
            EXPECT_EQ(request.getNextRows(first, got, rows, fields), S_OK) << lastErrorChain();
            const SafeArrayAccess<VARIANT> cells(*rows.array);
            for (LONG row = 0; row < got; ++row) {
                for (const std::size_t column : {0, 1, 3}) {
                    Variant cell;
                    variantChangeType(cell, cells.elements()[column * step + row], 0, VT_BSTR);
                    text += toUtf8(cell.textView()) + (column == 3 ? '\n' : '|');
                }
            }
            // An export between two steps must not change the variables that the rows show.
            if (first == 1) sales.exportAs(ExportFormatType::commaSeparatedValues);
        }
        return text;
    };
    const std::string expected = sales.query(
        "SELECT Id, sum(Id) OVER (ORDER BY Region, Id), row_number() OVER (PARTITION BY Region ORDER BY Id) "
        "FROM Orders WHERE Region IN ('North', 'West')");
    for (const LONG step : {100, 7, 1}) EXPECT_EQ(rowsBy(step), expected) << step;
}

TEST(ViewerRequest, KeepsItsRowsWhileAHostListensToPageEvents) {
    struct HeardDocument : PagedDocument {
        bool hasPageListener() const override { return true; }
    };
    SalesReport<HeardDocument> sales(20);
    DSDataSourceBase& source = sales.runToEnd();
    const RowWalk walk(source);
    sales.document->endJob();
    EXPECT_TRUE(walk.leadsTo(source, 1));
    sales.show(u"Orders.Day");
    EXPECT_FALSE(walk.leadsTo(source, 1));
}

TEST_F(ViewerRequests, AHostsQueryReplacesTheSelection) {
    sales.select(u"{Orders.Id} <= 10");
    CString query;
    ASSERT_EQ(request.sqlQueryString({}, query), S_OK) << lastErrorChain();
    std::string text = toUtf8(query);
    query = fromUtf8(text.replace(text.find("10"), 2, "25"));
    ASSERT_EQ(request.sqlQueryString({}, query), S_OK) << lastErrorChain();
    ASSERT_EQ(request.refreshData({}, false), S_OK) << lastErrorChain();
    EXPECT_EQ(request.getRecordsSelected(), 25);
}

}  // namespace
}  // namespace varnock
