// Logons: which reports may use them, where passwords go, and what users are told.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <clocale>

#include "database/connections/property_collection.h"
#include "database/engine/debug_files.h"
#include "fields/definitions/sql_expression_field.h"
#include "platform/storage/whole_streams.h"
#include "support/changed_variable.h"
#include "support/database_report.h"

namespace varnock {
namespace {

using testing::HasSubstr;

class Logon : public PostgresTest {
protected:
    void SetUp() override {
        PostgresTest::SetUp();
        run("CREATE TABLE t (n integer); INSERT INTO t VALUES (7);");
    }
    ~Logon() override { setMatchLogOnInfo(false); }

    // Saves the report and ends all logons, as if a new process were to open the file. Returns its path.
    CString saveAndForget() {
        EXPECT_TRUE(document->doSaveCopy(folder.text("report.rpt"), false, 0)) << lastErrorText();
        document.reset();
        releaseSharedQueryEngine();
        return folder.text("report.rpt");
    }
};

TEST_F(Logon, OneLogonServesAllReportsUntilItEnds) {
    add(u"t");
    const CString path = saveAndForget();
    const auto first = DatabaseReport::open(path), second = DatabaseReport::open(path);
    EXPECT_THAT(first->rows({u"t.n"}), HasSubstr("error 31816"));

    ServerLogon logon = postgresLogon();
    ASSERT_EQ(logOnServer(logon), errors::none) << lastErrorText();
    EXPECT_EQ(first->rows({u"t.n"}), "7\n");
    first->database().closeIdleConnections(false);
    EXPECT_EQ(second->rows({u"t.n"}), "7\n");

    // A report with a wrong password must not use the logon of another report. If the host keeps logons
    // apart, no report may.
    const auto third = DatabaseReport::open(path);
    ASSERT_EQ(third->database().setTableLogOnInfo(0, postgresLogon("guess").info), errors::none);
    EXPECT_THAT(third->rows({u"t.n"}),
                AllOf(HasSubstr("error 31816"), HasSubstr("user ID and password"), Not(HasSubstr("guess"))));
    ASSERT_EQ(third->database().setTableLogOnInfo(0, postgresLogon("a").info), errors::none);
    EXPECT_THAT(third->rows({u"t.n"}), HasSubstr("authentication failed"));
    setMatchLogOnInfo(true);
    EXPECT_THAT(first->rows({u"t.n"}), HasSubstr("error 31816"));

    EXPECT_EQ(logOffServer(postgresLogon("")), errors::none);
    setMatchLogOnInfo(false);
    EXPECT_THAT(second->rows({u"t.n"}), HasSubstr("error 31816"));
    EXPECT_EQ(logOffServer(postgresLogon()), errors::noMatchingConnection);
    ASSERT_EQ(third->database().setTableLogOnInfo(0, postgresLogon().info), errors::none);
    EXPECT_EQ(third->rows({u"t.n"}), "7\n");
}

TEST_F(Logon, TakesEachCharacterOfAPasswordAsItIs) {
    run("DROP ROLE IF EXISTS other; CREATE ROLE other LOGIN SUPERUSER PASSWORD 'a+b%41 c';");
    ServerLogon logon = postgresLogon("a+b%41 c");
    logon.info.userId = u"other";
    EXPECT_EQ(document->addServerTable(u"t", logon), errors::none) << lastErrorText();
}

TEST_F(Logon, KeepsTheLocaleOfTheHost) {
    const ChangedVariable environment("LC_ALL", "C.UTF-8");
    add(u"t");
    EXPECT_STREQ(std::setlocale(LC_CTYPE, nullptr), "C");
}

TEST_F(Logon, OfAnotherUserMakesTheReportsRecordsOutOfDate) {
    add(u"t");
    const auto held = DatabaseReport::open(saveAndForget());
    bool isNext = false;
    for (const TextView customer : {u"first", u"next"}) {
        ServerLogon logon = postgresLogon();
        logon.connectionText = CString(u"ConnSettings=set application_name=") + customer;
        ASSERT_EQ(logOnServer(logon), errors::none) << lastErrorText();
        EXPECT_EQ(held->database().closeForNextReader(true), isNext);
        EXPECT_EQ(held->rows({u"t.n"}), "7\n");
        held->database().closeIdleConnections(false);
        isNext = true;
    }
}

TEST_F(Logon, OutlivesACrashOfTheServer) {
    add(u"t");
    const CString path = saveAndForget();
    ServerLogon logon = postgresLogon();
    ASSERT_EQ(logOnServer(logon), errors::none) << lastErrorText();
    const auto held = DatabaseReport::open(path);
    const PostgresCluster& server = sharedPostgresCluster();
    for (const bool onlyASession : {false, true, false}) {
        ASSERT_EQ(held->rows({u"t.n"}), "7\n");
        if (onlyASession) {
            server.crashSession();
        } else {
            server.stop();
            usleep(60'000);  // a connection that has just answered isn't tested again for a moment
            EXPECT_NE(held->database().testTableConnectivity(0, false), errors::none);
            server.start();
        }
        // A logon to another database must not make the library forget this one.
        runSqlite(folder.path("other.db"), "CREATE TABLE IF NOT EXISTS other (n INT);");
        EXPECT_EQ(DatabaseReport::create()->addFileTable(folder.text("other.db"), u"other"), errors::none);
        EXPECT_EQ(DatabaseReport::open(path)->rows({u"t.n"}), "7\n");
    }
    EXPECT_EQ(held->rows({u"t.n"}), "7\n");
}

TEST_F(Logon, ForOneTableAppliesToTheReportUntilAnotherHasItsOwn) {
    run("CREATE TABLE u AS SELECT 8 AS n; DROP DATABASE IF EXISTS other; CREATE DATABASE other;\n"
        "\\connect other\nCREATE TABLE t AS SELECT 70 AS n; CREATE TABLE u AS SELECT 80 AS n;");
    add(u"t");
    add(u"u");
    const LogOnInfo usual = postgresLogon().info;
    LogOnInfo other = usual;
    other.databaseName = u"other";
    const auto rowsAfter = [&](std::size_t table, const LogOnInfo& info) {
        EXPECT_EQ(database().setTableLogOnInfo(table, info), errors::none);
        return document->rows({u"t.n", u"u.n"});
    };
    EXPECT_EQ(rowsAfter(0, other), "70|80\n");
    EXPECT_EQ(rowsAfter(1, usual), "70|8\n");
    EXPECT_EQ(rowsAfter(0, usual), "7|8\n");

    // The file contains two equal logons as one, so a change applies to both tables again.
    document = DatabaseReport::open(saveAndForget());
    EXPECT_EQ(rowsAfter(0, other), "70|80\n");
}

TEST_F(Logon, SettingsThatACommandChangesAffectNoOtherReport) {
    run("CREATE VIEW zone AS SELECT current_setting('timezone') AS name;"
        "CREATE FUNCTION moves() RETURNS text LANGUAGE plpgsql AS "
        "$$ BEGIN SET timezone = 'Asia/Tokyo'; SET search_path = pg_catalog; RETURN 'moved'; END $$;");
    add(u"zone");
    const std::string usual = document->rows({u"zone.name"});
    const auto author = DatabaseReport::create();
    ASSERT_EQ(author->addServerTable(u"zone"), errors::none);
    ASSERT_EQ(author->addCommand(u"moving", u"SELECT public.moves() AS name"), errors::none);
    ASSERT_EQ(author->addCommand(u"own", u"SELECT current_setting('timezone') AS name"), errors::none);
    EXPECT_EQ(author->rows({u"moving.name"}), "moved\n");
    EXPECT_EQ(author->rows({u"own.name"}), "Asia/Tokyo\n");
    for (const auto& report : {author, document}) EXPECT_EQ(report->rows({u"zone.name"}), usual);
}

TEST_F(Logon, AReportWithAnExpressionOpensBeforeItsLogon) {
    add(u"t");
    RDSQLExpressionFieldDefinition* next = nullptr;
    ASSERT_EQ(document->fieldsOf().getOrCreateSQLExpressionField(u"Next", next), errors::none);
    next->setSQLText(u"\"t\".\"n\" + 1");
    document->addGroup(u"%Next");
    document = DatabaseReport::open(saveAndForget());
    EXPECT_EQ(document->report().prepareSQLExpressionFields(), errors::none);
    ASSERT_EQ(database().setTableLogOnInfo(0, postgresLogon().info), errors::none);
    EXPECT_EQ(document->rows({u"%Next"}), "8\n");
}

TEST_F(Logon, NoPasswordIsKeptOrShown) {
    ServerLogon logon = postgresLogon();
    logon.connectionText =
        u"Old Password=s3cr;TLSKEYPWD=s3cr;AccessToken=s3cr;Note={x password = s3cr};"
        u"ClientSecret=s3cr;Api_Key=s3cr;Pass=s3cr";
    ASSERT_EQ(document->addServerTable(u"t", logon), errors::none) << lastErrorText();
    QEObjectRef connection = database().getTable(0)->getConnection();
    connection.setSessionInfo(u"me", u"s3cr");

    std::string shown = toUtf8(connection.getConnectionString());
    for (LONG i = 0; i < countVisibleProperties(*connection.getProperties()); ++i) {
        CString name;
        Variant value;
        ASSERT_EQ(getVisibleProperty(*connection.getProperties(), i, name, value), errors::none);
        shown += toUtf8(value.textView());
    }
    {
        const ChangedVariable forFiles("TMPDIR", folder.path());
        writeSessionXml({{database().getTable(0)->table()}, {}});
    }
    using std::filesystem::perms;
    EXPECT_EQ(std::filesystem::status(folder.path("qesession.xml")).permissions(),
              perms::owner_read | perms::owner_write);

    document = DatabaseReport::open(saveAndForget());
    std::vector<BYTE> session = readElement(*document->rootStorage(), u"QESession");
    std::erase(session, 0);
    for (const std::string& text :
         {shown, folder.read("qesession.xml"), std::string(session.begin(), session.end())})
        EXPECT_THAT(text, AllOf(HasSubstr(PostgresCluster::user), Not(HasSubstr("s3cr"))));
}

TEST_F(Logon, AFileCanNameOnlyRegisteredDrivers) {
    ServerLogon logon = postgresLogon();
    logon.info.serverName = fromUtf8(sharedPostgresCluster().socketFolder());
    for (const bool isRegistered : {true, false}) {
        document = DatabaseReport::create();
        logon.connectionText = isRegistered ? u"Driver={PostgreSQL Unicode}" : u"Driver=psqlodbcw.so";
        ASSERT_EQ(document->addServerTable(u"t", logon), errors::none) << lastErrorText();
        document = DatabaseReport::open(saveAndForget());
        QEObjectRef connection = database().getTable(0)->getConnection();
        ASSERT_EQ(connection.setConnectionString(connection.getConnectionString()), errors::none);
        connection.writeLogOnInfo(logon.info);
        EXPECT_THAT(document->rows({u"t.n"}), HasSubstr(isRegistered ? "7\n" : "isn't registered"));
    }
}

TEST_F(Logon, AFileCannotSendThePasswordForADataSourceToAnotherMachine) {
    ASSERT_EQ(document->addServerTable(u"t", postgresLogon()), errors::none) << lastErrorText();
    QEObjectRef connection = database().getTable(0)->getConnection();
    ASSERT_EQ(
        connection.setConnectionString(connection.getConnectionString() + u";Servername=elsewhere.invalid"),
        errors::none);
    document = DatabaseReport::open(saveAndForget());
    ASSERT_EQ(database().setTableLogOnInfo(0, postgresLogon().info), errors::none);
    EXPECT_THAT(document->rows({u"t.n"}), HasSubstr("isn't accepted from a report's file"));
}

TEST_F(Logon, AFileCanGiveTheDriverNoOptionsOfItsClientLibrary) {
    for (const char16_t* name : {u"pqopt", u"D5"}) {
        ServerLogon logon = postgresLogon();
        logon.connectionText = CString(name) + u"={application_name=given}";
        document = DatabaseReport::create();
        ASSERT_EQ(document->addServerTable(u"t", logon), errors::none) << lastErrorText();
        ASSERT_EQ(document->addCommand(u"own", u"SELECT current_setting('application_name') AS name"),
                  errors::none);
        EXPECT_EQ(document->rows({u"own.name"}), "given\n");
        document = DatabaseReport::open(saveAndForget());
        ASSERT_EQ(database().setTableLogOnInfo(0, logon.info), errors::none);
        EXPECT_THAT(document->rows({u"t.n"}), HasSubstr("isn't accepted from a report's file"))
            << narrow(name);
    }
}

TEST_F(Logon, AFileCanHaveDriverSettingsButNoneThatWriteFilesOrNameAnotherServer) {
    const std::string driverLog = "/tmp/mylog_*" + std::to_string(getpid()) + ".log";
    const std::pair<const char16_t*, const char*> cases[] = {
        {u"SSLmode=disable;Fetch=50;Socket=4096;A6={SET application_name TO given}", "7\n"},
        // These settings belong to OLE DB and to other servers, so they are ignored.
        {u"OLE DB Services=-4;Location=here;Trusted_Connection=Yes;TDS_Version=7.4", "7\n"},
        {u"DBQ=C:\\shop.mdb;DefaultDir=C:\\;DriverId=25;FIL=MS Access;MaxBufferSize=2048;PageTimeout=5",
         "7\n"},
        {u"Debug=1;CommLog=1", "7\n"},
        {u"B2=1;B3=1;CX=1c1d0bb8", "7\n"},
        {u"Port=5999", "isn't accepted from a report's file"},
        {u"Logdir=/tmp", "isn't accepted from a report's file"},
        {u"Description={x}};Port=5999;y}", "characters that its ODBC driver doesn't accept"},
    };
    for (const auto& [text, expected] : cases) {
        document = DatabaseReport::create();
        ASSERT_EQ(document->addServerTable(u"t", postgresLogon()), errors::none) << lastErrorText();
        QEObjectRef connection = database().getTable(0)->getConnection();
        ASSERT_EQ(connection.setConnectionString(connection.getConnectionString() + u";" + text),
                  errors::none);
        document = DatabaseReport::open(saveAndForget());
        ASSERT_EQ(database().setTableLogOnInfo(0, postgresLogon().info), errors::none);
        EXPECT_THAT(document->rows({u"t.n"}), HasSubstr(expected)) << narrow(text);
        EXPECT_EQ(runShell("ls " + driverLog + " 2>/dev/null | wc -l"), "0\n") << narrow(text);
    }
}

TEST_F(Logon, AFileCanOnlyReadASqliteDataSource) {
    for (const int n : {1, 2}) {
        runSqlite(folder.path(std::to_string(n) + ".db"),
                  "CREATE TABLE t (n INT); INSERT INTO t VALUES (" + std::to_string(n) + ")");
    }
    folder.write("odbc.ini", "[File]\nDriver=libsqlite3odbc.so\nDatabase=" + folder.path("1.db") + "\n");
    const ChangedVariable sources("ODBCINI", folder.path("odbc.ini"));
    for (const auto& [text, expected] :
         {std::pair(u"DSN=File", "1\n"), std::pair(u"DSN=File;Database=2.db;LoadExt=/x.so", "2\n"),
          std::pair(u"DSN=File;UID={x;Database=2.db;}", "1\n")}) {
        document = DatabaseReport::create();
        ASSERT_EQ(document->addFileTable(folder.text("1.db"), u"t"), errors::none);
        QEObjectRef connection = database().getTable(0)->getConnection();
        connection.setDllName(u"odbc");
        ASSERT_EQ(connection.setConnectionString(text), errors::none);
        document = DatabaseReport::open(saveAndForget());
        EXPECT_EQ(document->rows({u"t.n"}), expected) << narrow(text);
        EXPECT_NE(document->addCommand(u"own", u"INSERT INTO t VALUES (3)"), errors::none);
    }
}

// If the process can't write to odbc.ini, drivers don't find the entries of its data sources, so the library
// must pass them on.
TEST_F(Logon, ADataSourceInAReadOnlyFileLeadsToItsServerWithTheGivenAccountAndDatabase) {
    for (const std::string name : {"usual", "other"})
        runSqlite(folder.path(name), "CREATE TABLE t (n TEXT); INSERT INTO t VALUES ('" + name + "')");
    const std::string server = sharedPostgresCluster().socketFolder();
    folder.write("odbc.ini", "[File]\nDriver=SQLite3\nDatabase=" + folder.path("usual") +
                                 "\n[Shop]\nDriver=PostgreSQL Unicode\nServername=" + server +
                                 "\nDatabase=stored\nUsername=stored\nPassword=stored\nOdd{name}=x\n"
                                 "[Own]\nDriver=PostgreSQL Unicode\nServername=" +
                                 server +
                                 "\nDatabase=postgres\nUsername=reporter\nPassword=s3cr;et%7D 'w\"ord\n"
                                 "A6=CREATE TEMP TABLE t (n TEXT)\n");
    const ChangedVariable sources("ODBCINI", folder.path("odbc.ini"));
    ASSERT_EQ(chmod(folder.path("odbc.ini").c_str(), 0444) + chmod(folder.path().c_str(), 0777), 0);
    ServerLogon shop = postgresLogon();
    shop.info.serverName = u"Shop";
    const std::pair<ServerLogon, const char*> cases[] = {
        {{u"qvdb_odbc.dll", {}, {u"File", {}, {}, {}}, {}}, "usual\n"},
        {{u"qvdb_odbc.dll", {}, {u"File", folder.text("other"), {}, {}}, {}}, "other\n"},
        {shop, "7\n"},
        // The driver decodes the password, and knows A6 only in a connection string.
        {{u"qvdb_odbc.dll", {}, {u"Own", {}, {}, {}}, {}}, "7\n"},
    };
    // Takes the rights of the server's user if the tests run as root, who may write to any file.
    const uid_t tester = geteuid();
    struct stat ofServer {};
    ASSERT_EQ(stat(server.c_str(), &ofServer) + seteuid(ofServer.st_uid), 0);
    for (const auto& [logon, row] : cases) {
        document = DatabaseReport::create();
        EXPECT_EQ(document->addServerTable(u"t", logon), errors::none) << lastErrorText();
        EXPECT_EQ(document->rows({u"t.n"}), row);
    }
    ASSERT_EQ(seteuid(tester), 0);
}

TEST_F(Logon, TheDialogReturnsUntilTheLogonWorks) {
    QEObjectRef connection;
    ASSERT_EQ(QEObjectRef::create(nullptr, connection), errors::none);
    connection.setDllName(u"odbc");
    connection.writeLogOnInfo(postgresLogon("").info);
    EXPECT_EQ(connection.connect({.prompt = true}), errors::logonFailed);

    std::vector<const char*> entered{PostgresCluster::password, "wrong"};
    logonSheetHook().exchange([&](QEConnection& asking) {
        const QEPropertySetPtr dialog = asking.dialogProperties();
        const QEPropertySet& controls =
            *dialog->find(u"Logon Page")->children->find(u"PropInfo_TabProperties")->children;
        controls.find(u"Password")->setValue(Variant(fromUtf8(entered.back())));
        entered.pop_back();
        asking.properties().items = dialog->items;
        return LogonSheetAnswer::accepted;
    });
    bool prompted = false;
    EXPECT_EQ(connection.connect({.prompt = true}, &prompted), errors::none) << lastErrorText();
    logonSheetHook().exchange({});
    EXPECT_TRUE(prompted && entered.empty() && connection.isOpen());
}

TEST_F(DatabaseTest, FailuresTellWhatToDo) {
    run("CREATE TABLE t (n INT);");
    folder.write("text.db", "This is no database, though its name says so.");
    EXPECT_EQ(document->addFileTable(folder.text("none.db"), u"t"), errors::dataObjectNotOpened);
    EXPECT_THAT(lastErrorText(),
                AllOf(HasSubstr("none.db\" was not found"), HasSubstr("set the table's location")));
    EXPECT_FALSE(std::filesystem::exists(folder.path("none.db")));
    EXPECT_EQ(document->addFileTable(folder.text("text.db"), u"t"), errors::dataObjectNotOpened);
    EXPECT_THAT(lastErrorText(), HasSubstr("Check that it is a SQLite database"));
    EXPECT_EQ(document->addFileTable(folder.text("data.db"), u"u"), errors::tableNotFound);
    EXPECT_EQ(lastErrorText(), "The table 'u' could not be found.");
    EXPECT_EQ(document->addServerTable(u"t", {u"qvdb_odbc.dll", {}, {u"Nowhere", {}, {}, {}}, {}}),
              errors::logonFailed);
    EXPECT_THAT(lastErrorText(), HasSubstr("Define that data source"));
    EXPECT_EQ(document->addServerTable(u"t", {u"qvdb_odbc.dll", {}, {}, {}}), errors::logonFailed);
    EXPECT_THAT(lastErrorText(), HasSubstr("\"Data File="));
    EXPECT_EQ(
        document->addServerTable(u"t", {u"qvdb_odbc.dll", {}, {folder.text("data.db"), {}, {}, {}}, {}}),
        errors::logonFailed);
    EXPECT_THAT(lastErrorText(), HasSubstr("DllName to \"qvdb_sqlite.dll\""));
    EXPECT_EQ(document->addServerTable(u"t", {u"pqsbaan.dll", {}, {u"Server", {}, {}, {}}, {}}),
              errors::dataObjectNotOpened);
    EXPECT_THAT(lastErrorText(), HasSubstr("no database driver \"qvdb_baan.dll\""));

    folder.write("odbc.ini",
                 "[Unregistered]\nDriver=Nowhere\n[Ansi]\nDriver=psqlodbca.so\n[Büro]\nDriver=x.so\n");
    for (const auto& [source, advice] :
         {std::pair(u"Unregistered", "No ODBC driver of that name"),
          std::pair(u"Ansi", "Use \"PostgreSQL Unicode\""), std::pair(u"Büro", "letters such as umlauts")}) {
        const ChangedVariable sources("ODBCINI", folder.path("odbc.ini"));
        EXPECT_NE(document->addServerTable(u"t", {u"qvdb_odbc.dll", {}, {source, {}, {}, {}}, {}}),
                  errors::none);
        EXPECT_THAT(lastErrorText(), HasSubstr(advice));
    }

    const DatabaseReport::QueryStep replaceFile = [&](QEQueryBuilder&) {
        runSqlite(folder.path("new.db"), "CREATE TABLE t (n INT); INSERT INTO t VALUES (1);");
        std::filesystem::rename(folder.path("new.db"), folder.path("data.db"));
        return errors::none;
    };
    add(u"t");
    EXPECT_THAT(document->rows({u"t.n"}, replaceFile), HasSubstr("replaced or closed meanwhile. Run the"));
    EXPECT_EQ(document->rows({u"t.n"}), "1\n");

    // SQLite itself doesn't notice when a file is replaced by another that was created in the same steps.
    runSqlite(folder.path("new.db"), "CREATE TABLE t (n INT); INSERT INTO t VALUES (2);");
    std::filesystem::copy_file(folder.path("new.db"), folder.path("data.db"),
                               std::filesystem::copy_options::overwrite_existing);
    EXPECT_EQ(document->rows({u"t.n"}), "2\n");

    // The connection is still open, but must not be used to read a deleted file.
    std::filesystem::remove(folder.path("data.db"));
    EXPECT_THAT(document->rows({u"t.n"}), HasSubstr("was not found"));
}

}  // namespace
}  // namespace varnock
