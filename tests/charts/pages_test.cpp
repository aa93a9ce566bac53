// Charts on the pages of a report over SQLite, and in its file.

#include "charted_sales.h"
#include "charts/adapter/chart_interface.h"
#include "charts/adapter/chart_type_table.h"
#include "charts/engine/engine_loader.h"
#include "charts/pages/chart_instance.h"
#include "fields/highlighting/highlighting_rules.h"
#include "format/designs.h"
#include "foundation/files/stream_file.h"
#include "foundation/records/record_fields.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "platform/modules/loader.h"
#include "platform/settings/registry.h"
#include "records/instances/instance_manager.h"
#include "support/common_modules.h"
#include "support/ink.h"
#include "support/memory_stream.h"
#include "support/old_objects.h"
#include "support/outside_readers.h"
#include "totals/chart_values/chart_value_grid.h"

namespace varnock::charts {
namespace {

using testing::HasSubstr;

class ChartPages : public testing::Test {
protected:
    using Chart = const PFFormattedChartObject;

    static void collectCharts(const PFFormattedPage& page, auto& visit) {
        for (const auto& section : page.sections()) {
            for (const auto& object : section->objects()) {
                if (auto* chart = dynamic_cast<Chart*>(object.get())) visit(*chart);
                const auto* subreport = dynamic_cast<const PFFormattedInPlaceSubReportObject*>(object.get());
                if (subreport && subreport->subreportPage())
                    collectCharts(*subreport->subreportPage(), visit);
            }
        }
    }
    void forEachChart(auto visit) {
        sales.forEachPage([&](const PFFormattedPage& page) { collectCharts(page, visit); });
    }
    // Draws the chart at 96 dots per inch.
    static BitmapPtr pictureOf(Chart& chart) {
        const BitmapPtr paper = whitePaper(chart.getBounds().width() / 15, chart.getBounds().height() / 15);
        CZDrawContext context(createBitmapContext(paper));
        chart.drawFromCorner(context);
        return paper;
    }
    BitmapPtr firstPicture() {
        BitmapPtr picture;
        forEachChart([&](Chart& chart) { picture = picture ? picture : pictureOf(chart); });
        return picture;
    }
    static std::size_t hashOf(const Bitmap& picture) {
        return std::hash<std::string_view>()(
            {reinterpret_cast<const char*>(picture.row(0)), 4u * picture.width() * picture.height()});
    }
    static double areaOf(const Bitmap& picture, COLORREF colour) {
        LONG dots = 0;
        for (LONG y = 0; y < picture.height(); ++y) {
            for (LONG x = 0; x < picture.width(); ++x) dots += picture.pixel(x, y) == colour;
        }
        return dots;
    }
    // Returns the tool tips of all points in the page's charts, one per line.
    static std::string valuesOn(const PFFormattedPage& page) {
        std::string all;
        const auto append = [&](Chart& chart) {
            std::set<std::string> tips;
            const RECT& bounds = chart.getBounds();
            for (LONG y = bounds.top; y < bounds.bottom; y += 90) {
                for (LONG x = bounds.left; x < bounds.right; x += 150)
                    tips.insert(narrow(chart.getToolTipText({x, y})));
            }
            for (const std::string& tip : tips) all += tip == "Chart" || tip.empty() ? "" : tip + '\n';
        };
        collectCharts(page, append);
        return all;
    }
    std::string shownValues() {
        std::string all;
        sales.forEachPage([&](const PFFormattedPage& page) { all += valuesOn(page); });
        return all;
    }
    // Returns what `valuesOn` must return for one chart, computed by SQLite.
    std::string expected(const std::string& group, const std::string& series, const std::string& value,
                         const std::string& rest) const {
        return sales.query("SELECT ifnull(" + group + ", '') || ': ' || " + series +
                           " || ' : ' || printf('%g', " + value + ") FROM Orders " + rest + " ORDER BY 1");
    }
    std::string sumsOfRegions() const {
        return expected("Region", "'Sum of Amount'", "sum(Amount)", "GROUP BY Region");
    }
    RDChartObject& firstChart() const { return *asChart(sales.report().grids().analysisObjects().at(0)); }
    std::vector<CString> graphStreams() const {
        std::vector<ElementInfo> elements;
        EXPECT_EQ(sales.data().document->rootStorage()->EnumElements(&elements), S_OK);
        std::vector<CString> names;
        for (const ElementInfo& element : elements) {
            if (element.name.view().starts_with(u"CHART")) names.push_back(element.name);
        }
        return names;
    }
    void highlight(RDChartObject& chart, RDFieldDefinition& field, const CString& text, COLORREF colour) {
        std::unique_ptr<ChartHighlightingItem> rule[] = {std::make_unique<ChartHighlightingItem>()};
        rule[0]->setField(&field);
        rule[0]->comparison = HighlightingOperator::equal;
        rule[0]->setFirstValue(createHighlightingValue(ValueType::string, text.c_str()));
        rule[0]->colour = colour;
        chart.getStyle()->setHighlightingItems(rule);
        sales.data().document->markDataSourcesChanged();
    }

    PagedSales<> sales{200, 2};
};

TEST_F(ChartPages, BarsAndSlicesAreAsLargeAsTheDatabasesSumsAndLeadToTheirGroups) {
    std::istringstream shares(sales.query(
        "SELECT sum(Amount) / (SELECT sum(Amount) FROM Orders) FROM Orders GROUP BY Region ORDER BY Region"));
    const std::vector<double> share{std::istream_iterator<double>(shares), {}};
    const char16_t* regions[] = {u"East", u"North", u"South", u"West"};
    for (const auto& [type, isVertical] : {std::pair{bars, true}, {bars, false}, {pie, true}}) {
        SCOPED_TRACE(type.subtype + isVertical);
        sales.clear(sales.header(0));
        RDChartStyle& style =
            *addGroupChart(sales, sales.header(0), type, 1, {600, 300, 9600, 6300}).getStyle();
        style.isVertical = isVertical;
        style.showsLegend = false;
        style.applyToGraph();
        style.adapterOnOwnGraph()->readSeriesColours(style);
        sales.startAnew();
        const BitmapPtr picture = firstPicture();
        double whole = 0;
        for (std::size_t i = 0; i < 4; ++i) whole += areaOf(*picture, style.seriesColours[i]);

        const PagePtr page = sales.page(1);
        for (std::size_t i = 0; i < 4; ++i) {
            const double area = areaOf(*picture, style.seriesColours[i]);
            EXPECT_NEAR(area / whole, share.at(i), 0.004);
            // Finds the centre of the area that has the group's colour.
            double x = 0, y = 0;
            for (LONG row = 0; row < picture->height(); ++row) {
                for (LONG column = 0; column < picture->width(); ++column) {
                    if (picture->pixel(column, row) == style.seriesColours[i]) x += column, y += row;
                }
            }
            PageRequestContext target;
            ASSERT_EQ(page->drillDownAt({600 + LONG(15 * x / area), 300 + LONG(15 * y / area)}, target),
                      errors::none);
            EXPECT_EQ(target.groupName, regions[i]);
            EXPECT_EQ(target.groupPath, std::vector{static_cast<LONG>(i)});
        }
        PageRequestContext target;
        EXPECT_EQ(page->drillDownAt({610, 310}, target), errors::userCancelled);
    }
}

TEST_F(ChartPages, BarsOfASeriesLeadToTheirGroupsHoweverTheseWriteTheirNames) {
    sales.query(
        "UPDATE Orders SET Amount = 60, "
        "City = CASE WHEN Id % 3 = 0 THEN 'Milk' WHEN Region = 'East' THEN 'Tea' ELSE 'TEA' END");
    sales.report().setCaseInsensitiveCompare(StringComparison::ignoreCase);
    addGroupChart(sales, sales.header(0), bars, 2, {0, 0, 10000, 4500});
    const PagePtr page = sales.page(1);
    std::set<std::vector<LONG>> groups;
    for (LONG y = 0; y < 4500; y += 90) {
        for (LONG x = 0; x < 10000; x += 150) {
            PageRequestContext target;
            if (!page->drillDownAt({x, y}, target)) groups.insert(target.groupPath);
        }
    }
    EXPECT_THAT(groups, testing::ElementsAre(std::vector<LONG>{0, 0}, std::vector<LONG>{0, 1},
                                             std::vector<LONG>{1, 0}, std::vector<LONG>{1, 1},
                                             std::vector<LONG>{2, 0}, std::vector<LONG>{2, 1},
                                             std::vector<LONG>{3, 0}, std::vector<LONG>{3, 1}));
}

TEST_F(ChartPages, EachKindOfValuesShowsWhatTheDatabaseSays) {
    RDSection& top = sales.header(0);
    const auto shows = [&](const std::string& values) {
        sales.startAnew();
        EXPECT_EQ(shownValues(), values);
        sales.clear(top);
    };
    sales.query(
        "UPDATE Orders SET City = 'City H' WHERE City IS NULL; UPDATE Orders SET Amount = 60 + Id % 50");
    const std::string byRegionAndCity = expected("Region", "City", "sum(Amount)", "GROUP BY Region, City");
    addGroupChart(sales, top, bars, 2, {0, 0, 10000, 4500});
    shows(byRegionAndCity);

    addChart(sales, top,
             detailValues(sales, u"Orders.City", u"Orders.Amount",
                          {QVSummaryType::maximum, QVSummaryType::minimum}));
    shows(sales.query(
        "SELECT City || ': Max of Amount : ' || printf('%g', max(Amount)) FROM Orders GROUP BY City "
        "UNION SELECT City || ': Min of Amount : ' || printf('%g', min(Amount)) FROM Orders GROUP BY City"));

    RDCrossTabObject& crossTab =
        designs::addCrossTab(sales, sales.footer(0), {u"Orders.Region"}, {u"Orders.City"});
    addChart(sales, top,
             std::make_unique<RDCrossTabValueGridDefinition>(sales.report(), &crossTab, 0,
                                                             ValueGridLayout::rowsByColumns, true),
             bars, {0, 0, 10000, 4500});
    EXPECT_EQ(firstChart().getStyle()->title(ChartTitle::title).text, u"Sum of Amount / Region & City");
    shows(byRegionAndCity);

    sales.select(u"{Orders.Id} <= 4");
    auto records = detailValues(sales, {});
    records->setConditionFormula(&sales.field(u"Orders.Region"));
    addChart(sales, top, std::move(records));
    shows(expected("Region", "'Amount'", "Amount", "WHERE Id <= 4"));
}

TEST_F(ChartPages, ChartsOfGroupsAndSubreportsShowTheirOwnRecordsAlsoFromSavedData) {
    sales.query(
        "UPDATE Orders SET City = 'City H' WHERE City IS NULL; UPDATE Orders SET Amount = 60 + Id % 50");
    addGroupChart(sales, sales.header(1));
    addChart(sales, sales.footer(1), detailValues(sales, u"Orders.City"), pie);
    const PageDesigner subreport = sales.addSubreportOfOrders(sales.footer(0), defaultRect);
    addChart(subreport, subreport.header(0), detailValues(subreport, u"Orders.Region"));
    std::string all;
    for (const std::string region : {"East", "North", "South", "West"}) {
        const std::string cities = expected("City", "'Sum of Amount'", "sum(Amount)",
                                            "WHERE Region = '" + region + "' GROUP BY City");
        all += cities + cities;
    }
    all += sumsOfRegions();
    EXPECT_EQ(shownValues(), all);

    // Saves a wrong value for the chart. Reopening the report computes the right value again from the saved
    // records.
    RecordCursor cursor(sales.data().runToEnd());
    ASSERT_EQ(cursor.seek({}), errors::none);
    BoundInstance bound;
    ASSERT_EQ(bindInstance(cursor, firstChart(), bound), errors::none);
    bound.grid->addValue(0, 0, 0, 1000);
    sales.data().saveWithData();
    sales.data().takeDatabaseAway();
    ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
    EXPECT_EQ(shownValues(), all);

    const std::string pdf = sales.writePdf();
    for (const char* words : {"Sum of Amount / City", "For North", "City H", "South"})
        EXPECT_THAT(textOfPdf(pdf), HasSubstr(words));
    EXPECT_EQ(runShell("pdfimages -list " + pdf + " | tail -n +3"), "");
}

TEST_F(ChartPages, ADrillDownAndItsReportShowEachItsOwnValues) {
    sales.query("DELETE FROM Orders WHERE Id > 8");
    sales.addField(sales.addFormula(u"Count", u"WhilePrintingRecords; NumberVar n := n + 1"), sales.details(),
                   {0, 0, 1000, 240});
    sales.addFormula(u"Next", u"WhilePrintingRecords; NumberVar n; n + Sgn({Orders.Id})");
    addChart(sales, sales.footer(1), detailValues(sales, u"Orders.Region"));
    addChart(sales, sales.footer(1),
             detailValues(sales, u"Orders.Region", u"@Next", {QVSummaryType::maximum}), bars,
             {0, 4500, 7200, 9000});
    std::vector<PagePtr> pages;
    for (DWORD number = 1; pages.empty() || !pages.back()->isLastPage(); ++number)
        pages.push_back(sales.page(number));
    const auto valuesOfReport = [&] {
        std::string all;
        for (const PagePtr& page : pages) all += valuesOn(*page);
        return all;
    };
    const std::string before = valuesOfReport();
    EXPECT_THAT(before, HasSubstr("South: Max of Next : 5"));
    {
        const DrillDown south(sales.data().parameters(), 2);
        // The formula's variable begins at 0 in the drill-down, too.
        EXPECT_EQ(valuesOn(*south.page(1)),
                  expected("Region", "'Sum of Amount'", "sum(Amount)", "WHERE Region = 'South'") +
                      "South: Max of Next : 1\n");
        EXPECT_EQ(valuesOfReport(), before);
    }
    EXPECT_EQ(valuesOfReport(), before);
}

TEST_F(ChartPages, TheChartOfTheOthersGroupNamesNoGroupInItsSubtitle) {
    addChart(sales, sales.footer(1), detailValues(sales, u"Orders.City"));
    ASSERT_TRUE(sales.report().groupSort().set(
        0, std::make_unique<RDSortField>(&sales.total(1), QVSortDirection::descending)));
    RDGroupAreaPair& group = *sales.report().getGroupAreaPair(0);
    RDGroupOptions options = group.groupOptions();
    options.setTopOrBottomN(1, false, 0);
    group.setGroupOptions(options);
    int drawn = 0;
    forEachChart([&](Chart& chart) { drawn += inkBox(*pictureOf(chart)).width() > 0; });
    EXPECT_EQ(drawn, 2);
    EXPECT_THAT(textOfPdf(sales.writePdf()), testing::Not(HasSubstr("For ")));
}

TEST_F(ChartPages, AChartInAFooterSeesVariablesAsTheyWereWhenItsGroupBegan) {
    sales.query("DELETE FROM Orders WHERE Id > 8");
    sales.addField(sales.addFormula(u"Count", u"WhilePrintingRecords; NumberVar n := n + 1"), sales.details(),
                   {0, 0, 1000, 240});
    sales.addFormula(u"Next", u"WhilePrintingRecords; NumberVar n; n + Sgn({Orders.Id})");
    addChart(sales, sales.footer(1),
             detailValues(sales, u"Orders.Region", u"@Next", {QVSummaryType::maximum}));
    EXPECT_EQ(
        shownValues(),
        "East: Max of Next : 1\nNorth: Max of Next : 3\nSouth: Max of Next : 5\nWest: Max of Next : 7\n");
}

TEST_F(ChartPages, FollowChangesOfTheReportAndOfTheirRules) {
    addGroupChart(sales, sales.header(0));
    EXPECT_EQ(shownValues(), sumsOfRegions());
    sales.select(u"{Orders.Id} > 100");
    sales.startAnew();
    EXPECT_EQ(shownValues(),
              expected("Region", "'Sum of Amount'", "sum(Amount)", "WHERE Id > 100 GROUP BY Region"));

    RDGroupAreaPair& regions = *sales.report().getGroupAreaPair(0);
    RDGroupOptions best = regions.groupOptions();
    best.setTopOrBottomN(1, true, 0);
    sales.report().groupSort().set(
        0, std::make_unique<RDSortField>(&sales.total(1), QVSortDirection::descending));
    regions.setGroupOptions(best);
    sales.startAnew();
    EXPECT_EQ(shownValues(), "West: Sum of Amount : 3167\n");
    sales.report().changeGroupSort([&] { sales.report().groupSort().remove(0); });

    // Highlights the last of thirty groups, although only 17 groups have different colours.
    sales.clear(sales.header(0));
    RDFieldDefinition& lot = sales.addFormula(u"Lot", u"ToText({Orders.Id} Mod 30, '00')");
    RDChartObject& chart = addChart(sales, sales.header(0), detailValues(sales, u"@Lot"));
    constexpr COLORREF red = rgb(255, 0, 0);
    for (const CString& name : {CString(u"29"), CString(u"none")}) {
        highlight(chart, lot, name, red);
        sales.startAnew();
        EXPECT_EQ(areaOf(*firstPicture(), red) > 200, name == u"29");
    }
}

TEST_F(ChartPages, StayEmptyWithoutValuesAndLeaveTheRestOfThePageWhole) {
    sales.addText(u"Beside", sales.header(0), {7300, 0, 9000, 240});
    const auto isEmpty = [&] {
        sales.startAnew();
        EXPECT_EQ(inkBox(*firstPicture()), RECT());
        EXPECT_THAT(textOfPdf(sales.writePdf()), HasSubstr("Beside"));
        sales.report().deleteObject(firstChart(), false);
    };
    addChart(sales, sales.details(), detailValues(sales, u"Orders.City"), bars, {0, 0, 900, 300});
    isEmpty();
    addChart(sales, sales.header(0), std::make_unique<RDCrossTabValueGridDefinition>(sales.report()));
    isEmpty();
    addGroupChart(sales, sales.header(0));
    sales.select(u"{Orders.Id} < 0");
    isEmpty();
}

TEST_F(ChartPages, ShowAllOfTheirValuesOrFail) {
    // Replaces the orders by `count` others, of which the last is by far the largest.
    const auto fill = [&](const std::string& count) {
        sales.query(
            "DELETE FROM Orders; WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < " +
            count + ") INSERT INTO Orders (Id, Amount) SELECT i, iif(i = " + count + ", 8000, 10) FROM n");
        sales.data().document->discardAllSavedData();
        sales.startAnew();
    };
    const ChartType risers{ChartFamily::riser3D, 50};
    addChart(sales, sales.header(0), detailValues(sales, {}), risers);
    fill("6000");
    EXPECT_THAT(textOfPdf(sales.writePdf()), HasSubstr("8,000"));

    const auto expectFailure = [&](ChartType type, std::initializer_list<QVSummaryType> series,
                                   const std::string& count, const char* limit) {
        sales.clear(sales.header(0));
        addChart(sales, sales.header(0), detailValues(sales, {}, u"Orders.Amount", series), type);
        fill(count);
        EXPECT_THAT([&] { sales.page(1); }, testing::ThrowsMessage<std::runtime_error>(HasSubstr(limit)));
    };
    using enum QVSummaryType;
    expectFailure(risers, {sum, maximum, minimum, average}, "25001", "more than 100000 values");
    expectFailure(bars, {sum}, "32768", "exceeds its limit, 32767");
}

TEST(ChartFiles, AreOpenedPrintedAndSavedWhereTheEngineIsNotInstalled) {
    if (hasCommonModules()) GTEST_SKIP();
    const auto install = [](const CString& folder) {
        unloadChartEngine();
        setCurrentInstanceFolder(folder);
    };
    const TempFolder elsewhere;
    const auto printed = [&](bool hasEngine, const std::string& from, const std::string& to) {
        PagedSales<> sales(20, 1);
        if (!hasEngine) {
            install(elsewhere.text(""));
            EXPECT_FALSE(loadChartEngine());
            setCurrentInstanceFolder({});
        }
        if (from.empty()) {
            sales.addText(u"Beside", sales.header(0), {7300, 0, 9000, 240});
            addGroupChart(sales, sales.header(0), pie);
        } else {
            std::filesystem::copy(elsewhere.path(from), sales.data().folder.path(from));
            sales.reopen(from);
        }
        const std::string text = textOfPdf(sales.writePdf());
        sales.data().saveWithData(to);
        std::filesystem::copy(sales.data().folder.path(to), elsewhere.path(to));
        return text;
    };
    const std::string whole = printed(true, "", "first.rpt");
    EXPECT_THAT(whole, HasSubstr("North"));
    EXPECT_THAT(printed(false, "first.rpt", "second.rpt"),
                testing::AllOf(HasSubstr("Beside"), testing::Not(HasSubstr("North"))));
    install({});
    EXPECT_EQ(printed(true, "second.rpt", "third.rpt"), whole);
}

TEST_F(ChartPages, RecordsWithoutADateStandNowhereOnAnAxisOfDates) {
    // Every 29th order has no city, and therefore no date.
    sales.addFormula(u"Week", u"if {Orders.City} <> \"\" then Date(2024, 1, 1) + ({Orders.Id} Mod 9) * 7");
    addChart(sales, sales.header(0), detailValues(sales, u"@Week"), {ChartFamily::numericAxis, 114});
    sales.select(u"{Orders.Id} <= 60");
    const std::size_t withAll = hashOf(*firstPicture());
    sales.select(u"{Orders.Id} <= 60 and {Orders.Id} Mod 29 <> 0");
    sales.startAnew();
    EXPECT_EQ(hashOf(*firstPicture()), withAll);
}

// Set CHART_SHEETS to a folder to look at the charts: the test saves its PDF there.
TEST_F(ChartPages, EveryTypeComesBackFromTheReportsFileAndLooksLikeNoOther) {
    using enum ChartFamily;
    using enum QVSummaryType;
    sales.query("UPDATE Orders SET City = 'City H' WHERE City IS NULL");
    sales.addFormula(u"Lot", u"({Orders.Id} Mod 7) * 5 + 20");
    sales.addFormula(u"Week", u"Date(2024, 1, 1) + ({Orders.Id} Mod 9) * 7");
    sales.addFormula(u"End", u"{Orders.Day} + 40");
    const auto valuesFor = [&](ChartType type) {
        const auto ofCities = [&](std::initializer_list<QVSummaryType> operations) {
            return detailValues(sales, u"Orders.City", u"Orders.Amount", operations);
        };
        if (type.family == scatter) return ofCities({average, sum});
        if (type.family == bubble) return ofCities({average, sum, minimum});
        if (type == ChartType{stock, chart_subtype::highLow}) return ofCities({maximum, minimum});
        if (type.family == stock) return ofCities({maximum, minimum, average, median});
        if (type.family == numericAxis) return detailValues(sales, type.subtype < 113 ? u"@Lot" : u"@Week");
        if (type.family == gantt) {
            auto spans = detailValues(sales, {}, u"Orders.Day", {maximum});
            EXPECT_EQ(spans->addSummary({.field = &sales.field(u"@End"), .operation = maximum}),
                      errors::none);
            spans->setConditionFormula(&sales.field(u"Orders.City"));
            return spans;
        }
        auto values = ofCities({sum});
        if (!type.isSinglePie() && type.family != gauge)
            values->addGroupOptions({&sales.field(u"Orders.Region"), 0, QVSortDirection::ascending});
        return values;
    };
    sales.select(u"{Orders.Id} <= 60");
    std::vector<ChartType> types;
    for (LONG subtype = 0; subtype < 140; ++subtype) {
        const ChartType type{static_cast<ChartFamily>(subtype / 10), subtype};
        if (!findChartTypeRow(type)) continue;
        const auto place = static_cast<LONG>(types.size());
        const POINT corner{place % 2 * 5700, place / 2 * 3700};
        addChart(sales, sales.header(0), valuesFor(type), type,
                 {corner.x, corner.y, corner.x + 5600, corner.y + 3600});
        types.push_back(type);
    }
    const auto pictures = [&] {
        std::vector<std::size_t> hashes;
        forEachChart([&](Chart& chart) { hashes.push_back(hashOf(*pictureOf(chart))); });
        return hashes;
    };
    const std::vector<std::size_t> before = pictures();
    EXPECT_EQ(std::set(before.begin(), before.end()).size(), 44u);
    if (const char* folder = std::getenv("CHART_SHEETS")) {
        std::filesystem::copy(sales.writePdf(), std::string(folder) + "/types.pdf",
                              std::filesystem::copy_options::overwrite_existing);
    }

    sales.data().saveWithData();
    sales.data().takeDatabaseAway();
    ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
    for (std::size_t i = 0; RDAnalysisObject * chart : sales.report().grids().analysisObjects())
        EXPECT_EQ(asChart(chart)->getStyle()->adapterOnOwnGraph()->getChartType(), types.at(i++));
    EXPECT_EQ(pictures(), before);
}

TEST_F(ChartPages, AreNeverSplitAndBecomeLowerOnlyWhereNoPageHasRoom) {
    sales.setContentSize({9000, 4000});
    sales.addText(u"Title", sales.header(0), {0, 0, 3000, 300});
    sales.header(0).setHeight(3000);
    sales.addText(u"Title", sales.header(0), {0, 0, 1000, 240});
    sales.footer(0).ownOptions().keepTogether = false;
    addGroupChart(sales, sales.footer(0)).formatToChange().keepTogether = false;
    std::vector<std::pair<DWORD, LONG>> places;
    forEachChart([&](Chart& chart) {
        places.emplace_back(chart.getPageContent()->page()->pageNumber(), chart.getBounds().height());
    });
    EXPECT_EQ(places, (std::vector<std::pair<DWORD, LONG>>{{2, 4000}}));
}

TEST_F(ChartPages, AStyleSurvivesSavesWithOneGraphAndWithoutIt) {
    RDChartStyle wanted;
    wanted.type = {ChartFamily::bar, 4};
    wanted.isVertical = false;
    wanted.setBarSize(1);
    wanted.setMarkerSize(4);
    wanted.markerShape = ChartMarkerShape::diamond;
    wanted.groupGridlines = ChartGridlines::minor;
    wanted.dataAxis = {
        ChartGridlines::both, false, -5000, 25000, ChartNumberFormat::currencyThousands, true, 1, 6};
    wanted.data2Axis = {ChartGridlines::major, false, 1, 2, ChartNumberFormat::millions, false, 1, 3};
    wanted.seriesAxis = {ChartGridlines::minor, false, 3, 4, ChartNumberFormat::oneDecimal, true, 1, 2};
    wanted.legendPosition = ChartLegendPosition::bottom;
    wanted.legendLayout = PieLegendLayout::both;
    wanted.graphColor = ChartColourMode::blackAndWhite;
    wanted.dataPoint = ChartDataPoint::value;
    wanted.dataValueNumberFormat = ChartNumberFormat::twoDecimals;
    wanted.font(ChartFont::title).setFaceName(u"Courier New");
    wanted.font(ChartFont::groupTitle).lfItalic = 1;

    RDChartStyle& made = *addGroupChart(sales, sales.header(0), wanted.type).getStyle();
    made.copySettingsFrom(wanted);
    made.rebuildGraph(*firstChart().getValueGridDefinition());
    made.adapterOnOwnGraph()->readFonts(made);
    wanted.copySettingsFrom(made);
    made.title(ChartTitle::title).text = u"Percentage of all";
    made.title(ChartTitle::footnote) = {u"Percentage of some", false};
    made.labelTexts[u"East"] = u"Orient";
    highlight(firstChart(), sales.field(u"Orders.Region"), u"West", rgb(255, 0, 0));
    const std::size_t before = hashOf(*firstPicture());

    for (const bool isDamaged : {false, false, true}) {
        sales.data().saveWithData();
        ASSERT_EQ(graphStreams().size(), 1u);
        if (isDamaged) {
            CZOleStreamFile stream;
            IStorage& file = *sales.data().document->rootStorage();
            ASSERT_EQ(stream.openStream(file, graphStreams()[0], stgm::write | stgm::shareExclusive),
                      errors::none);
            ASSERT_EQ(stream.write("rubbish", 7), errors::none);
            ASSERT_EQ(stream.close(), errors::none);
            ASSERT_EQ(file.Commit(0), S_OK);
        }
        ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
        const RDChartStyle& style = *firstChart().getStyle();
        EXPECT_EQ(style.type, wanted.type);
        EXPECT_TRUE(static_cast<const ChartCommonSettings&>(style) ==
                    static_cast<ChartCommonSettings&>(wanted));
        EXPECT_TRUE(static_cast<const ChartTypeSettings&>(style) == static_cast<ChartTypeSettings&>(wanted));
        EXPECT_EQ(style.title(ChartTitle::title).text, u"Percentage of all");
        EXPECT_FALSE(style.title(ChartTitle::footnote).isByDefault);
        EXPECT_EQ(hashOf(*firstPicture()), before);
    }
    EXPECT_THAT(textOfPdf(sales.writePdf()), testing::AllOf(HasSubstr("$25K"), HasSubstr("Orient")));
}

TEST_F(ChartPages, TheStyleAndRangeOfAGroupsChartAreSaved) {
    RDChartObject& chart = addGroupChart(sales, sales.header(1));
    RecordCursor cursor(sales.data().runToEnd());
    ASSERT_EQ(cursor.seek({}), errors::none);
    BoundInstance bound;
    ASSERT_EQ(bindInstance(cursor, chart, bound), errors::none);
    auto& east = static_cast<DSChartInstance&>(*bound.instance.get());
    const CountedPtr<RDChartStyle> own(new RDChartStyle(sales.report()));
    own->type = {ChartFamily::line, 13};
    own->rebuildGraph(*chart.getValueGridDefinition());
    east.setChartStyle(*own);
    east.setRange({0, -2, 5, 1});
    EXPECT_EQ(east.getRange(), (ChartDataRange{0, 0, 0, 3}));
    east.setRange({0, 6, 0, 9});
    sales.data().saveWithData();

    TslvStream stream = memoryStream();
    stream.setDocument(sales.data().document.get());
    ASSERT_EQ(east.save(stream), errors::none);
    ASSERT_EQ(stream.rewind(), errors::none);
    DSChartInstance loaded;
    ASSERT_EQ(loaded.load(stream), errors::none) << lastErrorChain();
    EXPECT_EQ(loaded.getSubtitle(), u"For East");
    EXPECT_EQ(loaded.getRange(), (ChartDataRange{0, 4, 0, 7}));
    EXPECT_EQ(loaded.getStyle()->adapterOnOwnGraph()->getChartType(), own->type);
    EXPECT_EQ(chart.getStyle()->type, bars);
}

TEST_F(ChartPages, OneOfTheOldestFilesKeepsItsTypeAndTitlesWithoutItsGraph) {
    for (const WORD typeCode : {WORD{41}, WORD{7}}) {
        const OldObject old("RDDetailChartDefinition", [&](CArchive& out) {
            writeWords(out, {firstArchiveVersion});
            writeNumbers(out, {12});
            writeWords(out, {0, 0xFFFF, typeCode, 1});
            for (const double limit : {-2.5, 1e-15}) out.writeValue(limit);
            out.WriteObject(nullptr);
            for (const TextView title : {u"Old", u"Sub", u"Foot", u"Series", u"Groups", u"", u"Data", u""})
                out.writeString(title);
            writeWords(out, {firstArchiveVersion, 0});
            out.WriteObject(nullptr);
            writeNumbers(out, {0});
        });
        OldArchive archive([&](CArchive& out) {
            writeReportObjectPart(out);
            writeWords(out, {firstArchiveVersion, firstArchiveVersion});
            writeNumbers(out, {0, 0, 0, 0, 1000, 1000});
            writeWords(out, {firstArchiveVersion});
            out.WriteObject(&old);
            writeNumbers(out, {7200, 4500});
        });
        archive.in().m_pDocument = sales.data().document.get();
        auto read = std::make_unique<RDChartObject>();
        ASSERT_EQ(read->loadArchive(archive.in()), typeCode == 7 ? errors::notSupported : errors::none);
        if (typeCode == 7) continue;

        read->setContainerRef(std::make_unique<RDSectionContainerRef>(&sales.header(0)));
        RDChartObject& chart = sales.add(std::move(read), sales.header(0), defaultRect);
        static_cast<RDDetailValueGridDefinition*>(chart.getValueGridDefinition())
            ->setArchivedFields({&sales.field(u"Orders.Amount")}, &sales.field(u"Orders.Region"));
        ASSERT_EQ(chart.finishReading(), errors::none);
        RDChartStyle& style = *chart.getStyle();
        EXPECT_EQ(style.adapterOnOwnGraph()->getChartType(), (ChartType{ChartFamily::doughnut, 40}));
        EXPECT_EQ(std::pair(style.dataAxis.minimum, style.dataAxis.maximum), std::pair(-2.5, 0.0));
        EXPECT_EQ(style.title(ChartTitle::data).text, u"Data");
        EXPECT_EQ(shownValues(), sumsOfRegions());
    }
}

TEST_F(ChartPages, ASinglePieOfAnOlderFileHasASliceForEachSummary) {
    using enum QVSummaryType;
    // Uses the first columns, because a file refers to columns by number, and these have the same numbers
    // here.
    const auto written = detailValues(sales, u"Orders.Region", u"Orders.Id", {maximum, average});
    for (const ChartType type : {bars, pie}) {
        // The first record of an older file ends after the numbers of summaries and groups.
        TslvStream stream = memoryStream();
        stream.setDocument(sales.data().document.get());
        const RecordKind counts{.tag = RDDetailValueGridDefinition::firstTag, .width = LengthWidth::four};
        ASSERT_EQ(saveRecord(stream, counts,
                             [](RecordFields& record) {
                                 for (DWORD count : {2, 1}) record.int32(count);
                             }),
                  errors::none);
        for (WORD i = 0; i < 2; ++i) ASSERT_EQ(written->getSummaryField(i)->save(stream), errors::none);
        ASSERT_EQ(written->groupOptions().at(0)->saveRecord(stream), errors::none);
        ASSERT_EQ(saveMark(stream, counts.tag + 1), errors::none);
        ASSERT_EQ(stream.rewind(), errors::none);
        std::unique_ptr<RDValueGridDefinitionBase> read;
        ASSERT_EQ(RDValueGridDefinitionBase::createFromStream(stream, sales.report(), read), errors::none);

        sales.clear(sales.header(0));
        ASSERT_EQ(addChart(sales, sales.header(0), std::move(read), type).finishReading(), errors::none);
        sales.startAnew();
        const std::string shown = shownValues();
        EXPECT_EQ(std::ranges::count(shown, '\n'), type == pie ? 2 : 8) << shown;
    }
}

TEST(ChartFiles, TheGraphItselfComesBackAlsoUnderAKey) {
    const TempFolder settings;
    for (const std::string key : {"SectionKey = \"000102030405060708090a0b0c0d0e0f\"\n", ""}) {
        registry::setFile(settings.write(std::to_string(key.size()) + ".ini",
                                         "[" + narrow(registry::productKey) + "]\n" + key));
        PagedSales<> sales(20, 1);
        RDChartStyle& made = *addGroupChart(sales, sales.header(0)).getStyle();
        // Sizes of fonts are saved only in the graph, so the size shows whether the graph was loaded.
        made.font(ChartFont::title).lfHeight = -32;
        made.applyToGraph();
        ASSERT_TRUE(sales.data().document->doSaveCopy(sales.data().folder.text("sales.rpt"), true, 0));
        ASSERT_EQ(sales.reopen(), errors::none);
        EXPECT_EQ(sales.data().document->sectionKey() != nullptr, !key.empty());
        RDChartStyle& style = *asChart(sales.report().grids().analysisObjects().at(0))->getStyle();
        EXPECT_EQ(style.font(ChartFont::title).lfHeight, -32);
    }
}

TEST_F(ChartPages, TitlesByDefaultNameTheFields) {
    using enum QVSummaryType;
    const auto titlesOf = [&](RDChartObject& chart) {
        std::string titles;
        for (int which = 0; which < 6; ++which)
            titles += narrow(chart.getStyle()->title(static_cast<ChartTitle>(which)).text) + '|';
        return titles;
    };
    RDSection& top = sales.header(0);
    auto totals = detailValues(sales, u"Orders.City", u"Orders.Amount", {minimum, maximum});
    totals->summariesAsCategories = true;
    const std::pair<RDChartObject&, const char*> cases[] = {
        {addGroupChart(sales, top, bars, 2), "Sum of Amount / Region & City|||Region & City|Sum of Amount||"},
        {addGroupChart(sales, top, {ChartFamily::riser3D, 50}, 2),
         "Sum of Amount / Region & City|||Region|Sum of Amount|City|"},
        {addGroupChart(sales, sales.header(1), pie), "Sum of Amount / City|For  Region||City|||"},
        {addChart(sales, top, detailValues(sales, {})), "Amount / records|||records|Amount||"},
        {addChart(sales, top, std::move(totals), pie), "Showing GrandTotals||||||"},
        {addChart(sales, top, detailValues(sales, u"Orders.City", u"Orders.Amount", {minimum, maximum, sum}),
                  {ChartFamily::bubble, 90}),
         "Bubble Chart||Bubble size based on Sum of Amount|Min of Amount|Max of Amount||"}};
    for (const auto& [chart, titles] : cases) EXPECT_EQ(titlesOf(chart), titles);
}

}  // namespace
}  // namespace varnock::charts
