// Reports with the records that the database gives to the user who has logged on, and to no other.
#include <sys/stat.h>

#include <fstream>

#include "automation/viewers/viewers_interfaces.h"
#include "support/host_report.h"

namespace varnock {
namespace {

using host::omitted;
using testing::Each;
using testing::HasSubstr;
using testing::SizeIs;

// Each user has a table `stock` in a schema of their own, and three rows of the table `items`.
class Readers : public HostTest {
protected:
    using Server = PostgresCluster;

    static void SetUpTestSuite() {
        std::string made =
            "CREATE TABLE items AS SELECT 'ann' AS owner FROM generate_series(1, 3) UNION ALL "
            "SELECT 'bob' FROM generate_series(1, 3); ALTER TABLE items ENABLE ROW LEVEL SECURITY;"
            "CREATE POLICY own ON items USING (owner = current_user);";
        for (const std::string user : {"ann", "bob"})
            made += "CREATE ROLE " + user + " LOGIN PASSWORD '" + user + "'; ALTER ROLE " + user +
                    " SET search_path = of_" + user + ", public; CREATE SCHEMA of_" + user +
                    " AUTHORIZATION " + user + "; CREATE TABLE of_" + user + ".stock AS SELECT '" + user +
                    "' AS owner; GRANT SELECT ON items, of_" + user + ".stock TO " + user + ";";
        sharedPostgresCluster().run(made);
    }
    static void TearDownTestSuite() {
        sharedPostgresCluster().run(
            "DROP TABLE items; SET client_min_messages = error;"
            "DROP OWNED BY ann, bob CASCADE; DROP ROLE ann, bob");
    }

    static void addTable(host::Report to, const char* name, const std::string& user) {
        tablesOf(to).Add(name, omitted, omitted, omitted, "qvdb_odbc.dll", Server::dataSource, omitted,
                         Server::database, user, user);
    }
    // Makes a report of the table, with a subreport of the table `items`.
    host::Report made(const std::string& designer, const std::string& table = "stock") const {
        const auto report = newReport({});
        addTable(report, table.c_str(), designer);
        show(report, "D", {("{" + table + ".owner}").c_str()});
        const auto inner = sectionOf(report, "RF").AddSubreportObject("Inner", 0, 0).OpenSubreport();
        addTable(inner, "items", designer);
        show(inner, "D", {"{items.owner}"});
        return report;
    }
    host::Report opened(const char* name = "both.rpt") const {
        return application.OpenReport(folder.path(name)).DisplayProgressDialog(false);
    }
    static void logOn(host::Report to, const std::string& user, const std::string& password) {
        tablesOf(to)[1].SetLogOnInfo(Server::dataSource, Server::database, user, password);
    }
    // Lets the database's client find the passwords by itself, until PGPASSFILE is unset.
    void letMachineLogOn() const {
        const std::string passwords = folder.path("passwords");
        std::ofstream(passwords) << "*:*:*:ann:ann\n*:*:*:bob:bob\n";
        chmod(passwords.c_str(), 0600);
        setenv("PGPASSFILE", passwords.c_str(), 1);
    }
    void logOnForAll(const std::string& user) const {
        application.LogOnServer("qvdb_odbc.dll", Server::dataSource, Server::database, user, user);
    }
    void expectRowsOf(const std::string& user, host::Report report, const char* what) const {
        const std::vector<std::string> rows = printedRows(report);
        EXPECT_THAT(rows, Each(user)) << what;
        EXPECT_THAT(rows, SizeIs(4)) << what;
    }
};

TEST_F(Readers, SeeTheirOwnRecordsInTheWholeReport) {
    made("ann").Save(folder.path("both.rpt"));
    const host::Report ofAnn = opened(), own = opened(), lent = opened();
    logOn(ofAnn, "ann", "ann");
    for (const std::string user : {"bob", "ann", "bob"}) {
        expectRowsOf("ann", ofAnn, "another report of the thread");
        logOn(own, user, user);
        expectRowsOf(user, own, "logged on to its table");
        logOnForAll(user);
        // Verifying connects as the new user, but keeps the records that the former user has read.
        lent.Database().Verify();
        expectRowsOf(user, lent, "logged on for all reports");
        expectRowsOf(user, opened(), "opened after that");
        own.DiscardSavedData();
        expectRowsOf(user, own, "read anew");
    }
    // Saved records belong to the user who saved them, so anybody else must read the database.
    own.Save(folder.path("saved.rpt"));
    const host::Report saved = opened("saved.rpt");
    EXPECT_TRUE(saved.HasSavedData());
    logOn(saved, "bob", "bob");
    EXPECT_TRUE(saved.HasSavedData());
    logOn(saved, "ann", "ann");
    expectRowsOf("ann", saved, "saved by bob");
    // Bob has read these records by a logon for all reports, so they are his, although ann has made the
    // report.
    lent.Save(folder.path("lent.rpt"));
    const host::Report ofBob = opened("lent.rpt");
    EXPECT_TRUE(ofBob.HasSavedData());
    logOn(ofBob, "ann", "ann");
    expectRowsOf("ann", ofBob, "saved by bob, for whom it was lent");
    // Verifying the tables reads no records, so the saved ones still belong to bob.
    logOnForAll("ann");
    const host::Report verified = opened("saved.rpt");
    verified.Database().Verify();
    verified.Save(folder.path("again.rpt"));
    logOn(verified, "ann", "ann");
    expectRowsOf("ann", verified, "saved by bob, and verified by ann");
    const host::Report again = opened("again.rpt");
    logOn(again, "ann", "ann");
    expectRowsOf("ann", again, "saved by bob, and again once ann had verified it");
}

TEST_F(Readers, NeedAPasswordEvenForRecordsThatAnotherReportHasLentThem) {
    made("ann").Save(folder.path("both.rpt"));
    const host::Report ofAnn = opened(), lent = opened();
    logOn(ofAnn, "ann", "ann");
    expectRowsOf("ann", ofAnn, "logged on");
    expectRowsOf("ann", lent, "by the logon of the other report");
    logOn(lent, "ann", "");
    EXPECT_NE(failureOf([&] { printedRows(lent); }).text, "");
}

// Bob's search needs a column that ann's saved records lack. It reads the database, but leaves her records in
// the report.
TEST_F(Readers, DoNotOwnRecordsInWhichTheyHaveOnlySearched) {
    const auto& server = sharedPostgresCluster();
    server.run(
        "CREATE VIEW marks AS SELECT n, CAST(current_user AS text) AS owner FROM generate_series(1, 4) n;"
        "GRANT SELECT ON marks TO PUBLIC");
    const host::Report report = newReport({});
    addTable(report, "marks", "ann");
    show(report, "D", {"{marks.owner}"});
    printedRows(report);
    report.Save(folder.path("saved.rpt"));
    logOnForAll("bob");
    const host::Report searched = opened("saved.rpt");
    throwIfFailed(searched.as<IVarnockReportSourceEx>()->Search(1, nullptr, nullptr, nullptr, {}, 1, 0,
                                                                Bstr(u"{marks.n} = 2").get()));
    expectRowsOf("ann", searched, "those of the file");
    searched.Save(folder.path("again.rpt"));
    const host::Report again = opened("again.rpt");
    for (const host::Report& each : {searched, again}) {
        logOn(each, "bob", "bob");
        expectRowsOf("bob", each, "searched by bob");
    }
    server.run("DROP VIEW marks");
}

// The former user's records are kept until the next user has read all tables, but must not be shown again.
TEST_F(Readers, DoNotSeeFormerRecordsWhenATableMovesBack) {
    const auto& server = sharedPostgresCluster();
    made("ann", "items").Save(folder.path("both.rpt"));
    server.run("CREATE TABLE later AS TABLE items; GRANT SELECT ON later TO PUBLIC");
    logOnForAll("bob");
    const host::Report report = opened();
    const auto moveTo = [&](const char* table) { tablesOf(report)[1].Location(table); };
    moveTo("public.items");
    EXPECT_THAT(printedRows(report), Each("bob"));
    logOnForAll("ann");
    report.Database().Verify();
    moveTo("public.later");
    server.run("DROP TABLE later");
    EXPECT_NE(failureOf([&] { printedRows(report); }).text, "");
    moveTo("public.items");
    EXPECT_THAT(printedRows(report), Each("ann"));
}

TEST_F(Readers, DoNotSeeSavedRecordsWhenATableMovesBack) {
    const host::Report saved = made("ann", "items");
    tablesOf(saved)[1].Location("public.items");
    printedRows(saved);
    saved.Save(folder.path("saved.rpt"));
    const host::Report report = opened("saved.rpt");
    tablesOf(report)[1].Location("of_ann.stock");
    logOn(report, "bob", "bob");
    tablesOf(report)[1].Location("public.items");
    EXPECT_THAT(printedRows(report), Each("bob"));
}

TEST_F(Readers, NeedNoRightToColumnsThatTheReportLacks) {
    const auto& server = sharedPostgresCluster();
    server.run(
        "CREATE TABLE staff (id serial, name varchar(20), code char(3), wage money, hired date);"
        "INSERT INTO staff VALUES (1, 'Ida', 'x', 5, now()); GRANT SELECT (id, name, code) ON staff TO ann");
    const host::Report report = newReport({});
    addTable(report, "staff", "ann");
    show(report, "D", {"{staff.id}", "{staff.name}", "{staff.code}"});
    report.Save(folder.path("staff.rpt"));
    const host::Report later = opened("staff.rpt");
    for (const host::Report& each : {report, later}) {
        logOn(each, "ann", "ann");
        EXPECT_THAT(printedRows(each), testing::ElementsAre(HasSubstr("Ida")));
    }
    show(later, "D", {"{staff.wage}"});
    EXPECT_THAT(failureOf([&] { printedRows(later); }).text, HasSubstr("permission denied"));
    server.run("REVOKE ALL ON staff FROM ann");
    EXPECT_THAT(failureOf([&] { addTable(report, "staff", "ann"); }).text,
                HasSubstr("permission denied for table staff"));
    server.run("DROP TABLE staff");
}

// The service may read the schemas of all customers, but a report must only show one of them.
TEST_F(Readers, SeeOneSchemaInTheWholeReport) {
    const host::Report report = newReport({});
    const auto inner = sectionOf(report, "RF").AddSubreportObject("Inner", 0, 0).OpenSubreport();
    for (const host::Report& part : {report, inner}) {
        tablesOf(part).Add("of_ann.stock", omitted, omitted, omitted, "qvdb_odbc.dll", Server::dataSource,
                           omitted, Server::database, Server::user, Server::password);
        show(part, "D", {"{stock.owner}"});
    }
    for (const std::string user : {"ann", "bob", "ann"}) {
        tablesOf(report)[1].Location("of_" + user + ".stock");
        EXPECT_THAT(printedRows(report), testing::ElementsAre(user, user));
    }
    tablesOf(inner)[1].Location("of_ann.stock");
    tablesOf(report)[1].Location("of_bob.stock");
    EXPECT_THAT(printedRows(report), testing::ElementsAre("bob", "ann"));
}

// Some services log on as the same database user for everybody, and distinguish readers by a setting of the
// session.
TEST_F(Readers, HaveTheSettingsOfALogonForAllReports) {
    const host::Report stock = newReport({});
    addTable(stock, "stock", "ann");
    show(stock, "D", {"{stock.owner}"});
    stock.Save(folder.path("stock.rpt"));
    const host::Report held = opened("stock.rpt");
    const auto logOnSetting = [&](const std::string& what) {
        application.LogOnServerEx("qvdb_odbc.dll", Server::dataSource, Server::database, Server::user,
                                  Server::password, omitted, "ConnSettings=set " + what);
    };
    for (const std::string of : {"bob", "ann", "bob"}) {
        logOnSetting("search_path=of_" + of);
        for (const host::Report& report : {held, opened("stock.rpt")})
            EXPECT_EQ(printedRows(report), std::vector{of});
    }
    const auto logOff = [&] {
        application.LogOffServer("qvdb_odbc.dll", Server::dataSource, Server::database, Server::user);
    };
    logOff();
    EXPECT_NE(failureOf(logOff).text, "");

    // After a logon to the report itself, the settings of the logon for all reports no longer apply.
    made("ann", "items").Save(folder.path("items.rpt"));
    const host::Report items = opened("items.rpt");
    logOnSetting("role bob");
    EXPECT_THAT(printedRows(items), testing::AllOf(Each("bob"), SizeIs(6)));
    items.Save(folder.path("of_role.rpt"));
    EXPECT_EQ(opened("of_role.rpt").Database().Tables()[1].LogOnUserID(), Server::user);
    logOn(items, Server::user, Server::password);
    EXPECT_THAT(printedRows(items), SizeIs(12));
}

// If the last logon for all reports doesn't fit the report, the run must fail instead of using an earlier
// one.
TEST_F(Readers, NeverUseAnEarlierLogonForAllReports) {
    const std::string setting = "ConnSettings={set search_path=of_";
    const host::Report made = newReport({});
    made.Database().AddOLEDBSource(
        std::string("DSN=") + Server::dataSource + ";UID=ann;PWD=ann;" + setting + "ann}", "stock");
    show(made, "D", {"{stock.owner}"});
    made.Save(folder.path("set.rpt"));
    const host::Report held = opened("set.rpt");
    const auto logOnFor = [&](const std::string& user) {
        application.LogOnServerEx("qvdb_odbc.dll", Server::dataSource, Server::database, user, user, omitted,
                                  setting + user + "}");
    };
    logOnFor("ann");
    for (const host::Report& report : {held, opened("set.rpt")})
        EXPECT_THAT(printedRows(report), testing::ElementsAre("ann"));
    logOnFor("bob");
    for (const host::Report& report : {held, opened("set.rpt")})
        EXPECT_NE(failureOf([&] { printedRows(report); }).text, "");
}

TEST_F(Readers, LeaveNoSessionBehindWhenTheirReportsClose) {
    const PostgresCluster& server = sharedPostgresCluster();
    made("ann").Save(folder.path("both.rpt"));
    const auto expectNoSession = [&] {
        // The server takes a moment to end a session.
        for (int attempt = 0; attempt < 100 && !server.sessions().empty(); ++attempt) usleep(50'000);
        EXPECT_EQ(server.sessions(), "");
    };
    for (const std::string user : {"ann", "bob", "ann"}) {
        const host::Report report = made(user);
        const auto inner = sectionOf(report, "RH").AddSubreportObject("Command", 0, 0).OpenSubreport();
        inner.Database().AddADOCommand(
            std::string("DSN=") + Server::dataSource + ";UID=" + user + ";PWD=" + user, "SELECT 1 AS n");
        printedRows(report);
    }
    expectNoSession();
    // Later reports use the last logon, unless the server has locked its user out.
    expectRowsOf("ann", opened(), "made by ann");
    expectNoSession();
    server.run("ALTER ROLE ann NOLOGIN");
    const host::Report later = opened();
    EXPECT_NE(failureOf([&] { printedRows(later); }).text, "");
    logOn(later, "ann", "ann");
    EXPECT_FALSE(tablesOf(later)[1].TestConnectivity());
    server.run("ALTER ROLE ann LOGIN");
}

// The database's client knows the password of the report's author, but must not use it when the logon of
// another reader fails.
TEST_F(Readers, GetNobodyElsesRecordsOnceTheirLogonForAllReportsFails) {
    made("ann").Save(folder.path("both.rpt"));
    letMachineLogOn();
    const PostgresCluster& server = sharedPostgresCluster();
    logOnForAll("bob");
    const host::Report held = opened();
    expectRowsOf("bob", held, "logged on for all reports");
    server.run(
        "ALTER ROLE bob NOLOGIN; SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE usename = "
        "'bob'");
    // A server takes a moment to end a session, and another one to close its socket.
    for (int attempt = 0; attempt < 100 && !server.sessions().empty(); ++attempt) usleep(50'000);
    usleep(50'000);
    held.DiscardSavedData();
    for (const host::Report& report : {held, opened()})
        EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("not permitted to log in"));
    server.run("ALTER ROLE bob LOGIN");
    expectRowsOf("bob", opened(), "let in again");
    unsetenv("PGPASSFILE");
}

// The logon for all reports can't be used, because it lacks a setting of this table. If both have the same
// user, the report may log on with the password that the database's client finds by itself.
TEST_F(Readers, MayUseTheAccountOfTheMachineIfItIsTheirOwn) {
    const host::Report report = newReport({});
    report.Database().AddOLEDBSource(
        std::string("DSN=") + Server::dataSource + ";UID=ann;PWD=ann;BoolsAsChar=0", "stock");
    show(report, "D", {"{stock.owner}"});
    report.Save(folder.path("set.rpt"));
    letMachineLogOn();
    logOnForAll("ann");
    const host::Report held = opened("set.rpt");
    EXPECT_THAT(printedRows(held), testing::ElementsAre("ann"));
    logOnForAll("bob");
    EXPECT_THAT(failureOf([&] { printedRows(held); }).text, HasSubstr("Log on to the report"));
    EXPECT_THAT(failureOf([&] { printedRows(opened("set.rpt")); }).text, HasSubstr("Log on to the report"));
    unsetenv("PGPASSFILE");
}

TEST_F(Readers, ReadTablesAgainThatTheAccountOfTheMachineHasRead) {
    made("ann").Save(folder.path("both.rpt"));
    letMachineLogOn();
    setenv("PGUSER", "bob", 1);
    const host::Report report = opened();
    printedRows(report);
    const auto inner = sectionOf(report, "RH").AddSubreportObject("Added", 0, 0).OpenSubreport();
    inner.Database().AddOLEDBSource(std::string("DSN=") + Server::dataSource, "items");
    show(inner, "D", {"{items.owner}"});
    EXPECT_THAT(printedRows(report), testing::Contains("bob"));
    logOn(report, "ann", "ann");
    EXPECT_THAT(printedRows(report), Each("ann"));
    unsetenv("PGUSER");
    unsetenv("PGPASSFILE");
}

TEST_F(Readers, GetAnErrorWhereTheyCannotLogOn) {
    made("ann").Save(folder.path("both.rpt"));
    const host::Report report = opened();
    const auto expectRefused = [&](const char* user, const char* password) {
        logOn(report, user, password);
        for (int twice = 0; twice < 2; ++twice)
            EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("failed"))
                << user << password;
    };
    logOn(report, "ann", "ann");
    expectRowsOf("ann", report, "rightly");
    expectRefused("ann", "guess");
    expectRefused("bob", "guess");
    // Wrong passwords must also fail while ann has another report open.
    const host::Report other = opened();
    logOn(other, "ann", "ann");
    expectRowsOf("ann", other, "beside it");
    expectRefused("bob", "");
    expectRefused("ann", "");
    logOn(report, "ann", "ann");
    expectRowsOf("ann", report, "rightly again");
    expectRefused("ann", "");
    for (const char* user : {"ann", "nobody"})
        EXPECT_THAT(failureOf([&] {
                        application.LogOnServer("qvdb_odbc.dll", Server::dataSource, Server::database, user);
                    }).text,
                    HasSubstr("failed"));
    // After a logon for all reports, a report accepts the same user without a password.
    logOnForAll("ann");
    logOn(report, "ann", "");
    expectRowsOf("ann", report, "logged on for all reports");
}

// The subreport reads a command whose connection names a data source, but no database. It must still follow
// each kind of logon.
TEST_F(Readers, TakeSubreportsAlongHoweverTheyLogOn) {
    const auto textFor = [](const std::string& user) {
        return std::string("DSN=") + Server::dataSource + ";UID=" + user + ";PWD=" + user;
    };
    const host::Report report = made("ann");
    const auto inner = sectionOf(report, "RH").AddSubreportObject("Command", 0, 0).OpenSubreport();
    inner.Database().AddADOCommand(textFor("ann"), "SELECT DISTINCT owner FROM items");
    show(inner, "D", {"{ado.owner}"});
    const auto stock = tablesOf(report)[1];
    const std::function<void(const std::string& user)> ways[] = {
        [&](const std::string& user) { stock.ConnectBufferString(textFor(user)); },
        [&](const std::string& user) {
            for (const host::Report& part : {report, report.OpenSubreport("Inner"), inner})
                logOn(part, user, user);
        },
        [&](const std::string& user) { logOn(report, user, user); },
        [&](const std::string& user) { stock.SetTableLocation("stock", "", textFor(user)); },
        // In a connection that was set as a text, the properties have the names from this text.
        [&](const std::string& user) {
            for (const char* name : {"UID", "PWD"})
                stock.ConnectionProperties()[name].as<host::ConnectionProperty>().Value(user);
        }};
    for (const auto& logOnAs : ways) {
        for (const std::string user : {"bob", "ann"}) {
            logOnAs(user);
            EXPECT_THAT(printedRows(report), testing::AllOf(Each(user), SizeIs(5)));
        }
        // A logon without a password must fail instead of using the password of the logon before it.
        logOn(report, "ann", "");
        EXPECT_THAT(failureOf([&] { printedRows(report); }).text, HasSubstr("failed"));
    }
}

TEST_F(Readers, TakeAlongTablesWithMoreSettingsForTheSameDatabase) {
    const host::Report report = made("ann");
    const auto inner = sectionOf(report, "RH").AddSubreportObject("Set", 0, 0).OpenSubreport();
    inner.Database().AddADOCommand(
        std::string("DSN=") + Server::dataSource + ";UID=ann;PWD=ann;ShowSystemTables=1",
        "SELECT owner FROM items");
    show(inner, "D", {"{ado.owner}"});
    report.Save(folder.path("both.rpt"));
    const host::Report later = opened();
    logOn(later, "bob", "bob");
    EXPECT_THAT(printedRows(later), testing::AllOf(Each("bob"), SizeIs(7)));
}

// Settings in a report file apply only to their own table, but those of a host's logon to all tables.
TEST_F(Readers, KeepTheSettingsOfEachTable) {
    const PostgresCluster& server = sharedPostgresCluster();
    server.run("GRANT USAGE ON SCHEMA of_bob TO ann; GRANT SELECT ON of_bob.stock TO ann");
    const auto textFor = [](const std::string& user, const std::string& schema) {
        return std::string("DSN=") + Server::dataSource + ";UID=" + user + ";PWD=" + user +
               ";ConnSettings={set search_path=of_" + schema + "}";
    };
    const host::Report report = newReport({});
    addTable(report, "items", "ann");
    const auto inner = sectionOf(report, "RH").AddSubreportObject("Set", 0, 0).OpenSubreport();
    inner.Database().AddOLEDBSource(textFor("ann", "bob"), "stock");
    show(inner, "D", {"{stock.owner}"});
    report.Save(folder.path("both.rpt"));
    const host::Report later = opened();
    logOn(later, "ann", "ann");
    EXPECT_THAT(printedRows(later), testing::ElementsAre("bob"));
    for (const std::string user : {"ann", "bob"}) {
        tablesOf(later)[1].ConnectBufferString(textFor("ann", user));
        EXPECT_THAT(printedRows(later), testing::ElementsAre(user));
    }
    // A logon as another user must not pass the settings of one table on to the others.
    const host::Report other = newReport({});
    other.Database().AddOLEDBSource(textFor("bob", "bob"), "stock");
    show(other, "D", {"{stock.owner}"});
    const auto usual = sectionOf(other, "RF").AddSubreportObject("Usual", 0, 0).OpenSubreport();
    addTable(usual, "stock", "bob");
    show(usual, "D", {"{stock.owner}"});
    logOn(other, "ann", "ann");
    EXPECT_THAT(printedRows(other), testing::ElementsAre("bob", "ann"));
    server.run("REVOKE ALL ON of_bob.stock FROM ann; REVOKE ALL ON SCHEMA of_bob FROM ann");
}

TEST_F(Readers, SaveTheirOwnRecords) {
    made("ann").Save(folder.path("both.rpt"));
    const host::Report held = opened();
    for (const std::string user : {"ann", "bob"}) {
        logOnForAll(user);
        if (user == "ann") printedRows(held);
        held.Save(folder.path("saved.rpt"));
        expectRowsOf(user, opened("saved.rpt"), "saved before it has run");
    }
    logOnForAll("ann");
    held.Database().Verify();
    logOn(held, "ann", "ann");
    held.Save(folder.path("saved.rpt"));
    expectRowsOf("ann", opened("saved.rpt"), "verified by ann, after bob has read it");
}

// Even if reports don't share logons, a subreport that is added later must use that of its report.
TEST_F(Readers, UseTheirLogonForSubreportsThatAreAddedLater) {
    made("ann").Save(folder.path("both.rpt"));
    application.SetMatchLogOnInfo(true);
    const host::Report report = opened();
    logOn(report, "bob", "bob");
    sectionOf(report, "RH").ImportSubreport(folder.path("both.rpt"), 0, 0);
    EXPECT_THAT(printedRows(report), testing::AllOf(Each("bob"), SizeIs(5)));
    application.SetMatchLogOnInfo(false);
}

TEST_F(Readers, TakeAlongSubreportsThatWereAddedAfterAnEarlierLogon) {
    const host::Report report = newReport({});
    addTable(report, "stock", "ann");
    show(report, "D", {"{stock.owner}"});
    logOn(report, "bob", "bob");
    const auto inner = sectionOf(report, "RF").AddSubreportObject("Inner", 0, 0).OpenSubreport();
    addTable(inner, "items", "bob");
    show(inner, "D", {"{items.owner}"});
    expectRowsOf("bob", report, "the designer");
    logOn(report, "ann", "ann");
    expectRowsOf("ann", report, "the next user");
}

TEST_F(Readers, TakeTheTablesAlongThatTheLastLogonHasMadeAlike) {
    const host::Report report = newReport({});
    addTable(report, "stock", "ann");
    addTable(report, "items", "bob");
    show(report, "D", {"{stock.owner}", "{items.owner}"});
    printedRows(report);
    for (const auto& [table, user] : {std::pair(1, std::string("bob")), {2, "ann"}}) {
        tablesOf(report)[table].SetLogOnInfo(Server::dataSource, Server::database, user, user);
        EXPECT_THAT(printedRows(report), Each(user + "|" + user));
    }
}

TEST_F(Readers, MayLogOnToAnyTableOnceTheReportHasRun) {
    const host::Report report = newReport({});
    for (const char* table : {"stock", "items"}) addTable(report, table, "ann");
    show(report, "D", {"{stock.owner}", "{items.owner}"});
    for (const auto& [table, user] : {std::pair(1, "bob"), {2, "ann"}, {1, "bob"}, {1, "ann"}, {2, "bob"}}) {
        tablesOf(report)[table].SetLogOnInfo(Server::dataSource, Server::database, user, user);
        const std::string row = std::string(user) + "|" + user;
        EXPECT_THAT(printedRows(report), testing::AllOf(Each(row), SizeIs(3))) << table << user;
    }
    // Once the two tables had different users, a logon to one of them must leave the other alone.
    const std::tuple<int, std::string, std::string> apart[] = {
        {1, "ann", "ann|bob"}, {1, "bob", "bob|bob"}, {2, "ann", "bob|ann"}};
    tablesOf(report)[2].SetLogOnInfo(Server::dataSource, Server::database, "bob", "bob");
    for (const auto& [table, user, row] : apart) {
        tablesOf(report)[table].SetLogOnInfo(Server::dataSource, Server::database, user, user);
        EXPECT_THAT(printedRows(report), testing::AllOf(Each(row), SizeIs(3))) << table << user;
    }
}

// The subreport must keep its own logon when the report's user changes, even if both are the same for a
// while.
TEST_F(Readers, KeepTheUserOfASubreportThatHasItsOwn) {
    for (const bool hasTwoTables : {false, true}) {
        const host::Report report = made("ann");
        const host::Report inner = report.OpenSubreport("Inner");
        if (hasTwoTables) {
            addTable(inner, "stock", "ann");
            sectionOf(inner, "D").AddFieldObject("{stock.owner}", 3000, 0);
        }
        const std::string row = hasTwoTables ? "ann|ann" : "ann";
        logOn(inner, "ann", "ann");
        for (const std::string user : {"bob", "ann", "bob"}) {
            logOn(report, user, user);
            EXPECT_EQ(printedRows(report), std::vector<std::string>({user, row, row, row}));
        }
        if (!hasTwoTables) continue;
        tablesOf(inner)[2].SetLogOnInfo(Server::dataSource, Server::database, "bob", "bob");
        EXPECT_THAT(printedRows(report), testing::ElementsAre("bob", "bob|bob", "bob|bob", "bob|bob"));
    }
}

TEST_F(Readers, NeedNoSecondLogonForSubreportsThatAreImportedLater) {
    made("ann").Save(folder.path("both.rpt"));
    const host::Report report = newReport({}), other = opened();
    addTable(report, "stock", "bob");
    show(report, "D", {"{stock.owner}"});
    sectionOf(report, "RF").ImportSubreport(folder.path("both.rpt"), 0, 0);
    logOn(other, "ann", "ann");
    expectRowsOf("ann", other, "another report");
    // Importing a report leaves out its own subreports, so there are only two rows.
    EXPECT_EQ(printedRows(report), std::vector<std::string>({"bob", "bob"}));
}

}  // namespace
}  // namespace varnock
