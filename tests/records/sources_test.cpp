// Tests of reports with several data sources: for other parameter values, single groups, alerts and
// subreports. All of them are saved in the report's file.
#include "model/areas/area_pair.h"
#include "model/data/saved_record_file.h"
#include "model/grids/cross_tab_object.h"
#include "records/document/report_view.h"
#include "records/instances/instance_manager.h"
#include "records/source/performance_info.h"
#include "records/source/subreport_data.h"
#include "records/walked_records.h"
#include "support/shown_messages.h"

namespace varnock {
namespace {

void giveText(DSReportParametersRef& run, const char16_t* text) {
    run.parameters().ownSet()->values().front()->setSingleValue(text);
}

DSDataSourceBase& preparedSource(DSReportParametersRef& run) {
    DSDataSourceBase* source = nullptr;
    if (run.prepareDataSource(source)) throw std::runtime_error(lastErrorChain());
    return *source;
}

std::unique_ptr<DSReportParametersRef> drillInto(DSReportParametersRef& run,
                                                 std::initializer_list<LONG> path) {
    std::unique_ptr<DSReportParametersRef> made;
    if (run.createDrillDown(GroupPath(path), made)) throw std::runtime_error(lastErrorChain());
    return made;
}

RDReportAlert& addAlert(const ReportEditor& sales, const CString& name, const CString& condition) {
    const CountedPtr<RDReportAlert> alert = new RDReportAlert(&sales.report().alerts());
    RDFormulaFieldDefinition* formula = nullptr;
    EXPECT_EQ(sales.fields().createFormulaField(name, formula, FormulaKind::alertCondition), errors::none);
    formula->setFormulaText(condition, QVFormulaSyntax::varnock);
    alert->setName(name);
    alert->setEnabled(true);
    alert->setConditionFormula(formula);
    EXPECT_EQ(formula->compile(), errors::none);
    EXPECT_TRUE(sales.report().alerts().add(alert.get()));
    sales.report().setModified();
    return *alert;
}

// A view of a report whose objects all get their data without pages.
class PagelessView final : public ReportView {
public:
    explicit PagelessView(DSReportParametersRef& run) : run_(run) {}
    DSReportParameters& parameters() const override { return run_.parameters(); }
    ErrorNumber findFirstPage(DSDataSourceBase&, ReadPosition&) override { return errors::none; }
    bool knowsLastPage(const DSDataSourceBase&) const override { return false; }
    ErrorNumber formatToEnd(DSDataSourceBase&) override { return errors::notSupported; }

private:
    DSReportParametersRef& run_;
};

TEST(Parameters, EachSetOfValuesHasItsOwnRecords) {
    SalesReport sales(1500);
    sales.sortBy(u"Orders.Id");
    sales.addParameter(u"Where", ValueType::string);
    sales.select(u"{Orders.Region} = {?Where}");
    RDFieldDefinition& echo = sales.show(sales.addFormula(u"Echo", u"{?Where} + '!'"), sales.details());

    DSDataSourceBase* source = nullptr;
    EXPECT_EQ(sales.parameters().prepareDataSource(source), errors::userCancelled);

    giveText(sales.parameters(), u"West");
    const auto other = DSReportParametersRef::createCopy(sales.parameters().parameters());
    giveText(*other, u"East");
    RecordCursor west(sales.run());
    RecordCursor east(preparedSource(*other));
    ASSERT_EQ(west.seek({}), errors::none);
    ASSERT_EQ(east.seek({}), errors::none);
    while (!west.isAtEnd()) {
        ASSERT_EQ(shownRow(west, {&echo, &sales.field(u"Orders.Region")}), "West!|West\n");
        ASSERT_EQ(shownRow(east, {&echo, &sales.field(u"Orders.Region")}), "East!|East\n");
        ASSERT_EQ(west.next(), errors::none);
        ASSERT_EQ(east.next(), errors::none);
    }

    // Equal parameter values share one run. For other values, the database is read again, because the kept
    // records lack theirs.
    EXPECT_EQ(&sales.document->internSharedObject(
                  DSReportParametersRef::createCopy(sales.parameters().parameters())),
              &sales.parameters());
    giveText(sales.parameters(), u"North");
    EXPECT_TRUE(sameRows(walk(sales.runToEnd(), ordersWithTotals(sales)),
                         sales.query(ordersWithTotalsQuery("Region = 'North'"))));
    EXPECT_EQ(sales.document->dataSourceManager().dataSourceCount(), 2u);

    // Two values may select the same records and still need different runs, because formulas show the values.
    sales.report().setCaseInsensitiveCompare(StringComparison::ignoreCase);
    giveText(sales.parameters(), u"NORTH");
    EXPECT_TRUE(walk(sales.run(), {&echo}).starts_with("NORTH!\n"));
}

TEST(DrillDown, ShowsOneGroupAndFollowsIt) {
    SalesReport sales(1500);
    sales.sortBy(u"Orders.Id");
    const ShownFields fields{&sales.field(u"Orders.Id"), &sales.total(2)};
    const auto expected = [&](const std::string& where) {
        return sales.query("SELECT " + money("Id") + ", " + money("sum(Amount) OVER (PARTITION BY City)") +
                           " FROM Orders WHERE " + where + " ORDER BY City, Id;");
    };
    const auto north = drillInto(sales.parameters(), {1});
    const auto city = drillInto(*north, {1, 2});
    EXPECT_TRUE(sameRows(walk(preparedSource(*north), fields), expected("Region = 'North'")));
    EXPECT_TRUE(
        sameRows(walk(preparedSource(*city), fields), expected("Region = 'North' AND City = 'City B'")));
    EXPECT_EQ(preparedSource(*city).getGroupPathText(GroupPath(std::array{1, 2})),
              u"/Orders.Region[North]/Orders.City[City B]");

    std::string marks;
    walk(preparedSource(*city), fields,
         [&](RecordCursor& cursor) { return (marks += shownMarks(cursor)).empty(); });
    std::erase(marks, ' ');
    EXPECT_EQ(marks, "<2>2");

    sales.select(u"{Orders.Id} > 400");
    EXPECT_TRUE(sameRows(walk(preparedSource(*north), fields), expected("Region = 'North' AND Id > 400")));

    std::unique_ptr<DSReportParametersRef> nowhere;
    EXPECT_NE(north->createDrillDown(GroupPath(std::array{9}), nowhere), errors::none);
}

TEST(DrillDown, TakesTheValueOfAParameterWhenTheReportBeginsToUseIt) {
    SalesReport sales(30);
    RDPromptingVarFieldDefinition& parameter = sales.addParameter(u"Mark", ValueType::string);
    RDFormulaFieldDefinition& mark = sales.addFormula(u"Mark", u"'none'");
    sales.show(mark, sales.details());
    const auto shown = [&] { return walk(preparedSource(*drillInto(sales.parameters(), {1})), {&mark}); };
    sales.parameters().parameters().ownSet()->valueOf(parameter).setSingleValue(u"old");
    ASSERT_TRUE(shown().starts_with("none\n"));
    sales.report().setFormulaText(mark, u"{?Mark}", QVFormulaSyntax::varnock);
    giveText(sales.parameters(), u"new");
    EXPECT_TRUE(shown().starts_with("new\n"));
}

TEST(DrillDown, ReadsItsOwnRecordsWhereTheServerHasGrouped) {
    SalesReport sales(1500);
    while (!sales.details().objects().empty())
        sales.report().deleteObject(*sales.details().objects().back(), false);
    sales.show(u"Orders.Id");
    sales.sortBy(u"Orders.Id");
    sales.report().toggleAreaHideForDrillDown(*sales.details().area());
    sales.report().setGroupingOnServer(true);

    const std::string totals = sales.query("SELECT " + money("sum(Amount)") + ", " +
                                           money("sum(sum(Amount)) OVER (PARTITION BY Region)") +
                                           " FROM Orders GROUP BY Region, City ORDER BY Region, City;");
    EXPECT_TRUE(sameRows(walk(sales.run(), {&sales.total(2), &sales.total(1)}, lastOfGroups(2)), totals));
    EXPECT_EQ(sales.run().getSavedRecordCount(), 32u);

    const auto shown = [&](DSReportParametersRef& city) {
        EXPECT_TRUE(preparedSource(city).isDrillDownRoot());
        return walk(preparedSource(city), {&sales.field(u"Orders.Id"), &sales.total(0)});
    };
    const auto expected = [&](const std::string& where) {
        return sales.query("SELECT " + money("Id") + ", " + money("(SELECT sum(Amount) FROM Orders)") +
                           " FROM Orders WHERE " + where + " ORDER BY Id;");
    };
    EXPECT_TRUE(sameRows(shown(*drillInto(sales.parameters(), {1, 0})),
                         expected("Region = 'North' AND City IS NULL")));
    DSReportParametersRef& city = sales.document->internSharedObject(drillInto(sales.parameters(), {1, 2}));
    EXPECT_TRUE(sameRows(shown(city), expected("Region = 'North' AND City = 'City B'")));

    // After the regions are sorted in descending order, the path {1, 2} leads to a city in the South instead
    // of the North.
    RDGroupAreaPair& regions = *sales.report().getGroupAreaPair(0);
    RDGroupOptions options = regions.groupOptions();
    options.setSortDirection(QVSortDirection::descending);
    regions.setGroupOptions(options);
    sales.report().setModified();
    const std::string south = expected("Region = 'South' AND City = 'City B'");
    EXPECT_TRUE(sameRows(shown(city), south));

    sales.saveWithData();
    sales.takeDatabaseAway();
    ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
    EXPECT_TRUE(sameRows(shown(*drillInto(sales.parameters(), {1, 2})), south));
}

TEST(DrillDown, HasRecordsAfterEachNewSelectionWhereTheServerHasGrouped) {
    SalesReport sales(1500);
    sales.report().toggleAreaHideForDrillDown(*sales.details().area());
    sales.report().setGroupingOnServer(true);
    for (const CString limit : {u"400", u"500", u"600"}) {
        sales.select(u"{Orders.Id} > " + limit);
        sales.runToEnd();
        EXPECT_TRUE(sameRows(
            walk(preparedSource(*drillInto(sales.parameters(), {1, 2})), {&sales.field(u"Orders.Amount")}),
            sales.query("SELECT " + money("Amount") +
                        " FROM Orders WHERE Region = 'North' AND City = 'City B' AND Id > " + toUtf8(limit) +
                        " ORDER BY Id;")));
    }
}

TEST(DrillDown, FollowsTablesThatMoveWhereTheServerHasGrouped) {
    SalesReport sales(1500);
    sales.report().toggleAreaHideForDrillDown(*sales.details().area());
    sales.report().setGroupingOnServer(true);
    DSReportParametersRef& city = sales.document->internSharedObject(drillInto(sales.parameters(), {1, 2}));
    ASSERT_EQ(preparedSource(city).startBackgroundProcessing(), errors::none);

    runSqlite(sales.folder.path("other.db"), SalesReport<>::ordersScript(300));
    DataSourceManager& manager = sales.document->dataSourceManager();
    manager.beginTableChange();
    ASSERT_EQ(sales.report().setTableLocation(0, sales.folder.text("other.db"), {}, {}), errors::none)
        << lastErrorChain();
    manager.endTableChange();
    const auto totals = [&] {
        return walk(sales.runToEnd(), {&sales.total(2), &sales.total(1)}, lastOfGroups(2));
    };
    const std::string moved = totals();
    // Saves while the records of the drill-down are still those of the former file.
    sales.saveWithData();

    EXPECT_TRUE(
        sameRows(walk(preparedSource(city), {&sales.field(u"Orders.Id")}),
                 runSqlite(sales.folder.path("other.db"),
                           "SELECT " + money("Id") +
                               " FROM Orders WHERE Region = 'North' AND City = 'City B' ORDER BY Id;")));
    std::filesystem::remove(sales.folder.path("other.db"));
    ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
    EXPECT_TRUE(sameRows(totals(), moved));
}

TEST(DrillDown, FollowsTheTotalThatOrdersTheGroupsWhereTheServerHasGrouped) {
    SalesReport sales(30, 0);
    sales.query("UPDATE Orders SET Region = Id % 3, Amount = CASE Id WHEN 1 THEN 100 ELSE 10 + Id % 3 END;");
    sales.report().addGroup(sales.field(u"Orders.Region"));
    auto& total = static_cast<RDSummaryFieldDefinition&>(sales.show(sales.total(1), sales.footer(1)));
    sales.report().groupSort().set(0, std::make_unique<RDSortField>(&total, QVSortDirection::descending));
    sales.report().toggleAreaHideForDrillDown(*sales.details().area());
    sales.report().setGroupingOnServer(true);
    DSReportParametersRef& first = sales.document->internSharedObject(drillInto(sales.parameters(), {0}));
    for (const auto& [operation, region] :
         {std::pair(QVSummaryType::sum, "1\n"), {QVSummaryType::minimum, "2\n"}}) {
        SummarySettings settings = total.settings();
        settings.operation = operation;
        total.change(settings);
        sales.report().setModified();
        EXPECT_EQ(walk(preparedSource(first), {&sales.field(u"Orders.Region")}, lastOfGroups(1)), region);
    }
}

TEST(DrillDown, IntoTheOthersOfTopGroupsFindsTheNullsAmongThem) {
    SalesReport sales(1500, 0);
    while (!sales.details().objects().empty())
        sales.report().deleteObject(*sales.details().objects().back(), false);
    sales.show(u"Orders.Id");
    sales.report().addGroup(sales.field(u"Orders.City"));
    sales.report().groupSort().set(0,
                                   std::make_unique<RDSortField>(&sales.show(sales.total(1), sales.footer(1)),
                                                                 QVSortDirection::descending));
    RDGroupAreaPair& cities = *sales.report().getGroupAreaPair(0);
    RDGroupOptions options = cities.groupOptions();
    options.setTopOrBottomN(2, false, 0);
    cities.setGroupOptions(options);
    sales.report().toggleAreaHideForDrillDown(*sales.details().area());
    sales.report().setGroupingOnServer(true);

    const auto others = drillInto(sales.parameters(), {2});
    EXPECT_TRUE(preparedSource(*others).isDrillDownRoot());
    const std::string where =
        " FROM Orders WHERE ifnull(City, '') NOT IN (SELECT City FROM Orders GROUP BY 1 "
        "ORDER BY sum(Amount) DESC LIMIT 2);";
    EXPECT_EQ(std::to_string(
                  std::ranges::count(walk(preparedSource(*others), {&sales.field(u"Orders.Id")}), '\n')) +
                  "\n",
              sales.query("SELECT count(*)" + where));
    EXPECT_EQ(walk(preparedSource(*others), {&sales.total(1)}, lastOfGroups(1)),
              sales.query("SELECT " + money("sum(Amount)") + where));
}

TEST(Alerts, CountTheirRecordsAndGroupsAndSelectThem) {
    SalesReport sales(1500);
    sales.sortBy(u"Orders.Id");
    RDReportAlert& large = addAlert(sales, u"Large", u"{Orders.Amount} > 240");
    RDReportAlert& rich = addAlert(sales, u"Rich", u"Sum({Orders.Amount}, {Orders.City}) > 6000");
    sales.runToEnd();
    const auto counts = [&](const RDReportAlert& first, const RDReportAlert& second) {
        return std::to_string(sales.run().getAlertInstanceCount(first, true)) + "\n" +
               std::to_string(sales.run().getAlertInstanceCount(second, true)) + "\n";
    };
    const std::string expected = sales.query(
        "SELECT count(*) FROM Orders WHERE Amount > 240;"
        "SELECT count(*) FROM (SELECT sum(Amount) s FROM Orders GROUP BY Region, City) WHERE s > 6000;");
    EXPECT_EQ(counts(large, rich), expected);
    {
        const auto selected = DSReportParametersRef::createCopy(sales.parameters().parameters());
        selected->parameters().ownSet()->addSelectedAlert(large);
        EXPECT_TRUE(sameRows(walk(preparedSource(*selected), ordersWithTotals(sales)),
                             sales.query(ordersWithTotalsQuery("Amount > 240"))));
    }

    sales.saveWithData();
    sales.takeDatabaseAway();
    ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
    EXPECT_EQ(counts(*sales.report().alerts().find(u"Large"), *sales.report().alerts().find(u"Rich")),
              expected);
}

TEST(Alerts, OfGroupsAskTheFirstRecordThatTheGroupSelectionKeeps) {
    SalesReport sales(1500);
    sales.select(u"{Orders.City} = 'City D' and {Orders.Region} > 'East'", SpecialFormula::groupSelection);
    RDReportAlert& report = addAlert(sales, u"Report", u"Sum({Orders.Amount}) > 0");
    RDReportAlert& region = addAlert(sales, u"Region", u"Sum({Orders.Amount}, {Orders.Region}) > 0");
    const DSDataSourceBase& source = sales.runToEnd();
    EXPECT_EQ(source.getAlertInstanceCount(report, false), 1u);
    EXPECT_EQ(source.getAlertInstanceCount(region, false), 3u);
    sales.select(u"", SpecialFormula::groupSelection);
    EXPECT_EQ(sales.runToEnd().getAlertInstanceCount(region, false), 4u);
}

TEST(Alerts, SelectAmongTheRecordsThatTheReportShowsNow) {
    SalesReport sales(500);
    sales.sortBy(u"Orders.Id");
    RDReportAlert& large = addAlert(sales, u"Large", u"{Orders.Amount} > 200");
    const auto selected = DSReportParametersRef::createCopy(sales.parameters().parameters());
    selected->parameters().ownSet()->addSelectedAlert(large);
    for (const bool runsFirst : {false, true}) {
        for (const auto& [selection, where] :
             {std::pair(u"", "1"),
              {u"{Orders.Id} > 100", "Id > 100"},
              {u"{Orders.Id} > 100 and {Orders.Id} < 300", "Id BETWEEN 101 AND 299"}}) {
            sales.select(selection);
            if (runsFirst) sales.runToEnd();
            EXPECT_TRUE(
                sameRows(walk(preparedSource(*selected), ordersWithTotals(sales)),
                         sales.query(ordersWithTotalsQuery("Amount > 200 AND " + std::string(where)))))
                << where << runsFirst;
        }
    }
}

TEST(SavedData, IsShownAgainWithoutTheDatabase) {
    SalesReport sales(3000);
    sales.addParameter(u"Where", ValueType::string);
    sales.select(u"{Orders.Region} <> {?Where}");
    sales.show(u"Orders.Note");
    sales.show(sales.addFormula(u"Title", u"'Without ' + {?Where}"), sales.footer(0));
    giveText(sales.parameters(), u"West");
    sales.runToEnd();
    sales.sortBy(u"Orders.Id", QVSortDirection::descending);
    sales.select(u"{Orders.Region} <> {?Where} and {Orders.Id} > 100");
    const auto everything = [&] {
        return walk(sales.run(), ordersWithTotals(sales)) +
               walk(sales.run(), {&sales.field(u"Orders.Note"), &sales.field(u"@Title")});
    };
    const std::string rows = everything();
    EXPECT_TRUE(rows.starts_with(
        sales.query(ordersWithTotalsQuery("Region <> 'West' AND Id > 100", "Region, City, Id DESC"))));
    const std::string narrower =
        sales.query(ordersWithTotalsQuery("Region = 'East' AND Id > 100", "Region, City, Id DESC"));

    sales.saveWithData();
    sales.takeDatabaseAway();
    EXPECT_TRUE(sameRows(everything(), rows));
    // Saves the reopened report first without having read its data, and then after reading it.
    for (const bool reads : {false, true, true}) {
        ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
        EXPECT_TRUE(sales.document->hasSavedData());
        if (reads) {
            EXPECT_TRUE(sameRows(everything(), rows));
        }
        sales.saveWithData();
    }
    sales.select(u"{Orders.Region} <> {?Where} and {Orders.Region} = 'East' and {Orders.Id} > 100");
    EXPECT_TRUE(sameRows(walk(sales.run(), ordersWithTotals(sales)), narrower));

    // The data is saved even if the report hasn't run since its last change.
    sales.select(u"{Orders.Region} <> {?Where} and {Orders.Id} > 100 and {Orders.Region} = 'East'");
    sales.saveWithData();
    ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
    EXPECT_TRUE(sameRows(walk(sales.run(), ordersWithTotals(sales)), narrower));

    // A save without data removes the data from the file, but not from the open report.
    sales.document->setSaveDataWithReport(false);
    ASSERT_TRUE(sales.document->doSaveCopy(sales.folder.text("sales.rpt"), true, 0));
    EXPECT_TRUE(sameRows(walk(sales.run(), ordersWithTotals(sales)), narrower));
    ASSERT_EQ(sales.reopen(), errors::none);
    EXPECT_FALSE(sales.document->hasSavedData());
}

TEST(SavedData, LacksRecordsThatWereSelectedWithAnotherComparisonOfTexts) {
    SalesReport sales(100);
    sales.select(u"{Orders.City} = 'city a'");
    sales.report().setCaseInsensitiveCompare(StringComparison::exact);
    EXPECT_EQ(walk(sales.run(), {&sales.field(u"Orders.City")}), "");
    sales.report().setCaseInsensitiveCompare(StringComparison::ignoreCase);
    sales.saveWithData();
    ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
    EXPECT_NE(walk(sales.run(), {&sales.field(u"Orders.City")}), "");
}

TEST(SavedData, DamagedGivesAnErrorOrASoundResult) {
    const ShownMessages unseen;
    SalesReport sales(300);
    sales.show(sales.addFormula(u"Title", u"'Sales'"), sales.footer(0));
    sales.runToEnd();
    sales.saveWithData();
    const std::string sound = sales.folder.read("sales.rpt");
    for (std::size_t place = 512; place < sound.size(); place += sound.size() / 97) {
        std::string damaged = sound;
        damaged[place] = static_cast<char>(damaged[place] ^ 0x55);
        sales.handle.set(nullptr);
        sales.document.reset();
        sales.folder.write("damaged.rpt", damaged);
        DSDataSourceBase* source = nullptr;
        if (sales.reopen("damaged.rpt") || sales.parameters().prepareDataSource(source)) continue;
        // Skips files in which the damage has renamed a column.
        const TextView columns[] = {u"Orders.Id", u"Orders.Region", u"Orders.City", u"Orders.Amount"};
        if (std::ranges::any_of(columns, [&](TextView name) {
                RDFieldDefinition* column = nullptr;
                return sales.fields().findFieldByFormulaName(name, column) != errors::none;
            }))
            continue;
        const std::string rows = walk(*source, ordersWithTotals(sales));
        EXPECT_TRUE(rows.find("error") != std::string::npos || std::ranges::count(rows, '\n') == 300)
            << place;
    }
}

TEST(SavedData, OfTheOldestFilesIsReadInPlaceOfTheDatabase) {
    SalesReport sales(0, 1);
    // A record has a byte of presence bits, the id, the amount, and a byte for each character of region and
    // city.
    constexpr WORD recordSize = 1 + 8 + 8 + 11 + 21;
    std::string bytes;
    for (const auto& [id, region] : {std::pair(1.0, "West"), {2.0, "Ost"}, {3.0, "West"}}) {
        std::string record(recordSize, '\0');
        const double numbers[] = {id * 100, id * 1000};
        record[0] = 0x07;
        std::memcpy(&record[1], numbers, sizeof numbers);
        std::strcpy(&record[17], region);
        bytes += record;
    }
    auto file = std::make_unique<CZFile>();
    ASSERT_EQ(file->open(sales.folder.write("records", bytes), CFile::modeRead), errors::none);
    auto records = std::make_unique<SavedRecordFile>(0, recordSize);
    records->setFiles(std::move(file), nullptr);
    records->recordCount = 3;
    WORD bit = 0;
    for (const auto& [name, offset] :
         {std::pair(u"Orders.Id", 1), {u"Orders.Amount", 9}, {u"Orders.Region", 17}, {u"Orders.City", 28}}) {
        records->addDatabaseFieldItem(sales.field(name), bit++, offset);
    }
    ASSERT_EQ(sales.document->dataSourceManager().resetDataSetsWithLegacyRecords(std::move(records)),
              errors::none);
    sales.takeDatabaseAway();

    const auto rows = [&] {
        return walk(sales.runToEnd(),
                    {&sales.field(u"Orders.Region"), &sales.field(u"Orders.City"), &sales.total(1)});
    };
    EXPECT_EQ(rows(), "Ost||20.00\nWest||40.00\nWest||40.00\n");
    sales.saveWithData();
    ASSERT_EQ(sales.reopen(), errors::none);
    EXPECT_EQ(rows(), "Ost||20.00\nWest||40.00\nWest||40.00\n");
}

TEST(ObjectInstances, ExistOncePerGroupUntilTheirObjectOrDataIsDeleted) {
    SalesReport sales;
    RDSection& footer = sales.footer(1);
    RDCrossTabObject& crossTab =
        sales.report().insertObject(RDCrossTabObject::create(footer), footer, {0, 300, 3000, 900});
    DSObjectInstanceManager& instances = sales.document->dataSourceManager().getObjectInstanceManager();
    const auto visit = [&](DSDataSourceBase& source) {
        walk(source, {}, [&](RecordCursor& cursor) {
            EXPECT_NE(instances.getInstance(cursor, crossTab), nullptr);
            EXPECT_EQ(instances.getInstance(cursor, *footer.objects().front()), nullptr);
            return false;
        });
        return instances.instanceCount();
    };
    // A drill-down uses the same instances as the source that it belongs to.
    EXPECT_EQ(visit(preparedSource(*drillInto(sales.parameters(), {2}))), 1u);
    EXPECT_EQ(visit(sales.run()), 4u);
    sales.run().invalidate();
    EXPECT_EQ(instances.instanceCount(), 0u);
    EXPECT_EQ(visit(sales.run()), 4u);
    sales.report().deleteObject(crossTab, false);
    EXPECT_EQ(instances.instanceCount(), 0u);
}

TEST(Subreports, ShareVariablesWithTheSourceThatLinksThem) {
    SalesReport sales(3, 0);
    RDSubreportObject& object = sales.addSubreport(sales.details());
    const ReportEditor subreport(static_cast<DataDocument&>(*object.getSubreportDocument()));
    subreport.show(subreport.addFormula(u"Inner", u"Shared NumberVar n := n * 10"), subreport.footer(0));
    RDFieldDefinition& outer =
        sales.show(sales.addFormula(u"Outer", u"Shared NumberVar n := n + 1"), sales.details());
    EXPECT_EQ(walk(sales.run(), {&outer},
                   [&](RecordCursor& cursor) {
                       DSDataSourceBase* source = nullptr;
                       EXPECT_EQ(cursor.evaluateDependentFormulas(sales.details()), errors::none);
                       EXPECT_EQ(openSubreportSource(object, sales.parameters().parameters(), cursor, source),
                                 errors::none);
                       const SharedVariablesScope sharing(*source, cursor);
                       RecordCursor inner(*source);
                       EXPECT_EQ(inner.seekAndRestore({}, nullptr), errors::none);
                       EXPECT_EQ(inner.evaluateDependentFormulas(subreport.footer(0)), errors::none);
                       return true;
                   }),
              "1.00\n11.00\n111.00\n");
}

TEST(Subreports, HandLinkedAndGivenValuesToTheirCommands) {
    SalesReport sales(600, 1);
    RDSubreportObject& object = sales.addSubreport(sales.footer(1));
    const ReportEditor subreport(static_cast<DataDocument&>(*object.getSubreportDocument()));
    subreport.addTable(sales.folder.text("sales.db"), u"Orders");
    DBDatabaseDefinition& database = *DBDatabaseDefinition::of(subreport.report());
    QESourceDescription command;
    command.kind = QETableKind::command;
    command.alias = u"Found";
    command.commandText = u"SELECT Amount FROM Orders WHERE Region = {?Region} AND City = {?City}";
    ASSERT_EQ(database.addDescribedTable(database.getTable(0)->getConnection(), command), errors::none);
    const RDFieldDefinition& sum = subreport.show(subreport.total(0, u"Found.Amount"), subreport.footer(0));
    sales.report().subreports().setLink(*subreport.fields().findParameterFieldByName(u"Region"),
                                        &sales.field(u"Orders.Region"), nullptr, object, -1);

    for (const std::string city : {"City A", "City C"}) {
        DSReportParameters& run = sales.parameters().parameters();
        run.findParameterSet(object.getSubreportDocument())
            ->values()
            .front()
            ->setSingleValue(fromUtf8(city).c_str());
        std::string rows;
        walk(sales.run(), {}, [&](RecordCursor& cursor) {
            DSDataSourceBase* source = nullptr;
            if (!cursor.endsGroups()) return false;
            EXPECT_EQ(openSubreportSource(object, run, cursor, source), errors::none) << lastErrorChain();
            rows += walk(*source, {&sum}, lastOfGroups(0));
            return false;
        });
        EXPECT_TRUE(
            sameRows(rows, sales.query("SELECT " + money("sum(Amount)") + " FROM Orders WHERE City = '" +
                                       city + "' GROUP BY Region ORDER BY Region;")));
    }
}

TEST(Subreports, SelectByLinkedValuesOrFailIfTheirTypeChanges) {
    SalesReport sales(20, 0);
    RDSubreportObject& object = sales.addSubreport(sales.footer(0));
    auto& document = static_cast<DataDocument&>(*object.getSubreportDocument());
    const ReportEditor subreport(document);
    subreport.addTable(sales.folder.text("sales.db"), u"Orders");
    subreport.show(u"Orders.Id");
    RDFormulaFieldDefinition& key = sales.addFormula(u"Key", u"{Orders.Id}");
    RDPromptingVarFieldDefinition& given = sales.addParameter(u"Given", ValueType::number);
    sales.show(key, sales.footer(0));
    sales.show(given, sales.footer(0));
    ParameterSettings settings;
    settings.name = u"Pm-@Key";
    settings.valueType = ValueType::number;
    settings.madeForLink = 1;
    RDPromptingVarFieldDefinition* ofKey = nullptr;
    ASSERT_EQ(subreport.fields().createParameterField(settings, ofKey), errors::none);
    RDPromptingVarFieldDefinition& own = subreport.addParameter(u"Own", ValueType::number);
    SubreportRegistry& links = sales.report().subreports();
    links.setLink(*ofKey, &key, nullptr, object, -1);
    links.setLink(own, &given, nullptr, object, -1);

    const auto rows = [&]() -> std::string {
        try {
            RecordCursor cursor(sales.runToEnd());
            DSDataSourceBase* source = nullptr;
            ErrorNumber error = cursor.seek({});
            if (!error) error = openSubreportSource(object, sales.parameters().parameters(), cursor, source);
            return error ? lastErrorChain() : walk(*source, {&subreport.field(u"Orders.Id")});
        } catch (const std::runtime_error& error) {
            return error.what();
        }
    };
    const auto write = [&](const char16_t* text) {
        return [&, text] { sales.report().setFormulaText(key, text, QVFormulaSyntax::varnock); };
    };
    const auto select = [&](const char16_t* text) { return [&, text] { subreport.select(text); }; };
    const auto give = [&](ValueType type, const void* value) {
        return [&, type, value] {
            given.setValueType(type);
            sales.parameters().parameters().ownSet()->valueOf(given).setSingleValue(value);
        };
    };
    const double seven = 700;
    give(ValueType::number, &seven)();
    const std::pair<std::function<void()>, const char*> steps[] = {
        {select(u"{Orders.Id} = {?Pm-@Key}"), "1.00\n"},
        {write(u"ToText({Orders.Id}, 0)"), "A number is required here"},
        {select(u"ToText({Orders.Id}, 0) = {?Pm-@Key}"), "1.00\n"},
        {write(u"{Orders.Id}"), "A string is required here"},
        {select(u"{Orders.Id} = {?Own}"), "7.00\n"},
        {give(ValueType::string, u"7"), "A number is required here"},
        {select(u"ToText({Orders.Id}, 0) >= {?Own}"), "7.00\n"},
        {[&] { given.setAllowMultipleValues(true), give(ValueType::string, u"7")(); }, "This array"}};
    for (const auto& [change, expected] : steps) {
        change();
        const std::string shown = rows();
        EXPECT_NE(shown.find(expected), std::string::npos) << shown << "\nlacks " << expected;
    }
}

TEST(Subreports, AreFoundByValuesThatTheyTookLater) {
    SalesReport sales(3, 0);
    RDSubreportObject& object = sales.addSubreport(sales.footer(0));
    auto& document = static_cast<DataDocument&>(*object.getSubreportDocument());
    RDPromptingVarFieldDefinition& city = ReportEditor(document).addParameter(u"City", ValueType::string);
    RDFormulaFieldDefinition& key = sales.addFormula(u"Key", u"{Orders.City}");
    sales.report().subreports().setLink(city, &key, nullptr, object, -1);
    DataSourceManager& manager = document.dataSourceManager();
    DSDataSourceParameters run(&document);
    DSDataSourceBase* source = nullptr;
    ASSERT_EQ(manager.findDataSourceForParameters(run, source), errors::none);
    run.valueOf(city).setSingleValue(u"City A");
    source->copyMissingValues(run);
    EXPECT_EQ(manager.findDataSource(run), source);
    // Deleting the formula deletes the link, too, but the source must still be found.
    sales.fields().deleteField(key);
    EXPECT_EQ(manager.findDataSource(run), source);
}

TEST(Subreports, KeepNothingOfACancelledReading) {
    SalesReport sales(600, 0);
    RDSubreportObject& object = sales.addSubreport(sales.footer(0));
    const ReportEditor subreport(static_cast<DataDocument&>(*object.getSubreportDocument()));
    subreport.addTable(sales.folder.text("sales.db"), u"Orders");
    subreport.show(subreport.total(0), subreport.footer(0));
    RecordCursor cursor(sales.run());
    ASSERT_EQ(cursor.seek({}), errors::none);
    DSDataSourceBase* source = nullptr;
    const auto open = [&] {
        return openSubreportSource(object, sales.parameters().parameters(), cursor, source);
    };
    ASSERT_EQ(open(), errors::none);
    ASSERT_EQ(RecordCursor(*source).seek({}), errors::none);

    {
        const JobScope job(sales.document->jobCancel());
        sales.document->jobCancel().request();
        EXPECT_TRUE(source->poll());
        EXPECT_EQ(source->startBackgroundProcessing(), errors::none);
    }
    ASSERT_EQ(open(), errors::none);
    EXPECT_EQ(walk(*source, {&subreport.total(0)}, lastOfGroups(0)),
              sales.query("SELECT " + money("sum(Amount)") + " FROM Orders;"));
}

TEST(PerformanceInfo, TellsWhatTheServerDoesAndWhatChanged) {
    SalesReport sales;
    sales.select(u"{Orders.Region} = 'West' and {Orders.Id} mod 3 = 0");
    sales.runToEnd();
    sales.sortBy(u"Orders.Id");
    std::vector<PerformanceInfoCategory> categories;
    addDiagnosticRecords(sales.runToEnd(), categories);
    ASSERT_EQ(categories.size(), 2u);
    EXPECT_EQ(categories[0].entries.at(2).value, u"Partly");
    EXPECT_EQ(categories[0].entries.at(5).value, u"9");
    ASSERT_EQ(categories[1].entries.size(), 1u);
    EXPECT_EQ(categories[1].entries[0].label, u"Sorting");
}

TEST(Subreports, HaveASourceForEachLinkValueAndAreSavedWithTheData) {
    SalesReport sales(600);
    RDSubreportObject& object = sales.addSubreport(sales.footer(2));
    {
        const ReportEditor subreport(static_cast<DataDocument&>(*object.getSubreportDocument()));
        subreport.addTable(sales.folder.text("sales.db"), u"Orders");
        subreport.show(subreport.total(0), subreport.footer(0));
        RDPromptingVarFieldDefinition& city = subreport.addParameter(u"City", ValueType::string);
        subreport.select(u"{Orders.City} = {?City}");
        sales.report().subreports().setLink(city, &sales.field(u"Orders.City"), nullptr, object, -1);
    }
    const auto totalsOfCities = [&] {
        const RDSubreportObject& placed = *sales.report().subreports().all().front();
        const ReportEditor subreport(static_cast<DataDocument&>(*placed.getSubreportDocument()));
        std::string rows;
        walk(sales.run(), {}, [&](RecordCursor& cursor) {
            DSDataSourceBase* source = nullptr;
            if (!cursor.endsGroups()) return false;
            EXPECT_EQ(openSubreportSource(placed, sales.parameters().parameters(), cursor, source),
                      errors::none)
                << lastErrorChain();
            rows += walk(*source, {&subreport.total(0)}, lastOfGroups(0));
            return false;
        });
        return rows;
    };
    const std::string expected =
        sales.query("SELECT " + money("(SELECT sum(Amount) FROM Orders WHERE City = o.City)") +
                    " FROM Orders o WHERE City IS NOT NULL GROUP BY Region, City ORDER BY Region, City;");

    PagelessView view(sales.parameters());
    bool ready = false;
    bool processed = false;
    DataSourceManager& manager = sales.document->dataSourceManager();
    ASSERT_EQ(manager.prepareDataForParameters(view, ready, processed, true, false), errors::none);
    EXPECT_FALSE(ready);
    ASSERT_EQ(manager.prepareDataForParameters(view, ready, processed, true, true), errors::none)
        << lastErrorChain();
    EXPECT_TRUE(ready && processed);
    // There are seven cities, and also orders without a city.
    EXPECT_EQ(sales.run().linkedDataSources().size(), 8u);

    sales.saveWithData();
    sales.takeDatabaseAway();
    EXPECT_TRUE(sameRows(totalsOfCities(), expected));
    ASSERT_EQ(sales.reopen(), errors::none) << lastErrorChain();
    EXPECT_TRUE(sales.document->hasSavedData());
    EXPECT_TRUE(sameRows(totalsOfCities(), expected));
}

}  // namespace
}  // namespace varnock
