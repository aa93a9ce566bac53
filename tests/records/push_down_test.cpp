// Tests that a report shows the same whether the database selects, sorts and groups its records or the
// library does.
#include "records/source/data_source.h"
#include "records/walked_records.h"
#include "support/random_selections.h"
#include "support/server_logons.h"

namespace varnock {
namespace {

using Sales = SalesReport<>;

struct TestDatabase {
    const char* name;
    const char* dateTime;
    void (*run)(const Sales&, const std::string& script);
    void (*addTable)(const Sales&, const CString& table);
    // Unusual days, as SQL has them. SQLite's columns may contain days in many forms, and also values that
    // aren't days.
    std::vector<std::string> days;
};

const TestDatabase testDatabases[] = {
    {"SQLite",
     "TIMESTAMP",
     [](const Sales& sales, const std::string& script) { sales.query(script); },
     [](const Sales& sales, const CString& table) { sales.addTable(sales.folder.text("sales.db"), table); },
     {"20240102",
      "2460312.5",
      "2460311.75",
      "1704182400",
      "-5",
      "1e300",
      "''",
      "'soon'",
      "' 2024-01-02'",
      "'\u00a02024-01-04 '",
      "'2024-01-02T10:30'",
      "'2024-01-04 23:59:59.9+02:00'",
      "'2024-1-2'",
      "'2024-01-02x'",
      "'2024-02-30'",
      "x'323032342D30312D3032'",
      "'0001-01-01'",
      "'9999-12-31 23:59:59'",
      "'12024-01-02'",
      "'10:30'"}},
    {"PostgreSQL",
     "TIMESTAMP",
     [](const Sales&, const std::string& script) { sharedPostgresCluster().run(script); },
     [](const Sales& sales, const CString& table) { sales.addTable(postgresLogon(), table); },
     {"'0001-01-01'", "'9999-12-31'", "'infinity'", "'2024-01-02 10:30'", "'2024-01-04 23:59:59.9'"}},
    {"MariaDB",
     "DATETIME(3)",
     [](const Sales&, const std::string& script) {
         sharedMariaDbServer().run(
             "SET sql_mode = ''; CREATE OR REPLACE DATABASE shop CHARACTER SET utf8mb4; USE shop; " + script);
     },
     [](const Sales& sales, const CString& table) { sales.addTable(mariaDbLogon(), table); },
     {"'0000-00-00'", "'2024-01-00'", "'0001-01-01'", "'9999-12-31'", "'2024-01-02 10:30'",
      "'2024-01-04 23:59:59.9'"}},
};

std::string mixedTable(const TestDatabase& database) {
    std::string script =
        "CREATE TABLE mixed (id INTEGER, region VARCHAR(10), amount DOUBLE PRECISION, units INTEGER, date "
        "DATE, at " +
        std::string(database.dateTime) + ");";
    std::mt19937 random(7);
    const auto orNull = [&](const std::string& value) { return random() % 6 == 0 ? "NULL" : value; };
    const auto day = [&] {
        const std::string usual = "'2024-01-0" + std::to_string(1 + random() % 5) + "'";
        return orNull(random() % 3 == 0 ? database.days[random() % database.days.size()] : usual);
    };
    for (int id = 0; id < 150; ++id) {
        CString text = RandomSelections::texts[random() % std::size(RandomSelections::texts)];
        text.replace(u"'", u"''");
        script += "INSERT INTO mixed VALUES (" + std::to_string(id) + ", " +
                  orNull("'" + toUtf8(text) + (id % 5 == 0 ? "  '" : "'"));
        script += ", " + orNull(std::to_string(0.5 * static_cast<double>(random() % 12) - 1));
        script += ", " + orNull(std::to_string(static_cast<int>(random() % 6) - 1));
        script += ", " + day() + ", " + day() + ");";
    }
    return script;
}

// Returns selections with lists of 600 values, which are too long for a database to compare each value.
std::vector<CString> longLists() {
    const std::pair<const char16_t*, const char16_t*> lists[] = {
        {u"{Orders.Amount} in [", u"# / 4 - 1"},
        {u"{Orders.Units} in [", u"# * 2"},
        {u"{Orders.Date} in [", u"Date(2023, 1, 1) + #"},
        {u"{Orders.Region} in ['a', ", u"'b#'"}};
    std::vector<CString> selections;
    for (const auto& [beginning, member] : lists) {
        CString list = beginning;
        for (int i = 0; i < 600; ++i) {
            CString next = i == 0 ? member : u", " + CString(member);
            next.replace(u"#", fromUtf8(std::to_string(i)));
            list += next;
        }
        selections.push_back(list + u"]");
        selections.push_back(u"not (" + selections.back() + u")");
    }
    return selections;
}

TEST(PushDown, RandomSelectionsGiveTheSameRecordsWhoeverSelects) {
    for (const TestDatabase& database : testDatabases) {
        SCOPED_TRACE(database.name);
        Sales sales(new DataDocument);
        database.run(sales, mixedTable(database));
        database.addTable(sales, u"mixed");
        const RDFieldDefinition& id = sales.show(u"mixed.id");
        sales.sortBy(u"mixed.id");

        std::vector<CString> all = longLists();
        for (RandomSelections selections(11); all.size() < 300;) all.push_back(selections.next());
        int narrowed = 0;
        for (std::size_t round = 0; round < all.size(); ++round) {
            sales.report().setCaseInsensitiveCompare(round & 1 ? StringComparison::ignoreCase
                                                               : StringComparison::exact);
            sales.report().databaseSettings.convertNullFieldToDefault = round & 2;
            CString selection = all[round];
            selection.replace(u"Orders.", u"mixed.");
            if (round & 4) selection.replace(u"mixed.Date", u"mixed.at");
            sales.select(selection);
            std::string rows[2];
            for (const bool isPushed : {false, true}) {
                sales.report().databaseSettings.useIndexForSpeed = isPushed;
                sales.document->discardAllSavedData();
                DSDataSourceBase& source = sales.runToEnd();
                narrowed += source.getRecordCount() < 150;
                rows[isPushed] = walk(source, {&id});
            }
            ASSERT_EQ(rows[1], rows[0]) << narrow(selection) << " in round " << round;
        }
        EXPECT_GT(narrowed, 100);
    }
}

TEST(PushDown, TheDatabaseSortsOnlyWhereALimitTakesTheFirstRecords) {
    const struct {
        DBQueryCallback::Limits limits;
        bool alwaysSortLocally;
        bool isPushed;
        std::string expected;
    } cases[] = {
        {{}, false, false, "Orders ORDER BY Id DESC"},
        {{.readLimit = 5, .stopAtLimit = true}, false, true, "Orders ORDER BY Id DESC LIMIT 5"},
        {{.recordLimit = 5, .stopAtLimit = true}, false, true, "Orders ORDER BY Id DESC LIMIT 5"},
        {{.readLimit = 5, .stopAtLimit = true}, true, false, "Orders WHERE Id <= 5 ORDER BY Id DESC"},
    };
    for (const auto& each : cases) {
        SalesReport sales(50, 0);
        sales.sortBy(u"Orders.Id", QVSortDirection::descending);
        sales.report().alwaysSortLocally = each.alwaysSortLocally;
        DBDatabaseDefinition::of(sales.report())->setCallbackObject(new DBQueryCallback(each.limits));
        DSDataSourceBase& source = sales.runToEnd();
        EXPECT_EQ(walk(source, {&sales.field(u"Orders.Id")}),
                  sales.query("SELECT " + money("Id") + " FROM " + each.expected));
        EXPECT_EQ(source.recordHolder().isRecordsPreSorted(), each.isPushed) << each.expected;
    }
}

TEST(PushDown, TheDatabaseSelectsForSpecifiedGroupsThatAskOnlyAboutTheirField) {
    const std::pair<const char16_t*, DWORD> cases[] = {
        {u"{@Area} = 'West'", 50}, {u"{@Area} = 'West' or {Orders.Region} = 'North'", 200}};
    for (const auto& [condition, expected] : cases) {
        SalesReport sales(200, 0);
        sales.report().addGroup(sales.addFormula(u"Area", u"{Orders.Region}"));
        RDGroupAreaPair& areas = *sales.report().getGroupAreaPair(0);
        RDGroupOptions options = areas.groupOptions();
        RDValueRangeList groups;
        groups.ranges = {{u"A", condition}};
        groups.othersMode = OthersMode::discard;
        options.setSortDirection(QVSortDirection::specifiedOrder);
        options.setSpecifiedGroups(&groups);
        areas.setGroupOptions(options);
        EXPECT_EQ(sales.runToEnd().getRecordCount(), expected) << narrow(condition);
    }
}

TEST(PushDown, FormulasSeeTheSelectedRecordsWhoeverSelects) {
    const std::string selected = "FROM Orders WHERE Amount > 0";
    // A formula in the selection that counts must see all records, not only the selected ones.
    const std::string tenth =
        "FROM (SELECT Id, Amount, sum(Id) OVER (ORDER BY Id) s FROM Orders WHERE Id < 1000)";
    const std::pair<const char16_t*, std::string> cases[] = {
        {u"{Orders.Amount} > 0",
         money("sum(Id) OVER (ORDER BY Id)") + ", " + money("sum(1000 / Amount) OVER ()") + " " + selected},
        {u"Abs({Orders.Amount}) > 0",
         money("sum(Id) OVER (ORDER BY Id)") + ", " + money("sum(1000 / Amount) OVER ()") + " " + selected},
        {u"{Orders.Id} < 1000 and {@Count} mod 10 = 0",
         money("s") + ", " + money("sum(1000 / Amount) OVER ()") + " " + tenth + " WHERE Id % 10 = 0"}};
    for (const auto& [selection, expected] : cases) {
        SalesReport sales(1000, 0);
        sales.sortBy(u"Orders.Id");
        sales.addFormula(u"Count", u"WhileReadingRecords; NumberVar n := n + 1");
        sales.addFormula(u"Ratio", u"1000 / {Orders.Amount}");
        RDFieldDefinition& sum =
            sales.show(sales.addFormula(u"Sum", u"WhileReadingRecords; NumberVar s := s + {Orders.Id}"),
                       sales.details());
        RDFieldDefinition& ratios = sales.show(sales.total(0, u"@Ratio"), sales.details());
        sales.select(selection);
        EXPECT_TRUE(
            sameRows(walk(sales.run(), {&sum, &ratios}), sales.query("SELECT " + expected + " ORDER BY Id;")))
            << narrow(selection);
    }
}

TEST(PushDown, TotalsAreTheSameWhoeverGroups) {
    for (const bool onServer : {false, true}) {
        SalesReport sales(2000);
        sales.report().toggleAreaHideForDrillDown(sales.report().getDetailArea()->headerArea());
        sales.report().setGroupingOnServer(onServer);
        // A null amount ends the formula, so the record isn't selected, whatever its Id.
        sales.select(
            u"{Orders.Id} > 100 and {Orders.Region} <> 'West' and ({Orders.Amount} > 200 or {Orders.Id} > "
            u"300)");
        // The groups show no maximum and count of their own from which these grand totals could be made.
        const RDFieldDefinition& largest =
            sales.show(sales.total(0, u"Orders.Amount", QVSummaryType::maximum), sales.footer(0));
        const RDFieldDefinition& count =
            sales.show(sales.total(0, u"Orders.Amount", QVSummaryType::count), sales.footer(0));
        DSDataSourceBase& source = sales.runToEnd();
        EXPECT_EQ(source.getRecordCount() < 100, onServer);
        const ShownFields shown = {&sales.field(u"Orders.Region"),
                                   &sales.field(u"Orders.City"),
                                   &sales.total(2),
                                   &sales.total(1),
                                   &largest,
                                   &count};
        EXPECT_TRUE(sameRows(
            walk(source, shown, lastOfGroups(2)),
            sales.query("SELECT Region, City, " + money("sum(Amount)") + ", " +
                        money("sum(sum(Amount)) OVER (PARTITION BY Region)") + ", " +
                        money("max(max(Amount)) OVER ()") + ", " + money("sum(count(Amount)) OVER ()") +
                        " FROM Orders WHERE Id > 100 AND Region <> 'West' AND Amount NOT NULL AND (Amount > "
                        "200 OR Id > 300) GROUP BY 1, 2 ORDER BY 1, 2;")))
            << onServer;
    }
}

}  // namespace
}  // namespace varnock
