// Links, locations, queries and drivers that hosts set for tables, and that must take effect or be refused.
#include <thread>

#include "support/ledger_report.h"

namespace varnock {
namespace {

using namespace host;
using testing::HasSubstr;

using TablesOfHosts = LedgerTest;

TEST_F(TablesOfHosts, AreLinkedByTheirOwnFields) {
    report = newReport({"Orders", "Customers"});
    const auto link = [&](const Value& from, const Value& to) {
        const auto made = report.Database().Links().Add(tablesOf(report)[1], tablesOf(report)[2], from, to,
                                                        qvJTEqual, qvLTLookupParallel, false, 0);
        return made.SourceFields()[1].Name() + made.DestinationFields()[1].Name();
    };
    // If the host names a column of the wrong table, the link uses the column with the same name in the right
    // one.
    EXPECT_EQ(link("{Customers.Id}", "{Orders.Id}"), "{Orders.Id}{Customers.Id}");
    EXPECT_EQ(link(2, 1), "{Orders.CustomerId}{Customers.Id}");
    const std::tuple<Value, Value, HRESULT, const char*> refusals[] = {
        {"{Customers.Name}", "{Customers.Id}", E_INVALIDARG, "\"Orders\" has no such field"},
        {0, 1, E_INVALIDARG, ""},
        {99, 1, resultOfError(31828), "Failed to create link"},
    };
    for (const auto& [from, to, result, text] : refusals) {
        const HostFailure failure = failureOf([&] { link(from, to); });
        EXPECT_EQ(failure.result, result);
        EXPECT_THAT(failure.text, HasSubstr(text));
    }
    EXPECT_EQ(report.Database().Links().Count(), 1);
}

TEST_F(TablesOfHosts, AreJoinedByAnyComparison) {
    runSqlite(
        database,
        "CREATE TABLE A AS SELECT value AS N FROM generate_series(1, 3); CREATE TABLE B AS SELECT value "
        "AS N FROM generate_series(2, 4)");
    for (const auto& [type, join, sign] : {std::tuple(qvJTEqual, "", "="),
                                           {qvJTLeftOuter, "LEFT", "="},
                                           {qvJTRightOutter, "RIGHT", "="},
                                           {qvJTAdvance, "LEFT", "="},
                                           {qvJTGreaterThan, "", ">"},
                                           {qvJTLessThan, "", "<"},
                                           {qvJTGreaterOrEqual, "", ">="},
                                           {qvJTLessOrEqual, "", "<="},
                                           {qvJTNotEqual, "", "<>"}}) {
        report = newReport({"A", "B"});
        report.Database().Links().Add(tablesOf(report)[1], tablesOf(report)[2], "{A.N}", "{B.N}", type,
                                      qvLTLookupParallel, false, 0);
        showPlainly(report, "D", {"{A.N}", "{B.N}"});
        EXPECT_THAT(printedRows(report),
                    testing::UnorderedElementsAreArray(
                        sqlRows("SELECT trim(coalesce(A.N, '') || '|' || coalesce(B.N, ''), '|') FROM A " +
                                std::string(join) + " JOIN B ON A.N " + sign + " B.N")))
            << type;
    }
}

TEST_F(TablesOfHosts, AreReadOnceAnotherProgramHasWritten) {
    showPlainly(report = newReport({"Orders"}), "D", {"{Orders.Id}"});
    sqlite3* writer = nullptr;
    const auto run = [&](const char* sql) {
        EXPECT_EQ(sqlite3_exec(writer, sql, nullptr, nullptr, nullptr), SQLITE_OK);
    };
    sqlite3_open(database.c_str(), &writer);
    run("BEGIN EXCLUSIVE; DELETE FROM Orders WHERE Id > 10002");
    const std::jthread end([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        run("COMMIT");
        sqlite3_close(writer);
    });
    EXPECT_THAT(printedRows(report), testing::ElementsAre("10001", "10002"));
}

TEST_F(TablesOfHosts, MoveWithTheQueryOfTheHost) {
    runSqlite(database, "CREATE TABLE Old AS SELECT Id - 9000 AS Id FROM Orders");
    report = newReport({"Orders"});
    showPlainly(report, "D", {"{Orders.Id}"});
    report.SQLQueryString("SELECT * FROM Orders WHERE Orders.Id < 10010");
    tablesOf(report)[1].SetTableLocation(database, "Old", "");
    EXPECT_EQ(printedRows(report), sqlRows("SELECT Id FROM Old"));
    report.SQLQueryString("SELECT * FROM (SELECT * FROM Old WHERE Id < 1010) Orders");
    EXPECT_THAT(failureOf([&] { tablesOf(report)[1].SetTableLocation(database, "Orders", ""); }).text,
                HasSubstr("would still read Old"));
    EXPECT_EQ(printedRows(report), sqlRows("SELECT Id FROM Old WHERE Id < 1010"));
}

// If a database has a write-ahead log, SQLite gives nobody exclusive access while the report has the file
// open.
TEST_F(TablesOfHosts, UnlockTheirFileWhenTheReportCloses) {
    EXPECT_EQ(runSqlite(database, "PRAGMA journal_mode = WAL"), "wal\n");
    report = newReport({"Orders"});
    show(report, "D", {"{Orders.Id}"});
    EXPECT_FALSE(printedRows(report).empty());
    report = newReport({});
    EXPECT_EQ(runSqlite(database, "PRAGMA journal_mode = DELETE"), "delete\n");
}

// SQLite creates the files of a write-ahead log even for readers, but the database's owner couldn't write to
// them.
TEST_F(TablesOfHosts, LeaveNothingBesideTheDatabaseOfAnotherUser) {
    if (geteuid() != 0) GTEST_SKIP() << "Only root can be another user.";
    // Loads the library's modules, because only root can read them if they are in root's home folder.
    printedRows(newReport({"Orders"}));
    runSqlite(database, "PRAGMA journal_mode = WAL");
    constexpr uid_t owner = 65534, reader = 1;
    ASSERT_EQ(chown(database.c_str(), owner, owner), 0);
    std::filesystem::permissions(folder.path(""), std::filesystem::perms::all);
    for (const mode_t rights : {0644, 0664, 0666}) {
        ASSERT_EQ(chmod(database.c_str(), rights), 0);
        ASSERT_EQ(seteuid(reader), 0);
        report = newReport({"Orders"});
        show(report, "D", {"{Orders.Id}"});
        EXPECT_FALSE(printedRows(report).empty());
        ASSERT_EQ(seteuid(0), 0);
        // SQLite gives this file the permissions of the database. It may stay only if everybody can write to
        // it.
        EXPECT_EQ(std::filesystem::exists(database + "-shm"), rights == 0666);
    }

    // Changes that are still in the log must be found through a link, even in a folder where only root may
    // write.
    runSqlite(database, ".dbconfig no_ckpt_on_close on\nUPDATE Orders SET Product = 'new'");
    std::filesystem::create_directory(folder.path("links"));
    std::filesystem::create_symlink(database, folder.path("links/sales.db"));
    ASSERT_EQ(seteuid(reader), 0);
    report = newReport({});
    tablesOf(report).Add(folder.path("links/sales.db"), "Orders");
    show(report, "RF", {"Minimum({Orders.Product})"});
    EXPECT_EQ(printedRows(report), std::vector<std::string>{"new"});
    ASSERT_EQ(seteuid(0), 0);
}

// Each customer's data is in a file of its own, so subreports must follow once all the report's tables have
// moved.
TEST_F(TablesOfHosts, TakeSubreportsAlongOnceAllHaveMoved) {
    const std::string other = folder.path("other.db");
    std::filesystem::copy_file(database, other);
    runSqlite(other, "UPDATE Orders SET Product = 'other'; UPDATE Customers SET Name = 'other'");
    report = newReport({"Customers", "Orders"});
    show(report, "RH", {"Maximum({Customers.Name})"});
    show(report, "RF", {"Maximum({Orders.Product})"});
    const Report inner = addSubreport(report, "RF", "Inner").OpenSubreport();
    show(inner, "RF", {"Maximum({Orders.Product})"});
    // This table is shared by all customers, whose own files don't have it.
    runSqlite(database, "CREATE TABLE Firm AS SELECT 'ours' AS Name");
    const Report shared = sectionOf(report, "RF").AddSubreportObject("Shared", 0, 900).OpenSubreport();
    tablesOf(shared).Add(database, "Firm");
    show(shared, "RF", {"Maximum({Firm.Name})"});
    const auto countOthers = [&] { return std::ranges::count(printedRows(report), "other"); };
    tablesOf(report)[1].Location(other);
    EXPECT_EQ(countOthers(), 1);
    tablesOf(report)[2].Location(other);
    EXPECT_EQ(countOthers(), 3);
    EXPECT_THAT(printedRows(report), testing::Contains("ours"));
    // A location that the host has set for the subreport itself must stay.
    tablesOf(inner)[1].Location(other);
    for (int number : {1, 2}) tablesOf(report)[number].Location(database);
    EXPECT_EQ(countOthers(), 1);
}

TEST_F(TablesOfHosts, LeaveNoTableOfAFormerCustomerInTheReport) {
    const std::string former = folder.path("former.db"), next = folder.path("next.db");
    for (const std::string& file : {former, next}) std::filesystem::copy_file(database, file);
    runSqlite(next, "DROP TABLE Orders");
    const std::function<void(DatabaseTable)> moves[] = {
        [&](DatabaseTable table) { table.Location(former); },
        [&](DatabaseTable table) { table.SetLogOnInfo(former); }};
    for (const auto& move : moves) {
        report = newReport({"Customers"});
        show(addSubreport(report, "RF", "Inner").OpenSubreport(), "RF", {"Maximum({Orders.Product})"});
        move(tablesOf(report)[1]);
        printedRows(report);
        tablesOf(report)[1].Location(next);
        EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("'Orders' could not be found"));
    }
}

// Changing the path must also change the name of the database in the connection. Otherwise, the report would
// think that the table is already in its new file.
TEST_F(TablesOfHosts, GoBackToAFileThatOtherTablesReadByAnotherPath) {
    const std::string former = folder.path("former.db");
    std::filesystem::copy_file(database, former);
    runSqlite(former, "UPDATE Customers SET Name = 'of the former'");
    report = newReport({"Orders", "Customers"});
    show(report, "RF", {"Maximum({Customers.Name})"});
    report.Save(folder.path("saved.rpt"));
    report = application.OpenReport(folder.path("saved.rpt"));
    tablesOf(report)[1].SetLogOnInfo("", database);
    tablesOf(report)[1].Location(std::filesystem::path(database).filename().string());
    tablesOf(report)[2].ConnectionProperties()["Data File"].as<host::ConnectionProperty>().Value(former);
    tablesOf(report)[2].SetLogOnInfo(database);
    EXPECT_THAT(printedRows(report), testing::Not(testing::Contains("of the former")));
}

TEST_F(TablesOfHosts, GoAlongHoweverThePathOfTheirFileIsWritten) {
    const std::string other = folder.path("other.db");
    std::filesystem::copy_file(database, other);
    runSqlite(other, "UPDATE Orders SET Product = 'other'; UPDATE Customers SET Name = 'other'");
    const std::filesystem::path file = database;
    for (const char* between : {"//", "/./"}) {
        report = newReport({"Customers", "Orders"});
        show(report, "RF", {"Maximum({Customers.Name})", "Maximum({Orders.Product})"});
        tablesOf(report)[1].Location(file.parent_path().string() + between + file.filename().string());
        tablesOf(report)[2].SetLogOnInfo(other);
        EXPECT_THAT(printedRows(report), testing::ElementsAre("other|other"));
    }
}

TEST_F(TablesOfHosts, GoFromAFileInTheWorkingFolderToThatOfTheSamePathAtTheRoot) {
    const std::filesystem::path file = database, below = file.relative_path(),
                                before = std::filesystem::current_path();
    std::filesystem::current_path(folder.path());
    std::filesystem::create_directories(below.parent_path());
    std::filesystem::copy_file(file, below);
    runSqlite(below.string(), "UPDATE Customers SET Name = 'other'");
    report = application.NewReport();
    tablesOf(report).Add(below.string(), "Customers");
    show(report, "RF", {"Maximum({Customers.Name})"});
    EXPECT_THAT(printedRows(report), testing::ElementsAre("other"));
    tablesOf(report)[1].Location(database);
    EXPECT_THAT(printedRows(report), testing::Not(testing::Contains("other")));
    std::filesystem::current_path(before);
}

TEST_F(TablesOfHosts, RefuseLinksIfTheHostsQueryHasItsOwnFrom) {
    report = newReport({"Customers", "Orders"});
    showPlainly(report, "D", {"{Orders.Id}"});
    const std::string own = report.SQLQueryString();
    report.SQLQueryString("SELECT * FROM Customers, (SELECT * FROM Orders WHERE Id < 10010) Orders");
    EXPECT_THAT(failureOf([&] { linkTables(report); }).text, HasSubstr("Write the link there"));
    report.SQLQueryString(own);
    linkTables(report);
    EXPECT_EQ(printedRows(report).size(), sqlRows("SELECT Id FROM Orders").size());
}

TEST_F(TablesOfHosts, StayWhileTheyJoinOthers) {
    runSqlite(database,
              "CREATE TABLE Notes (OrderId INTEGER, Note TEXT); INSERT INTO Notes SELECT Id, Id FROM Orders");
    report = newReport({"Customers", "Orders", "Notes"});
    const auto link = [&](int from, const char* key, int to, const char* column) {
        report.Database().Links().Add(tablesOf(report)[from], tablesOf(report)[to], key, column, qvJTEqual,
                                      qvLTLookupParallel, false, 0);
    };
    link(1, "{Customers.Id}", 2, "{Orders.CustomerId}");
    link(2, "{Orders.Id}", 3, "{Notes.OrderId}");
    show(report, "D", {"{Customers.Id}", "{Notes.Note}"});
    const auto before = printedRows(report);
    EXPECT_THAT(failureOf([&] { tablesOf(report).Delete(2); }).text,
                HasSubstr("Orders joins Customers with Notes"));
    EXPECT_EQ(printedRows(report), before);
    const auto details = sectionOf(report, "D");
    details.DeleteObject(details.ReportObjects()[2]);
    tablesOf(report).Delete(2);
    EXPECT_EQ(printedRows(report).size(), 11u);
}

TEST_F(TablesOfHosts, AreFoundByNamesThatFormulasCannotHave) {
    runSqlite(database,
              "CREATE TABLE \"Order Details\" (Id INTEGER, Qty INTEGER); "
              "INSERT INTO \"Order Details\" VALUES (1, 5), (2, 7)");
    report = newReport({"Order Details"});
    report.RecordSelectionFormula("{Order Details.Id} = 2");
    addFormula(report, "Twice", "{Order Details.Qty} * 2");
    show(report, "D", {"{Order Details.Qty}", "{@Twice}"});
    EXPECT_THAT(printedRows(report), testing::ElementsAre("7.00|14.00"));
    EXPECT_EQ(printedRows(reopened(report)), printedRows(report));
    tablesOf(report)[1].Name("Details");
    EXPECT_THAT(printedRows(report), testing::ElementsAre("7.00|14.00"));
    EXPECT_EQ(report.RecordSelectionFormula(), "{Details.Id} = 2");

    // SQL expressions must call the table by its present name.
    EXPECT_THAT(failureOf([&] {
                    report.SQLExpressionFields().Add("E", "\"Order Details\".Qty + 1");
                    put("D", "{%E}");
                    exportTo(report, pdf);
                }).text,
                HasSubstr("the table Order Details is called Details"));
}

TEST_F(TablesOfHosts, NameTheDriverThatIsMissing) {
    report = newReport({"Orders"});
    show(report, "D", {"{Orders.Id}"});
    const auto before = printedRows(report);
    tablesOf(report)[1].DllName("lost.dll");
    report.DiscardSavedData();
    EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("no database driver \"lost.dll\""));
    tablesOf(report)[1].DllName("qvdb_sqlite.dll");
    EXPECT_EQ(printedRows(report), before);
}

}  // namespace
}  // namespace varnock
