// Databases other than PostgreSQL and SQLite: MariaDB, and one with an unknown driver.
#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "database/queries/field_reader.h"
#include "fields/definitions/parameter_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "rows/parameters/prompting_value.h"
#include "rows/selection/condition_tree.h"
#include "rows/selection/selection_walker.h"
#include "support/database_report.h"
#include "support/turkish_letters.h"

namespace varnock {
namespace {

using testing::HasSubstr;

// Returns the rows that the server finds for a selection.
std::string rowsWhere(DatabaseReport& document, const CString& column, const CString& selection) {
    RDFormulaFieldDefinition& formula = document.addFormula(u"where " + selection, selection);
    const FieldReference used(&formula);
    EXPECT_EQ(formula.compile(), errors::none) << lastErrorText();
    SelectionConditionTree tree;
    analyzeSelectionFormula(formula, {}, tree);
    return document.rows({column}, [&](QEQueryBuilder& query) { return query.setSelection(tree); });
}

class MariaDbTest : public DatabaseTest {
protected:
    void SetUp() override {
        server.run(
            "CREATE OR REPLACE DATABASE archive; CREATE OR REPLACE DATABASE shop CHARACTER SET utf8mb4;");
    }
    std::string run(const std::string& statements) const { return server.run("USE shop; " + statements); }
    void add(const CString& table) {
        ASSERT_EQ(document->addServerTable(table, mariaDbLogon()), errors::none) << lastErrorText();
    }

    const MariaDbServer& server = sharedMariaDbServer();
};

// The library must not cancel with the driver's own function: between two requests to the server, this
// function would free the rows that are being read.
TEST_F(MariaDbTest, AQueryCanBeCancelledAtAnyStep) {
    run("CREATE TABLE orders AS SELECT seq AS n FROM seq_1_to_6000; CREATE VIEW slow AS SELECT SLEEP(20) AS "
        "n;");
    add(u"orders");
    add(u"slow");
    using namespace std::chrono;
    const auto rowsUntil = [&](microseconds cancelled, const CString& column) {
        JobCancel cancel;
        const JobScope job(cancel);
        const std::jthread user([&] {
            std::this_thread::sleep_for(cancelled);
            cancel.request();
        });
        return document->rows({column});
    };
    for (int i = 0; i < 100; ++i) rowsUntil(i * 200us, u"orders.n");
    const auto start = steady_clock::now();
    EXPECT_THAT(rowsUntil(200ms, u"slow.n"), HasSubstr("error 14597"));
    EXPECT_LT(steady_clock::now() - start, 10s);
}

TEST_F(MariaDbTest, ValuesAreThoseThatTheServerShows) {
    struct Case {
        const char *declared, *inserted;
        ValueType type;
        std::string read;
    };
    const Case cases[] = {
        {"float", "19.99", ValueType::number, "19.99"},
        {"float", "1234567", ValueType::number, "1234567"},
        {"double", "1234567.875", ValueType::number, "1234567.875"},
        {"decimal(38,10)", "-12345678.0123456789", ValueType::number, "-12345678.0123457"},
        {"bigint unsigned", "18446744073709551615", ValueType::number, "1.84467440737096e+19"},
        {"time", "'23:59:59'", ValueType::time, "23:59:59"},
        {"time", "'24:00:00'", ValueType::time, ""},
        {"time", "'-12:30:00'", ValueType::time, ""},
        {"time", "'838:59:59'", ValueType::time, ""},
        {"date", "'0000-00-00'", ValueType::date, ""},
        {"date", "'2024-00-10'", ValueType::date, ""},
        {"datetime(6)", "'2024-02-29 23:59:59.999999'", ValueType::dateTime, "2024-02-29 23:59:59"},
        {"enum('a','b')", "'b'", ValueType::string, "b"},
        {"varchar(9) character set latin1", "'Zoë'", ValueType::string, "Zoë"},
        // The lower bytes of these letters look like half a surrogate pair of UTF-16.
        {"varchar(9)", "'ØÛ\U0001F600ü'", ValueType::string, "ØÛ\U0001F600ü"},
        {"varchar(9)", "''", ValueType::string, ""},
        {"json", "'{\"a\": 1}'", ValueType::persistentMemo, "{\"a\": 1}"},
    };
    std::string columns = "id int", values = "2";
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        columns += ", c" + std::to_string(i) + " " + cases[i].declared;
        values += std::string(", ") + cases[i].inserted;
    }
    run("SET sql_mode = ''; CREATE TABLE t (" + columns +
        "); INSERT INTO t (id) VALUES (1); INSERT INTO t VALUES (" + values +
        "); INSERT INTO t (id) VALUES (3);");
    add(u"t");
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        SCOPED_TRACE(std::string(cases[i].declared) + " " + cases[i].inserted);
        RDFieldDefinition& field = document->field(fromUtf8("t.c" + std::to_string(i)));
        EXPECT_EQ(field.valueType(), cases[i].type);
        EXPECT_EQ(document->rowsOf({&field}), "\n" + cases[i].read + "\n\n");
    }
}

// For some types, MariaDB's driver writes a length only for nulls, so the null of an earlier row could
// remain.
TEST_F(MariaDbTest, NullsStayInTheirRows) {
    run("CREATE TABLE t (flag bit(1)); INSERT INTO t SELECT NULLIF(seq % 3, 2) FROM seq_1_to_3000;");
    add(u"t");
    std::string expected;
    for (int i = 0; i < 1000; ++i) expected += "1\n\n0\n";
    EXPECT_TRUE(document->rows({u"t.flag"}) == expected);
}

TEST_F(MariaDbTest, AUserWhoMayReadOnlySomeColumnsCanReportOnThese) {
    run("CREATE TABLE staff (id int, `the ``name` varchar(20), wage int); CREATE TABLE Staff (no int);"
        "CREATE OR REPLACE DATABASE Shop; CREATE TABLE Shop.staff (other int);"
        "INSERT INTO staff VALUES (1, 'Ida', 5); CREATE OR REPLACE USER clerk IDENTIFIED BY 'pass word';"
        "GRANT SELECT (id, `the ``name`), UPDATE (wage) ON staff TO clerk;"
        "GRANT SELECT (other) ON Shop.staff TO clerk;"
        "GRANT SELECT ON Staff TO clerk; GRANT SELECT ON archive.* TO clerk;");
    for (const char* database : {"shop", "archive"}) {
        for (const char16_t* mode : {u"", u"ANSI_QUOTES"}) {
            ServerLogon logon = mariaDbLogon(database);
            logon.info.userId = u"clerk";
            logon.connectionText += CString(u";INITSTMT={SET sql_mode = '") + mode + u"'}";
            const auto report = DatabaseReport::create();
            ASSERT_EQ(report->addServerTable(u"shop.staff", logon), errors::none) << lastErrorText();
            EXPECT_EQ(report->rows({u"staff.id", u"staff.the `name"}), "1|Ida\n");
        }
    }
}

TEST_F(MariaDbTest, ColumnsThatTheUserMayNoLongerReadFailWithTheServersReason) {
    run("CREATE TABLE staff (id int, wage int); INSERT INTO staff VALUES (1, 5);"
        "CREATE OR REPLACE USER clerk IDENTIFIED BY 'pass word'; GRANT SELECT ON staff TO clerk;");
    ServerLogon logon = mariaDbLogon();
    logon.info.userId = u"clerk";
    ASSERT_EQ(document->addServerTable(u"staff", logon), errors::none) << lastErrorText();
    run("REVOKE SELECT ON staff FROM clerk; GRANT SELECT (id) ON staff TO clerk;");
    DWORD differences = 0;
    EXPECT_EQ(document->database().verifyDatabase({}, differences), errors::none) << lastErrorText();
    EXPECT_EQ(document->rows({u"staff.id"}), "1\n");
    EXPECT_THAT(document->rows({u"staff.wage"}), HasSubstr("denied to user"));
}

TEST_F(MariaDbTest, AHostInTurkishLogsOn) {
    const TurkishLetters letters;
    server.run("CREATE TABLE archive.t AS SELECT 7 AS n;");
    ASSERT_EQ(document->addServerTable(u"t", mariaDbLogon("archive")), errors::none) << lastErrorText();
    EXPECT_EQ(document->rows({u"t.n"}), "7\n");
}

TEST_F(MariaDbTest, ATemporaryTableOfAProcedureHidesNoTableFromOtherReports) {
    run("CREATE TABLE t (n int); INSERT INTO t VALUES (7);\nDELIMITER //\n"
        "CREATE PROCEDURE covers() BEGIN CREATE TEMPORARY TABLE IF NOT EXISTS t AS SELECT 8 AS n; "
        "SELECT 9 AS n; END //\n");
    add(u"t");
    const auto author = DatabaseReport::create();
    ASSERT_EQ(author->addServerTable(u"covers", mariaDbLogon()), errors::none) << lastErrorText();
    EXPECT_EQ(author->rows({u"covers.n"}), "9\n");
    EXPECT_EQ(document->rows({u"t.n"}), "7\n");
}

TEST_F(MariaDbTest, LongValuesStayInTheirRows) {
    run("CREATE TABLE t (id int, note text, picture longblob);"
        "INSERT INTO t VALUES (1, 'Dear Anna', NULL), (2, REPEAT('Øë', 15000), REPEAT('p', 100000)),"
        "(3, CONCAT('Dear Carl', REPEAT('\U0001F600', 9000)), REPEAT('q', 2000)), (4, '', '');");
    add(u"t");
    EXPECT_TRUE(document->rows({u"t.id", u"t.note", u"t.picture"}) ==
                run("SELECT id, note, IFNULL(picture, '') FROM t"));
}

// Other databases on the server have tables with the same names.
TEST_F(MariaDbTest, TablesAreThoseOfTheLogonsDatabaseUnlessAnotherIsNamed) {
    run("CREATE TABLE events (n int); INSERT INTO events VALUES (1);"
        "CREATE TABLE orders (n int); INSERT INTO orders VALUES (2);"
        "CREATE TABLE archive.orders (n int); INSERT INTO archive.orders VALUES (3);"
        "CREATE TABLE archive.Orders (n int); INSERT INTO archive.Orders VALUES (4);");
    for (const char16_t* name : {u"EVENTS", u"shop.orders", u"Archive.orders", u"archive.Orders"}) add(name);
    EXPECT_EQ(document->rows({u"events.n", u"orders.n", u"orders_1.n", u"Orders_2.n"}), "1|2|3|4\n");

    // After a logon to another database, the report reads its tables there.
    run("CREATE TABLE archive.events (n int); INSERT INTO archive.events VALUES (10);");
    ASSERT_EQ(database().setTableLogOnInfo(0, mariaDbLogon("archive").info), errors::none) << lastErrorText();
    EXPECT_EQ(document->rows({u"events.n", u"orders.n", u"orders_1.n"}), "10|3|3\n");
}

TEST_F(MariaDbTest, NullsAreFoundWhereTheReportShowsThem) {
    run("SET sql_mode = ''; CREATE TABLE t (id int, shipped date, packed datetime, took time);"
        "INSERT INTO t VALUES (1, '2024-01-02', '2024-01-02 03:04:05', '12:00:00'), (2, NULL, NULL, NULL),"
        "(3, '0000-00-00', '0000-00-00', '24:00:00'), (4, '2024-02-00', '2024-02-00', '-00:00:01');");
    add(u"t");
    for (const CString name : {u"{t.shipped}", u"{t.packed}", u"{t.took}"}) {
        EXPECT_EQ(rowsWhere(*document, u"t.id", u"IsNull(" + name + u")"), "2\n3\n4\n") << toUtf8(name);
        EXPECT_EQ(rowsWhere(*document, u"t.id", u"not IsNull(" + name + u")"), "1\n") << toUtf8(name);
    }
}

TEST_F(MariaDbTest, YearsAreComparedAsNumbers) {
    run("CREATE TABLE t (id int, founded year); INSERT INTO t VALUES (1, 0), (2, 1999), (3, 2025);");
    add(u"t");
    EXPECT_EQ(rowsWhere(*document, u"t.id", u"{t.founded} >= 1"), "2\n3\n");
    EXPECT_EQ(rowsWhere(*document, u"t.id", u"{t.founded} <> 25"), "1\n2\n3\n");
}

// MariaDB's collations treat "u" and "ü" as equal, and "a" and "A" too, but the report shows the difference.
TEST_F(MariaDbTest, DistinctRecordsDifferAsTheReportShowsThem) {
    run("CREATE TABLE t (id int, name varchar(20), note text, made date);"
        "INSERT INTO t VALUES (1, 'Muller', 'a', '2024-01-02'), (1, 'Müller', 'a', '2024-01-02'), "
        "(1, 'Müller', 'A', '2024-01-02'), (1, 'Müller ', 'A', '2024-01-02'), (1, NULL, 'A', '2024-01-02'), "
        "(1, 'Muller', 'a', '2024-01-02');");
    add(u"t");
    const auto distinct = [](QEQueryBuilder& query) { return query.setDistinct(true); };
    EXPECT_EQ(document->rows({u"t.id", u"t.name", u"t.note", u"t.made"}, distinct),
              "1|Muller|a|2024-01-02\n1|Müller|a|2024-01-02\n1|Müller|A|2024-01-02\n1||A|2024-01-02\n");
}

TEST_F(MariaDbTest, CommandsMeanWhatTheyDoOnTheServer) {
    run("CREATE TABLE t (id int, region varchar(20)); INSERT INTO t VALUES (1, 'it\\'s'), (2, 'b\\\\'), (3, "
        "'c'); CREATE SEQUENCE runs;");
    add(u"t");
    struct Case {
        const char16_t* text;
        const char16_t* value;
        std::string rows;
    };
    const Case cases[] = {
        {u"SELECT id FROM t # the 'others'\nWHERE id > 2", u"", "3\n"},
        {u"SELECT id FROM t -- the 'others'\nWHERE id > 2", u"", "3\n"},
        {u"SELECT 5--3 AS id", u"", "8\n"},
        {u"SELECT id FROM t WHERE region = 'it\\'s'", u"", "1\n"},
        {u"SELECT id FROM t WHERE region = \"it's\"", u"", "1\n"},
        {u"SELECT id FROM t WHERE region = \"{?P}\"", u"it's", "1\n"},
        {u"SELECT id FROM t WHERE region = \"it's{?P}\"", u"", "1\n"},
        {u"SELECT CONCAT('{?P}', region) AS id FROM t WHERE id = 3", u"abc", "abcc\n"},
        {u"SELECT HEX('{?P}') AS id", u"ØÛ", "C398C39B\n"},
        {u"SELECT id FROM t ORDER BY id LIMIT {?P}", u"2", "1\n2\n"},
        // The sequence begins at 1, because a command doesn't run when it is added.
        {u"SELECT NEXTVAL(runs) AS id", u"", "1\n"},
        {u"SELECT id FROM t WHERE region = '{?P}'", u"b\\", "2\n"},
    };
    std::vector<CString> shown;
    for (const Case& one : cases) {
        SCOPED_TRACE(narrow(one.text));
        const CString name = fromUtf8("c" + std::to_string(&one - cases));
        ASSERT_EQ(document->addCommand(name, one.text), errors::none) << lastErrorText();
        const auto setParameter = [&](QEQueryBuilder& query) {
            RDPromptingVarFieldDefinition* parameter = document->fieldsOf().findParameterFieldByName(u"P");
            if (parameter) {
                EXPECT_EQ(query.setParameterValue({parameter, one.value}), errors::none);
            }
            return query.getSqlStatements(shown);
        };
        EXPECT_EQ(document->rows({name + u".id"}, setParameter), one.rows);
    }
    // The library closes the text in front of the parameter with a quote, which the backslash would escape.
    EXPECT_NE(document->addCommand(u"open", u"SELECT id FROM t WHERE region = 'b\\{?P}'"), errors::none);
    EXPECT_THAT(lastErrorText(), HasSubstr("isn't closed"));
    // A host may set the SQL text that it is shown, so it must give the same rows.
    EXPECT_EQ(run(toUtf8(shown.back())), "2\n") << toUtf8(shown.back());
}

// The library itself joins a command with a table, but the server must still calculate the expressions.
TEST_F(MariaDbTest, TheServerCalculatesExpressionsEvenBesideACommand) {
    run("CREATE TABLE t (id int, pieces int, took time); INSERT INTO t VALUES (1, 5, '00:01:05');");
    add(u"t");
    ASSERT_EQ(document->addCommand(u"c", u"SELECT id FROM t"), errors::none) << lastErrorText();
    document->link(u"t.id", u"c.id");
    RDSQLExpressionFieldDefinition* expression = nullptr;
    ASSERT_EQ(document->fieldsOf().getOrCreateSQLExpressionField(u"Any", expression), errors::none);
    const FieldReference used(expression);
    expression->setSQLText(u"t.pieces / 2 + TIME_TO_SEC(t.took)");
    ASSERT_EQ(expression->prepare(), errors::none) << lastErrorText();
    EXPECT_EQ(document->rows({u"%Any", u"c.id"}), "67.5|1\n");
    expression->setSQLText(u"c.id + 1");
    EXPECT_NE(expression->prepare(), errors::none);
    EXPECT_THAT(lastErrorText(), testing::HasSubstr("a command's columns"));
    // An expression without columns needs no table.
    ASSERT_EQ(document->database().removeTable(u"t", true), errors::none);
    expression->setSQLText(u"1 + 1");
    for (int run = 0; run < 2; ++run) EXPECT_EQ(document->rows({u"%Any", u"c.id"}), "2|1\n");
}

TEST_F(MariaDbTest, CommandsJoinTextsThatTheServerTakesForEqual) {
    run("CREATE TABLE t (name varchar(9)); INSERT INTO t VALUES ('al'), ('AL'), ('Bo');"
        "CREATE TABLE u (name varchar(9), code varchar(9) COLLATE utf8mb4_bin, cased varchar(9) CHARACTER "
        "SET latin1 COLLATE latin1_general_cs); INSERT INTO u VALUES ('AL', 'AL', 'AL');");
    add(u"t");
    ASSERT_EQ(document->addCommand(u"c", u"SELECT name, code, cased, UPPER(name) AS made FROM u"),
              errors::none);
    for (const auto& [column, expected] :
         {std::pair(u"c.name", "al\nAL\n"), {u"c.code", "AL\n"}, {u"c.cased", "AL\n"}, {u"c.made", "AL\n"}}) {
        database().links = {};
        document->link(u"t.name", column);
        EXPECT_EQ(document->rows({u"t.name"}), expected) << narrow(column);
    }
}

// MariaDB has no full outer join, so the library must join the tables itself.
TEST_F(MariaDbTest, BothTablesOfALinkCanKeepAllTheirRows) {
    run("CREATE TABLE a (n integer); INSERT INTO a VALUES (1), (2);"
        "CREATE TABLE b AS SELECT n + 1 AS n FROM a;");
    add(u"a");
    add(u"b");
    document->link(u"a.n", u"b.n", QEJoinType::fullOuter);
    EXPECT_EQ(document->rows({u"a.n", u"b.n"}), "1|\n2|2\n|3\n");
}

// MariaDB's driver doesn't expect rows from this statement, and would leave them for the next one to read.
TEST_F(MariaDbTest, AStatementThatFailsDoesNotAffectTheNext) {
    run("CREATE TABLE t (id int); INSERT INTO t VALUES (1), (2);");
    add(u"t");
    static_cast<void>(document->addCommand(u"odd", u"VALUES (1, 'a'), (2, 'b')"));
    EXPECT_EQ(document->rows({u"t.id"}), "1\n2\n");
}

TEST_F(MariaDbTest, StatementsThatReturnNoRowsAreRefusedBeforeTheyRun) {
    run("CREATE TABLE t (id int); INSERT INTO t VALUES (1), (2);");
    add(u"t");
    for (const char16_t* text : {u"DELETE FROM t", u"/* old */ drop table t", u"INSERT INTO t SELECT 3"}) {
        EXPECT_NE(document->addCommand(u"change", text), errors::none);
        EXPECT_THAT(lastErrorText(), HasSubstr("returns no rows"));
    }
    EXPECT_EQ(document->rows({u"t.id"}), "1\n2\n");
    EXPECT_EQ(document->addCommand(u"change", u"DELETE FROM t RETURNING id"), errors::none);
}

// MariaDB's driver would read the rows of a prepared statement with the columns that the table had before.
TEST_F(MariaDbTest, CommandsReadTablesThatHaveChangedSinceTheLastRun) {
    run("CREATE TABLE t (id int, sold int); INSERT INTO t VALUES (1, 10);");
    add(u"t");
    ASSERT_EQ(document->addCommand(u"c", u"SELECT * FROM t"), errors::none) << lastErrorText();
    EXPECT_EQ(document->rows({u"c.id", u"c.sold"}), "1|10\n");
    run("CREATE OR REPLACE TABLE t (sold int, id int); INSERT INTO t VALUES (10, 1);");
    EXPECT_EQ(document->rows({u"c.id", u"c.sold"}), "1|10\n");
}

TEST_F(MariaDbTest, ProceduresHaveParametersThatGiveValues) {
    run("CREATE TABLE t (id int); INSERT INTO t VALUES (1), (2), (3);"
        "\nDELIMITER //\nCREATE PROCEDURE some(IN least int, INOUT factor int, OUT found int) BEGIN "
        "SELECT COUNT(*) INTO found FROM t; SELECT id * IFNULL(factor, 10) AS id FROM t WHERE id >= least; "
        "END//\n"
        "CREATE PROCEDURE archive.some(IN other int) SELECT 0 AS id//");
    const SuppliedParameters supplied{{u"least", {{{Variant(LONG{2}), {}}}}}};
    ASSERT_EQ(document->addServerTable(u"some", mariaDbLogon(), {.supplied = &supplied}), errors::none)
        << lastErrorText();
    EXPECT_EQ(document->fieldsOf().getFields(FieldKind::parameter).size(), 2u);
    EXPECT_EQ(document->rows({u"some.id"},
                             [&](QEQueryBuilder& query) {
                                 const double two = 200;
                                 return query.setParameterValue(
                                     {document->fieldsOf().findParameterFieldByName(u"least"), &two});
                             }),
              "20\n30\n");
}

// The threads need separate connections, because MariaDB's driver can't share one.
TEST_F(MariaDbTest, QueriesRunAtOnceOnSeveralThreads) {
    run("CREATE TABLE t (n int, s varchar(9)); INSERT INTO t SELECT seq, 'row' FROM seq_1_to_5000;");
    add(u"t");
    ASSERT_TRUE(document->doSaveCopy(folder.text("report.rpt"), false, 0)) << lastErrorText();
    const std::string all = document->rows({u"t.n", u"t.s"});
    std::vector<std::future<bool>> readers;
    for (int i = 0; i < 4; ++i) {
        readers.push_back(std::async(std::launch::async, [&] {
            const auto report = DatabaseReport::open(folder.text("report.rpt"));
            QEFieldReader outer(report->database(), false);
            bool gotRow = false;
            return !outer.addField(report->field(u"t.n")) && !outer.prepare() && !outer.fetchNext(gotRow) &&
                   report->rows({u"t.n", u"t.s"}) == all && !outer.fetchNext(gotRow) && gotRow;
        }));
    }
    for (std::future<bool>& reader : readers) EXPECT_TRUE(reader.get());
}

// The driver is SQLite's, whose columns may contain values of any type.
TEST_F(DatabaseTest, ValuesFromAnUnknownDriverAreChecked) {
    run("CREATE TABLE t (code VARCHAR(10), note TEXT, n INTEGER, at TIMESTAMP);"
        "INSERT INTO t VALUES (printf('%035d', 7), 'Dear Anna', 70000, '2024-02-29 01:02:03'),"
        "('b', printf('%02000d', 5), 123456789012, '12024-01-01 00:00:00'), ('', 'Dear Carl', "
        "434.99999999999994, NULL);");
    const ServerLogon logon{u"qvdb_odbc.dll", {}, {u"-", folder.text("data.db"), {}, {}}, u"Driver=SQLite3"};
    ASSERT_EQ(document->addServerTable(u"T", logon), errors::none) << lastErrorText();
    EXPECT_EQ(document->rows({u"t.code", u"t.n", u"t.at"}),
              "0000000000|70000|2024-02-29 01:02:03\nb||\n|435|\n");
    // The file's dates are texts, which the driver compares with "2024-02-29 01:02:03.000".
    EXPECT_THAT(rowsWhere(*document, u"t.n", u"{t.at} = DateTime(2024, 2, 29, 1, 2, 3)"), HasSubstr("70000"));
    EXPECT_EQ(rowsWhere(*document, u"t.n", u"{t.n} in [435, 70000]"), "70000\n435\n");
    EXPECT_NE(document->addCommand(u"bad", u"SELECT nothing"), errors::none);
    EXPECT_EQ(document->addCommand(u"good", u"SELECT * FROM t"), errors::none) << lastErrorText();
    EXPECT_EQ(document->rows({u"t.note", u"t.n"}),
              "Dear Anna|70000\n" + std::string(1999, '0') + "5|\nDear Carl|435\n");
}

}  // namespace
}  // namespace varnock
