// Values of every type, joins, commands and procedures, on their way from real databases into records.
#include <gmock/gmock.h>
#include <malloc.h>

#include <future>
#include <set>
#include <sstream>
#include <thread>

#include "database/queries/field_reader.h"
#include "fields/definitions/parameter_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "rows/parameters/prompting_value.h"
#include "support/database_report.h"

namespace varnock {
namespace {

using testing::HasSubstr;

std::string sortedLines(const std::string& text) {
    std::multiset<std::string> lines;
    std::istringstream in(text);
    for (std::string line; std::getline(in, line);) lines.insert(line);
    std::string sorted;
    for (const std::string& line : lines) sorted += line + "\n";
    return sorted;
}

using Reading = EachDriverTest;
VARNOCK_FOR_EACH_DRIVER(Reading);

TEST_P(Reading, EveryTypeComesAsItWasInserted) {
    struct Case {
        std::string sqlite, postgres, inserted;
        ValueType type;
        std::string read;
        DWORD length = storedLength(type);
    };
    const std::string longText = std::string(20'000, 'x') + "\U0001F600";
    const Case cases[] = {
        {"", "smallint", "-7", ValueType::int16s, "-7"},
        {"", "integer", "70000", ValueType::int32s, "70000"},
        {"INTEGER", "bigint", "9007199254740", ValueType::number, "9007199254740"},
        {"DECIMAL(9,3)", "numeric(9,3)", "1.005", ValueType::number, "1.005"},
        {"REAL", "real", "0.57", ValueType::number, "0.57"},
        {"DOUBLE", "float8", "-1.5e300", ValueType::number, "-1.5e+300"},
        {"MONEY", "money", "1234.56", ValueType::currency, "1234.56"},
        {"BOOLEAN", "boolean", "true", ValueType::boolean, "1"},
        {"DATE", "date", "'1899-12-29'", ValueType::date, "1899-12-29"},
        {"", "date", "'infinity'", ValueType::date, "9999-12-31"},
        {"", "date", "'-infinity'", ValueType::date, "0001-01-01"},
        {"TIME", "time", "'23:59:59.999999'", ValueType::time, "23:59:59"},
        {"DATETIME", "timestamp", "'2024-02-29T23:59:59.999999'", ValueType::dateTime, "2024-02-29 23:59:59"},
        {"CHAR(10)", "char(10)", "' Zoë \U0001F600  '", ValueType::string, " Zoë \U0001F600", 22},
        {"VARCHAR(300)", "varchar(300)", "'" + std::string(300, 'v') + "'", ValueType::string,
         std::string(300, 'v'), 602},
        {"VARCHAR", "varchar", "'" + longText + "'", ValueType::string, longText, maxStringLength},
        {"TEXT", "text", "'" + std::string(70'000, 't') + "'", ValueType::string, std::string(65'534, 't'),
         maxStringLength},
        {"TEXT", "text", "'{\\rtf1 {\\pict " + std::string(300'000, '0') + "}End}'", ValueType::string,
         "{\\rtf1 {}End}", maxStringLength},
        {"TEXT", "text",
         "'<STYLE>" + std::string(70'000, 'a') + "</style ><!--" + std::string(70'000, 'b') + "--><p>Hello'",
         ValueType::string, "<p>Hello", maxStringLength},
        {"TEXT", "text", "'<img src=\"data:image/png;base64," + std::string(300'000, '0') + "\">End'",
         ValueType::string, "<img src=\"data:image/png;base64,\">End", maxStringLength},
        {"CLOB", "", "'memo  '", ValueType::persistentMemo, "memo", maxStringLength},
        {"BLOB SUB_TYPE TEXT", "", "'A Drama'", ValueType::string, "A Drama", maxStringLength},
        {"BLOB", "bytea", "'" + longText + longText + "'", ValueType::blob, longText + longText},
        {"UUID", "uuid", "'a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'", ValueType::string,
         "a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11", maxStringLength},
        {"", "inet", "'10.0.1.7/8'", ValueType::string, "10.0.1.7/8", maxStringLength},
        {" ", "", "2.5", ValueType::number, "2.5"},
        // A column in SQLite may contain values that don't fit its declared type.
        {"INTEGER", "", "''", ValueType::number, ""},
        {"DATE", "", "'2023-02-30'", ValueType::date, ""},
        {"DATE", "", "'20240102'", ValueType::date, "2024-01-02"},
        {"DATE", "", "20241302", ValueType::date, "1970-08-23"},
        {"DATETIME", "", "'20240102'", ValueType::dateTime, "2024-01-02 00:00:00"},
        {"DATETIME", "", "'20240102030405'", ValueType::dateTime, "2024-01-02 03:04:05"},
        {"TIMESTAMP", "", "1700000000", ValueType::dateTime, "2023-11-14 22:13:20"},
        {"TIMESTAMP", "", "-86400000000", ValueType::dateTime, "1967-04-07 00:00:00"},
        {"TIMESTAMP", "", "1700000000000000", ValueType::dateTime, "2023-11-14 22:13:20"},
        {"TIMESTAMP", "", "-62135596800", ValueType::dateTime, "0001-01-01 00:00:00"},
        {"TIMESTAMP", "", "253402300799", ValueType::dateTime, "9999-12-31 23:59:59"},
        {"TIMESTAMP", "", "'2024-01-05 01:30 PM'", ValueType::dateTime, "2024-01-05 13:30:00"},
        {"TIME", "", "'12:30am'", ValueType::time, "00:30:00"},
        {"TIME", "", "'1:30 PM'", ValueType::time, "13:30:00"},
        {"VARCHAR(2)", "", "'CUST-00012'", ValueType::string, "CUST-00012", 6},
        {"TEXT", "", "'a' || char(0, 98, 0)", ValueType::string, "a\uFFFDb", maxStringLength},
    };
    std::vector<const Case*> used;
    std::string columns = "id integer", values = "2";
    for (const Case& one : cases) {
        const std::string& declared = onServer() ? one.postgres : one.sqlite;
        if (declared.empty()) continue;
        columns += ", c" + std::to_string(used.size()) + " " + declared;
        values += ", " + one.inserted;
        used.push_back(&one);
    }
    run("CREATE TABLE t (" + columns + "); INSERT INTO t (id) VALUES (1); INSERT INTO t VALUES (" + values +
        "); INSERT INTO t (id) VALUES (3);");
    add(u"t");
    for (std::size_t i = 0; i < used.size(); ++i) {
        SCOPED_TRACE(used[i]->sqlite + " / " + used[i]->postgres);
        RDFieldDefinition& field = document->field(fromUtf8("t.c" + std::to_string(i)));
        EXPECT_EQ(field.valueType(), used[i]->type);
        EXPECT_EQ(field.usualLength(), used[i]->length);
        // In SQLite, texts may be longer than their column declares.
        const bool isLimited = onServer() || used[i]->type != ValueType::string;
        EXPECT_EQ(field.valueLength(), isLimited ? used[i]->length : maxStringLength);
        const std::string read = document->rowsOf({&field});
        EXPECT_TRUE(read == "\n" + used[i]->read + "\n\n") << read.size() << ": " << read.substr(0, 200);
    }
}

TEST_P(Reading, TextsOfAUnionAreNotCut) {
    run("CREATE TABLE a (t varchar(9)); INSERT INTO a VALUES ('long text');"
        "CREATE TABLE b (t varchar(4)); INSERT INTO b VALUES ('text');"
        "CREATE VIEW v AS SELECT t FROM a UNION ALL SELECT t FROM b;"
        "CREATE VIEW o AS SELECT t FROM a UNION ALL SELECT t FROM b ORDER BY t;");
    for (const CString view : {u"v", u"o"}) {
        document = DatabaseReport::create();
        add(view);
        EXPECT_EQ(document->rows({view + u".t"}), "long text\ntext\n");
    }
    if (onServer()) return;
    ASSERT_EQ(document->addCommand(u"c", u"SELECT length(t) AS t FROM a UNION ALL SELECT t FROM b"),
              errors::none);
    EXPECT_EQ(document->rows({u"c.t"}), "9\ntext\n");

    run("CREATE TABLE d (day date, n integer); INSERT INTO d VALUES ('2024-02-29', 5), ('2023-02-30', 7);"
        "CREATE VIEW totals AS SELECT 'Total' AS n, NULL AS day UNION ALL SELECT n, day FROM d;");
    add(u"totals");
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(document->rows({u"totals.n", u"totals.day"}), "Total|\n5|2024-02-29\n7|\n");
        DWORD differences = 0;
        EXPECT_EQ(database().verifyDatabase({}, differences), errors::none);
        EXPECT_EQ(differences, 0u);
    }
    run("CREATE VIEW sorted AS SELECT t AS n FROM a UNION ALL SELECT n FROM d ORDER BY n;");
    add(u"sorted");
    EXPECT_EQ(document->rows({u"sorted.n"}), "5\n7\nlong text\n");
    ASSERT_EQ(document->addCommand(u"moves",
                                   u"SELECT 'Opening' AS day, '1' AS n FROM d WHERE n = {?N} "
                                   u"UNION ALL SELECT day, n FROM d WHERE n = {?N}"),
              errors::none);
    EXPECT_EQ(document->field(u"moves.day").valueType(), ValueType::string);
    EXPECT_EQ(document->field(u"moves.n").valueType(), ValueType::number);

    run("DELETE FROM a; DELETE FROM b;"
        "CREATE VIEW empty AS SELECT length(t) AS t, 1 AS n FROM a UNION ALL SELECT upper(t), count(*) FROM "
        "b;");
    add(u"empty");
    EXPECT_EQ(document->field(u"empty.t").valueType(), ValueType::string);
    EXPECT_EQ(document->field(u"empty.n").valueType(), ValueType::number);
}

TEST_P(Reading, JoinsGiveWhatHandWrittenOnesDo) {
    run("CREATE TABLE a (k integer, x integer); INSERT INTO a VALUES (1, 10), (2, 20), (NULL, 30), (4, 1);"
        "CREATE TABLE b (k integer, y integer); INSERT INTO b VALUES (2, 5), (2, 20), (3, 7);"
        "CREATE TABLE c (k integer, z integer); INSERT INTO c VALUES (5, 50), (7, 70), (9, 90);");
    for (const char16_t* table : {u"a", u"b", u"c", u"a"}) add(table);
    struct Link {
        const char16_t *from, *to;
        QEJoinType join = QEJoinType::inner;
        QELinkOperator comparison = QELinkOperator::equal;
    };
    using enum QEJoinType;
    const std::pair<std::vector<Link>, std::string> cases[] = {
        {{}, "a CROSS JOIN b"},
        {{{u"a.k", u"b.k"}}, "a JOIN b ON a.k = b.k"},
        {{{u"a.k", u"b.k", leftOuter}, {u"a.x", u"b.y", leftOuter}},
         "a LEFT JOIN b ON a.k = b.k AND a.x = b.y"},
        {{{u"a.k", u"b.k", rightOuter}}, "a RIGHT JOIN b ON a.k = b.k"},
        {{{u"a.k", u"b.k", fullOuter}}, "a FULL JOIN b ON a.k = b.k"},
        {{{u"a.k", u"b.k", lookupSeries}}, "a LEFT JOIN b ON a.k = b.k"},
        {{{u"a.k", u"b.k", inner, QELinkOperator::less}}, "a JOIN b ON a.k < b.k"},
        {{{u"b.y", u"c.k"}, {u"a.k", u"b.k", leftOuter}}, "a LEFT JOIN (b JOIN c ON b.y = c.k) ON a.k = b.k"},
        {{{u"a.k", u"b.k"}, {u"c.k", u"a_1.k", leftOuter}},
         "(a JOIN b ON a.k = b.k) CROSS JOIN (c LEFT JOIN a s ON c.k = s.k)"},
        {{{u"a.k", u"b.k"}, {u"c.k", u"a_1.k", rightOuter}},
         "(a JOIN b ON a.k = b.k) CROSS JOIN (c RIGHT JOIN a s ON c.k = s.k)"},
        {{{u"a.x", u"a_1.k"}, {u"a_1.k", u"b.k", inner, QELinkOperator::notEqual}},
         "a JOIN a s ON a.x = s.k JOIN b ON s.k <> b.k"},
    };
    for (const auto& [links, from] : cases) {
        database().links = {};
        for (const Link& link : links) document->link(link.from, link.to, link.join, link.comparison);
        EXPECT_EQ(sortedLines(document->rows({u"a.x", u"b.y"})),
                  sortedLines(run("SELECT a.x, b.y FROM " + from + ";")))
            << from;
    }
}

TEST_P(Reading, TablesOfAnotherDatabaseCanBeJoined) {
    run("CREATE TABLE orders (customer integer, due date); INSERT INTO orders VALUES (1, '2024-05-01'), (2, "
        "'2024-05-02');");
    runSqlite(folder.path("other.db"),
              "CREATE TABLE names (id INT, name TEXT, since DATETIME); "
              "INSERT INTO names VALUES (2, 'Bo', '2024-05-01'), (3, 'Cy', '2024-05-02 12:00:00');");
    add(u"orders");
    ASSERT_EQ(document->addFileTable(folder.text("other.db"), u"names"), errors::none);
    document->link(u"orders.customer", u"names.id", QEJoinType::leftOuter);
    bool sorts = true;
    EXPECT_EQ(database().getCapability(DatabaseCapability::pushDownSorting, sorts), errors::none);
    EXPECT_FALSE(sorts);
    EXPECT_EQ(sortedLines(document->rows({u"orders.due", u"names.name"})), "2024-05-01|\n2024-05-02|Bo\n");
    // A date equals the first moment of its day, so it joins midnight but not noon.
    database().links = {};
    document->link(u"names.since", u"orders.due", QEJoinType::leftOuter);
    EXPECT_EQ(sortedLines(document->rows({u"names.name", u"orders.due"})), "Bo|2024-05-01\nCy|\n");
}

TEST_P(Reading, ADayJoinsItsFirstMoment) {
    run("CREATE TABLE days (day date); INSERT INTO days VALUES ('2024-05-01'), ('2024-05-02'), (NULL);"
        "CREATE TABLE events (id integer, at timestamp); INSERT INTO events VALUES (1, '2024-05-01 "
        "00:00:00'),"
        "(2, '2024-05-01'), (3, '2024-05-02 12:00:00'), (4, NULL);");
    add(u"days");
    add(u"events");
    const std::tuple<CString, CString, QEJoinType, QELinkOperator, std::string> cases[] = {
        {u"days.day", u"events.at", QEJoinType::inner, QELinkOperator::equal, "2024-05-01|1\n2024-05-01|2\n"},
        {u"events.at", u"days.day", QEJoinType::leftOuter, QELinkOperator::equal,
         "2024-05-01|1\n2024-05-01|2\n|3\n|4\n"},
        {u"days.day", u"events.at", QEJoinType::fullOuter, QELinkOperator::equal,
         "2024-05-01|1\n2024-05-01|2\n2024-05-02|\n|\n|3\n|4\n"},
        {u"days.day", u"events.at", QEJoinType::inner, QELinkOperator::less, "2024-05-01|3\n2024-05-02|3\n"},
    };
    for (const auto& [from, to, join, comparison, expected] : cases) {
        database().links = {};
        document->link(from, to, join, comparison);
        EXPECT_EQ(sortedLines(document->rows({u"days.day", u"events.id"})), expected) << expected;
    }
}

// SQLite files contain dates and times as programs have written them. If both columns write them alike, an
// index of the file finds them.
TEST_F(DatabaseTest, EqualMomentsJoinHoweverTheyAreWritten) {
    const std::tuple<const char*, const char*, const char*, bool> cases[] = {
        {"DATE", "'2024-05-01'", "'2024-05-01'", true},
        {"DATE", "'2024-05-01 00:00:00'", "'2024-05-01 00:00:00'", true},
        {"DATE", "'2024-05-01'", "20240501", false},
        {"DATE", "'2024-05-01 08:00:00'", "'2024-05-01 09:00:00'", false},
        {"TIME", "'08:30:00'", "'08:30:00'", true},
        {"TIME", "'08:30:00'", "'8:30 AM'", false},
        {"DATETIME", "'2024-05-01T08:30:00.000Z'", "'2024-05-01T08:30:00.000Z'", true},
        {"DATETIME", "'2024-05-01T08:30:00Z'", "'2024-05-01 08:30:00'", false},
        {"DATETIME", "'2024-05-01 08:30:00.25'", "'2024-05-01 08:30:00.75'", false},
        {"DATETIME", "'2024-05-01 08:30:00+01:00'", "'2024-05-01 08:30:00+02:00'", false},
    };
    int number = 0;
    for (const auto& [type, first, second, hasIndex] : cases) {
        const std::string file = std::to_string(++number) + ".db", declared = std::string("(v ") + type;
        runSqlite(folder.path(file), "CREATE TABLE a " + declared + "); INSERT INTO a VALUES (" + first +
                                         "), (NULL); CREATE TABLE b " + declared +
                                         ", n INT); INSERT INTO b VALUES (" + second + ", 1), (NULL, 2);");
        document = DatabaseReport::create();
        for (const char16_t* table : {u"a", u"b"})
            ASSERT_EQ(document->addFileTable(folder.text(file), table), errors::none);
        document->link(u"a.v", u"b.v");
        std::vector<CString> statements;
        const auto noted = [&](QEQueryBuilder& query) { return query.getSqlStatements(statements); };
        EXPECT_EQ(document->rows({u"b.n"}, noted), "1\n") << type << second;
        EXPECT_EQ(statements.at(0).find(u"report_") < 0, hasIndex) << type << second;
    }
}

TEST_P(Reading, ExpressionsAreCalculatedByTheirOwnDatabaseEvenBesideAnother) {
    run("CREATE TABLE orders (id integer, amount real); INSERT INTO orders VALUES (1, 5), (2, NULL);"
        "CREATE TABLE lines (id integer); INSERT INTO lines VALUES (1), (2);"
        "CREATE TABLE parts (part integer); INSERT INTO parts VALUES (1), (1);");
    runSqlite(folder.path("other.db"), "CREATE TABLE names (id INT); INSERT INTO names VALUES (1), (2);");
    add(u"orders");
    add(u"lines");
    ASSERT_EQ(document->addFileTable(folder.text("other.db"), u"names"), errors::none);
    document->link(u"orders.id", u"names.id");
    document->link(u"orders.id", u"lines.id");
    const std::pair<CString, std::string> cases[] = {
        {u"orders.amount / 2", "2.5|1\n|2\n"},
        {u"(SELECT count(*) FROM parts WHERE part = orders.id)", "0|2\n2|1\n"},
        {u"(SELECT count(*) FROM parts)", "2|1\n2|2\n"},
        {u"orders.id + lines.id", "several tables"},
    };
    RDSQLExpressionFieldDefinition* expression = nullptr;
    ASSERT_EQ(document->fieldsOf().getOrCreateSQLExpressionField(u"Any", expression), errors::none);
    const FieldReference used(expression);
    for (const auto& [text, expected] : cases) {
        expression->setSQLText(text);
        ASSERT_EQ(expression->prepare(), errors::none) << lastErrorText();
        EXPECT_THAT(sortedLines(document->rows({u"%Any", u"names.id"})), HasSubstr(expected)) << toUtf8(text);
    }
}

TEST_P(Reading, ExpressionsWithoutColumnsAddNoOtherTable) {
    run("CREATE TABLE orders (id integer); INSERT INTO orders VALUES (1), (2);"
        "CREATE TABLE names (id integer); INSERT INTO names VALUES (1);");
    add(u"orders");
    RDSQLExpressionFieldDefinition* expression = nullptr;
    ASSERT_EQ(document->fieldsOf().getOrCreateSQLExpressionField(u"Any", expression), errors::none);
    expression->setSQLText(u"1 + 1");
    EXPECT_EQ(document->rows({u"%Any"}), "2\n2\n");
    add(u"names");
    EXPECT_EQ(document->rows({u"%Any", u"names.id"}), "2|1\n");
}

TEST_P(Reading, LongTextsOfTwoDatabasesAreComparedToTheirEnd) {
    const std::string start = std::string(100'000, 'x');
    const std::string rows = "CREATE TABLE t (id integer, body text); INSERT INTO t VALUES (1, '" + start +
                             "a'), (2, '" + start + "b');";
    run(rows);
    runSqlite(folder.path("other.db"), rows);
    add(u"t");
    ASSERT_EQ(document->addFileTable(folder.text("other.db"), u"t"), errors::none);
    document->link(u"t.body", u"t_1.body");
    EXPECT_EQ(sortedLines(document->rows({u"t.id", u"t_1.id"})), "1|1\n2|2\n");
}

TEST_P(Reading, ExpressionsGetNullsForMissingRowsOfAnotherDatabase) {
    run("CREATE TABLE paid (customer integer, amount integer); INSERT INTO paid VALUES (1, 5), (3, NULL);"
        "CREATE TABLE one (n integer); INSERT INTO one VALUES (1);");
    runSqlite(folder.path("other.db"),
              "CREATE TABLE names (id INT); INSERT INTO names VALUES (1), (2), (3);");
    ASSERT_EQ(document->addFileTable(folder.text("other.db"), u"names"), errors::none);
    for (const char16_t* table : {u"paid", u"one", u"one"}) add(table);
    RDSQLExpressionFieldDefinition* expression = nullptr;
    ASSERT_EQ(document->fieldsOf().getOrCreateSQLExpressionField(u"Any", expression), errors::none);
    const FieldReference used(expression);
    const auto check = [&] {
        for (const auto& [text, expected] :
             {std::pair(u"coalesce(paid.amount, 0)", "1|5\n2|0\n3|0\n"),
              {u"paid.amount + 1", "1|6\n2|\n3|\n"},
              {u"(SELECT count(*) FROM paid p WHERE p.customer = paid.customer)", "1|1\n2|0\n3|1\n"}}) {
            expression->setSQLText(text);
            ASSERT_EQ(expression->prepare(), errors::none) << lastErrorText();
            EXPECT_EQ(sortedLines(document->rows({u"names.id", u"%Any"})), expected) << narrow(text);
        }
    };
    document->link(u"names.id", u"paid.customer", QEJoinType::leftOuter);
    check();
    // The table with the expression now comes after other tables, which are linked among themselves.
    database().links = {};
    document->link(u"one.n", u"one_1.n");
    document->link(u"paid.customer", u"names.id", QEJoinType::rightOuter);
    check();
}

TEST_P(Reading, ACommandsParameterIsComparedWithSumsAsANumberAndWithTextsAsAText) {
    run("CREATE TABLE t (code text, n real); INSERT INTO t VALUES ('007', 2), ('007', 1), ('7', 9);");
    add(u"t");
    ASSERT_EQ(document->addCommand(u"cmd",
                                   u"SELECT code, sum(n) AS total FROM t WHERE code = {?Code} "
                                   u"GROUP BY code HAVING sum(n) > {?Least}"),
              errors::none)
        << lastErrorText();
    EXPECT_EQ(database().getTable(1)->listFields()[1]->valueType(), ValueType::number);
    const auto rows = [&](const char16_t* code, const char16_t* least) {
        return document->rows({u"cmd.code", u"cmd.total"}, [&](QEQueryBuilder& query) {
            RDFieldManager& fields = document->fieldsOf();
            EXPECT_EQ(query.setParameterValue({fields.findParameterFieldByName(u"Code"), code}),
                      errors::none);
            return query.setParameterValue({fields.findParameterFieldByName(u"Least"), least});
        });
    };
    EXPECT_EQ(rows(u"007", u"2.50"), "007|3\n");
    EXPECT_EQ(rows(u"007", u"3"), "");
    EXPECT_EQ(rows(u"7", u"-1"), "7|9\n");
}

TEST_P(Reading, CalculatedColumnsOfACommandAreNumbersEvenWithoutRows) {
    run("CREATE TABLE t (code text, n real); INSERT INTO t VALUES ('a', 2);");
    add(u"t");
    std::string types, expected;
    const auto addType = [&](ValueType type) {
        const bool isNumber = onServer() ? isNumericType(type) : type == ValueType::number;
        types += isNumber ? 'n' : 't';
    };
    const std::pair<std::string, char> columns[] = {
        {"n * 2", 'n'},
        {"n - (SELECT max(n) FROM t)", 'n'},
        {"((n + 1))", 'n'},
        {"(SELECT count(*) FROM t)", 'n'},
        {"-length(code)", 'n'},
        {"coalesce(n * 2, 0)", 'n'},
        {"CASE code WHEN 'a' THEN n + 1 WHEN 'b' THEN 2 ELSE 0 END", 'n'},
        {"CAST(n AS decimal)", 'n'},
        {"s.size", 'n'},
        {"code || -n", 't'},
        {"(n + 1) || code", 't'},
        {"CASE WHEN n - 1 > 0 THEN code END", 't'},
        {"CASE WHEN n - 1 > 0 THEN code ELSE '0' END", 't'},
        {"CAST(n * 2 AS text)", 't'},
        {"CAST(n * 2 AS char(9))", 't'},
        {"(SELECT max(code) FROM t WHERE n - 1 > 0)", 't'},
        {"'No. ' || length(code)", 't'},
        {"upper(code || 'x')", 't'},
        {"coalesce(code, '0')", 't'},
        {"s.last", 't'},
    };
    std::string command = "WITH s AS (SELECT count(*) AS size, max(code) AS last FROM t) SELECT ";
    for (const auto& [text, type] : columns) {
        command += (expected.empty() ? "" : ", ") + text + " AS \"c" + std::to_string(expected.size()) + '"';
        expected += type;
    }
    command += " FROM t, s WHERE n - 1 > 0 AND code = {?Code}";
    ASSERT_EQ(document->addCommand(u"cmd", fromUtf8(command)), errors::none) << lastErrorText();
    for (const auto& field : database().getTable(1)->listFields()) addType(field->valueType());
    EXPECT_EQ(types, expected);
    ASSERT_EQ(document->addCommand(u"words",
                                   u"SELECT '$' || n AS n, CASE WHEN size > 0 THEN 'some' END AS size, "
                                   u"coalesce(less, 0) AS less FROM (SELECT sum(n) AS n, count(*) AS size, "
                                   u"sum(-n) AS less FROM t) s"),
              errors::none);
    EXPECT_EQ(document->rows({u"words.n", u"words.size", u"words.less"}),
              onServer() ? "$2|some|-2\n" : "$2.0|some|-2\n");

    run("DELETE FROM t; CREATE VIEW v AS SELECT code, sum(n) AS total, count(*) * 2 AS twice, "
        "code || sum(n) AS label FROM t GROUP BY code;");
    add(u"v");
    types.clear();
    for (const auto& field : database().getTable(3)->listFields()) addType(field->valueType());
    EXPECT_EQ(types, "tnnt");
    ASSERT_EQ(
        document->addCommand(
            u"none",
            u"SELECT total, total.half AS rest, '$' || twice AS twice, substr(CAST(half AS text), 1) AS "
            u"half FROM (SELECT sum(n) AS total, sum(n) * 2 AS twice, sum(n) / 2 AS half FROM t) AS "
            u"total"),
        errors::none);
    types.clear();
    for (const auto& field : database().getTable(4)->listFields()) addType(field->valueType());
    EXPECT_EQ(types, "nntt");

    RDSQLExpressionFieldDefinition* expression = nullptr;
    ASSERT_EQ(document->fieldsOf().getOrCreateSQLExpressionField(u"Any", expression), errors::none);
    types.clear();
    for (const char16_t* text : {u"t.n * 2", u"length(t.code)", u"t.code || length(t.code)"}) {
        expression->setSQLText(text);
        ASSERT_EQ(expression->prepare(), errors::none) << lastErrorText();
        addType(expression->valueType());
    }
    EXPECT_EQ(types, "nnt");

    if (onServer()) return;
    run("CREATE TABLE shifts (start, end); INSERT INTO shifts VALUES (1, 9);"
        "CREATE VIEW worked AS SELECT (end - start) || ' h' AS hours, "
        "CASE WHEN end IS NULL THEN 'open' ELSE 'done' END AS state FROM shifts;");
    add(u"worked");
    EXPECT_EQ(document->rows({u"worked.hours", u"worked.state"}), "8 h|done\n");
}

TEST_F(DatabaseTest, CodesKeepTheirLeadingZerosInAColumnWithNumbers) {
    const std::pair<const char*, const char*> columns[] = {
        {"(80331), ('01067')", "80331\n01067\n"},
        {"(2), ('0.5'), ('-0.5'), ('0')", "2\n0.5\n-0.5\n0\n"},
        {"(0), ('00')", "0\n00\n"},
        {"(7), ('-01')", "7\n-01\n"},
        {"(30123), ('+49')", "30123\n+49\n"},
        {"(30123), ('340123450000000018')", "30123\n340123450000000018\n"},
        {"(NULL), ('017')", "0\n017\n"}};
    for (const auto& [values, expected] : columns) {
        run(std::string("DROP VIEW IF EXISTS v; DROP TABLE IF EXISTS t; CREATE TABLE t (code); INSERT INTO t "
                        "VALUES ") +
            values + "; CREATE VIEW v AS SELECT coalesce(code, 0) AS code FROM t;");
        document = DatabaseReport::create();
        add(u"v");
        EXPECT_EQ(document->rows({u"v.code"}), expected);
    }
}

// SQLite accepts any value in any column, so the declared type may be wrong.
TEST_F(DatabaseTest, ColumnsThatMostlyContainWordsAreTexts) {
    const std::tuple<const char*, const char*, const char*> columns[] = {
        {"INTEGER", "('Haus'), (1984), (NULL), ('Baum')", "Haus\n1984\n\nBaum\n"},
        {"INTEGER", "('n/a'), (''), (1), (2)", "\n\n1\n2\n"},
        {"DATE", "('24.12.2024'), ('1/2/2025')", "24.12.2024\n1/2/2025\n"},
        {"DATE", "('0000-00-00'), ('0000-00-00'), ('2024-12-24')", "\n\n2024-12-24\n"},
        {"DATE", "('1999'), (2003)", "1999\n2003\n"},
        {"TIMESTAMP", "(0), (0), (1700000000)", "\n\n2023-11-14 22:13:20\n"},
    };
    for (const auto& [type, values, expected] : columns) {
        run(std::string("DROP TABLE IF EXISTS t; CREATE TABLE t (v ") + type + "); INSERT INTO t VALUES " +
            values + ";");
        document = DatabaseReport::create();
        add(u"t");
        EXPECT_EQ(document->rows({u"t.v"}), expected);
        // The same table may be empty at another customer, which must not change its columns.
        run("DELETE FROM t;");
        DWORD differences = 0;
        EXPECT_EQ(database().verifyDatabase({}, differences), errors::none);
        EXPECT_EQ(differences, 0u);
    }
}

TEST_P(Reading, NamesAndValuesCannotInjectSql) {
    run(R"(CREATE TABLE "t"";--x" ("a"" FROM t; --?" text); INSERT INTO "t"";--x" VALUES ('x'' OR ''1''=''1'), ('b\'), ('c');)");
    add(u"t\";--x");
    const CString column = u"a\" FROM t; --?";
    EXPECT_EQ(database().getTableAlias(0), u"t_;__x");
    EXPECT_EQ(document->rows({u"t_;__x." + column}), "x' OR '1'='1\nb\\\nc\n");

    ASSERT_EQ(document->addCommand(u"cmd",
                                   uR"(SELECT "a"" FROM t; --?" AS a, '<{?One}>' AS b -- a comment; {?None}
                                               FROM "t"";--x" WHERE "a"" FROM t; --?" IN {?Many} OR "'{?One}" = '?';)"),
              errors::none)
        << lastErrorText();
    EXPECT_FALSE(document->fieldsOf().findParameterFieldByName(u"None"));
    RDPromptingVarFieldDefinition* many = document->fieldsOf().findParameterFieldByName(u"Many");
    ASSERT_TRUE(many);
    many->setAllowMultipleValues(true);
    DSPromptingVarValue list(many, u"x' OR '1'='1");
    list.addValue(u"b\\");
    const DSPromptingVarValue one(document->fieldsOf().findParameterFieldByName(u"One"), u"');\n--\\");
    std::vector<CString> shown;
    const std::string read = document->rows({u"cmd.a", u"cmd.b"}, [&](QEQueryBuilder& query) {
        EXPECT_EQ(query.setParameterValue(list), errors::none);
        EXPECT_EQ(query.setParameterValue(one), errors::none);
        return query.getSqlStatements(shown);
    });
    EXPECT_EQ(read, "x' OR '1'='1|<');\n--\\>\nb\\|<');\n--\\>\n");

    // A host may set the SQL text that it is shown, so it must mean the same.
    ASSERT_EQ(shown.size(), 1u);
    EXPECT_EQ(shown[0].find(u'\n'), -1);
    EXPECT_EQ(run(toUtf8(shown[0]) + ";"), read);

    for (const char16_t* text :
         {u"SELECT 1; DELETE FROM t", u"SELECT 1) x, (SELECT 2", u"SELECT 'open", u"DROP TABLE t",
          u"SELECT CASE {?One} WHEN 1 THEN fts3_tokenizer({?One}, {?Other}) END"})
        EXPECT_NE(document->addCommand(u"bad", text), errors::none) << narrow(text);
    EXPECT_EQ(database().getTableCount(), 2);
}

TEST_P(Reading, ExpressionsAndTheClausesOfAHostGoToTheDatabase) {
    run("CREATE TABLE t (n integer, s varchar(9)); INSERT INTO t VALUES (1, 'a'), (2, 'b'), (3, 'c');");
    add(u"t");
    RDSQLExpressionFieldDefinition* twice = nullptr;
    ASSERT_EQ(document->fieldsOf().getOrCreateSQLExpressionField(u"Twice", twice), errors::none);
    twice->setSQLText(u"\"t\".\"n\" * 2.5 -- or so");
    ASSERT_EQ(twice->prepare(), errors::none) << lastErrorText();
    EXPECT_EQ(twice->valueType(), ValueType::number);

    std::vector<CString> own;
    EXPECT_EQ(document->rows({u"%Twice"}, [&](QEQueryBuilder& query) { return query.getSqlStatements(own); }),
              "2.5\n5\n7.5\n");
    bool replacesSelection = false;
    database().hostClauses =
        compareSqlStatements(splitClauses(own.at(0) + u"\nwhere s <> 'ORDER BY' and n > 1\norder  by n DESC"),
                             splitClauses(own.at(0)), replacesSelection);
    EXPECT_FALSE(database().hostClauses.from.changed);
    EXPECT_EQ(document->rows({u"t.s"}), "c\nb\n");
    bool sorts = true;
    EXPECT_EQ(database().getCapability(DatabaseCapability::pushDownSorting, sorts), errors::none);
    EXPECT_FALSE(sorts);

    twice->setSQLText(u"\"t\".\"nope\"");
    EXPECT_NE(twice->prepare(), errors::none);
    EXPECT_THAT(lastErrorText(), HasSubstr("t.nope"));
}

TEST_P(Reading, AMissingColumnIsNamedInTheError) {
    run("CREATE TABLE t (n integer, old integer); INSERT INTO t VALUES (1, 2);");
    add(u"t");
    EXPECT_EQ(document->rows({u"t.old"}), "2\n");
    run("ALTER TABLE t DROP COLUMN old;");
    EXPECT_THAT(document->rows({u"t.old"}),
                AllOf(HasSubstr("error 31836"), HasSubstr("t.old"), HasSubstr("Verify Database")));
    EXPECT_EQ(document->rows({u"t.n"}), "1\n");
}

TEST_P(Reading, ACancelEndsItsQueryAndNoOther) {
    run("CREATE TABLE t (n integer); WITH RECURSIVE c(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM c WHERE n "
        "< 25000) INSERT INTO t SELECT n FROM c;"
        "CREATE VIEW slow AS SELECT b.n FROM t a, t b, t c WHERE a.n + b.n + c.n < 0;"
        "CREATE VIEW later AS SELECT n FROM t WHERE n <= 200 UNION ALL SELECT n FROM slow;");
    for (const char16_t* table : {u"t", u"slow", u"later"}) add(table);
    QEFieldReader outer(database(), false);
    ASSERT_EQ(outer.addField(document->field(u"t.n")), errors::none);
    ASSERT_EQ(outer.prepare(), errors::none);

    for (const auto& [column, inBackground] :
         {std::pair(u"slow.n", true), std::pair(u"later.n", true), std::pair(u"later.n", false)}) {
        document->readsInBackground = inBackground;
        JobCancel cancel;
        const JobScope job(cancel);
        const std::jthread user([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(200));
            cancel.request();
        });
        EXPECT_THAT(document->rows({column}), HasSubstr("error 14597")) << narrow(column);
    }

    int count = 0;
    for (bool gotRow = true; gotRow; count += gotRow)
        ASSERT_EQ(outer.fetchNext(gotRow), errors::none) << lastErrorText();
    EXPECT_EQ(count, 25'000);
    database().setCallbackObject(new DBQueryCallback({.readLimit = 2}));
    EXPECT_EQ(document->rows({u"t.n"}), "1\n2\n");
}

TEST_F(DatabaseTest, DistinctRecordsDifferByCaseEvenIfTheirColumnIgnoresIt) {
    run("CREATE TABLE t (name TEXT COLLATE NOCASE, n INT);"
        "INSERT INTO t VALUES ('al', 1), ('Al', 1), ('al', 1), ('AL', 1);");
    add(u"t");
    const auto distinct = [](QEQueryBuilder& query) { return query.setDistinct(true); };
    EXPECT_EQ(document->rows({u"t.name", u"t.n"}, distinct), "al|1\nAl|1\nAL|1\n");

    // Gives the column a collation that only another program knows, as some files have it. Newer versions of
    // sqlite3 allow this change to the list of tables only with "defensive off".
    runSqlite(folder.path("other.db"),
              ".dbconfig defensive off\n"
              "CREATE TABLE u (name TEXT COLLATE NOCASE); INSERT INTO u VALUES ('al'), ('Al'), ('al');"
              "PRAGMA writable_schema = ON;"
              "UPDATE sqlite_master SET sql = replace(sql, 'NOCASE', 'RMNOCASE');");
    document = DatabaseReport::create();
    ASSERT_EQ(document->addFileTable(folder.text("other.db"), u"u"), errors::none) << lastErrorText();
    EXPECT_EQ(document->rows({u"u.name"}, distinct), "al\nAl\n");

    document = DatabaseReport::create();
    const ServerLogon odbc{u"qvdb_odbc.dll", {}, {u"-", folder.text("data.db"), {}, {}}, u"Driver=SQLite3"};
    ASSERT_EQ(document->addServerTable(u"t", odbc), errors::none) << lastErrorText();
    EXPECT_EQ(sortedLines(document->rows({u"t.name", u"t.n"}, distinct)), "AL|1\nAl|1\nal|1\n");
}

TEST_F(DatabaseTest, LongTextsAreKeptOutsideTheRecord) {
    const std::u16string fits(255, u'f'), tooLong(256, u'l');
    run("CREATE TABLE t (s TEXT); INSERT INTO t VALUES ('" + toUtf8(fits) + "   '), ('" + toUtf8(tooLong) +
        "');");
    add(u"t");
    struct Sink : LongTextSink {
        ErrorNumber receiveLongText(const BoundField&, TextView text) override {
            taken.emplace_back(text);
            return errors::none;
        }
        std::vector<std::u16string> taken;
    } sink;
    BoundFields fields{{&document->field(u"t.s"), 0, 2}};
    QEQueryBuilder query(database());
    QEFieldBinding binding(database());
    ASSERT_FALSE(query.prepareQuery() || query.addField(*fields[0].field) ||
                 query.openRowset(binding, true, false));
    binding.bind(fields);
    std::vector<BYTE> record(2 + maxSlotLength);
    ASSERT_EQ(binding.readRowValues(fields, record.data(), &sink), errors::none);
    EXPECT_EQ(reinterpret_cast<const char16_t*>(&record[2]), fits);
    ASSERT_FALSE(binding.moveNext() || binding.readRowValues(fields, record.data(), &sink));
    EXPECT_EQ(std::memcmp(&record[2], longValueMarker, sizeof longValueMarker), 0);
    EXPECT_EQ(sink.taken, std::vector{tooLong});
}

TEST_F(PostgresTest, ColumnsOfACommandThatShareANameAreToldApart) {
    run("CREATE TABLE a (id integer, x text, other integer); INSERT INTO a VALUES (1, 'one', 20);"
        "CREATE TABLE b (id integer, y text); INSERT INTO b VALUES (20, 'twenty');");
    add(u"a");
    ASSERT_EQ(document->addCommand(u"both", u"SELECT * FROM a JOIN b ON b.id = a.other"), errors::none)
        << lastErrorText();
    RDSQLExpressionFieldDefinition* sum = nullptr;
    ASSERT_EQ(document->fieldsOf().getOrCreateSQLExpressionField(u"Sum", sum), errors::none);
    sum->setSQLText(u"\"both\".\"id\" + \"both\".\"id_1\"");
    const FieldReference used(sum);
    ASSERT_EQ(sum->prepare(), errors::none) << lastErrorText();
    EXPECT_EQ(document->rows({u"%Sum"}), "21\n");
    const std::vector<CString> names{u"both.id", u"both.id_1", u"both.y"};
    EXPECT_EQ(document->rows(names), "1|20|twenty\n");
    run("ALTER TABLE a ADD COLUMN more text;");
    EXPECT_EQ(document->rows(names), "1|20|twenty\n");
    // The second column called `id` has become the first, so the report would read the wrong one.
    run("ALTER TABLE a DROP COLUMN id;");
    EXPECT_THAT(document->rows({u"both.id"}), HasSubstr("use Verify Database"));
}

// PostgreSQL's driver returns today for dates that it can't read.
TEST_F(PostgresTest, DatesBeyondTheCalendarAreNull) {
    run("CREATE TABLE t (d date, at timestamp); INSERT INTO t VALUES (current_date, current_date), "
        "('12024-01-01', '12024-01-01');");
    add(u"t");
    std::string today = run("SELECT current_date");
    today.pop_back();
    EXPECT_EQ(document->rows({u"t.d", u"t.at"}), today + "|" + today + " 00:00:00\n|\n");
}

TEST_F(PostgresTest, TablesAreFoundInTheirSchemas) {
    // The server looks into the schema of the user's name before the public one.
    run("CREATE SCHEMA other; CREATE TABLE other.t_1 AS SELECT 1 AS n; CREATE TABLE t_1 AS SELECT 2 AS n; "
        "CREATE TABLE tx1 AS SELECT 3 AS n; CREATE TABLE own AS SELECT 4 AS n;"
        "CREATE SCHEMA reporter; CREATE TABLE reporter.own AS SELECT 5 AS n;"
        "CREATE FUNCTION reporter.t_1() RETURNS integer AS 'SELECT 6' LANGUAGE sql;"
        "CREATE TABLE other.\"1.5\"\" of own\" AS SELECT 7 AS n;");
    for (const char16_t* name : {u"Other.T_1", u"t_1", u"own", u"postgres.other.1.5\" of own"}) add(name);
    EXPECT_EQ(document->rows({u"t_1.n", u"t_1_1.n", u"own.n", database().getTable(3)->getAlias() + u".n"}),
              "1|2|5|7\n");

    // Servers that many people share are often set up without the public schema in the search path.
    run("ALTER ROLE reporter SET search_path = nowhere");
    releaseSharedQueryEngine();
    document = DatabaseReport::create();
    add(u"tx1");
    EXPECT_EQ(document->rows({u"tx1.n"}), "3\n");
    run("SET client_min_messages = error; ALTER ROLE reporter RESET search_path;"
        "DROP SCHEMA other CASCADE; DROP SCHEMA reporter CASCADE;");
}

TEST_F(PostgresTest, AFunctionAndATableOfOneNameAreToldApart) {
    run("CREATE FUNCTION orders() RETURNS integer AS 'SELECT 7' LANGUAGE sql;");
    add(u"orders");
    run("CREATE TABLE orders AS SELECT 1 AS n");
    DWORD differences = 0;
    EXPECT_EQ(database().verifyDatabase({}, differences), errors::none) << lastErrorText();
    EXPECT_EQ(differences, 0u);
    add(u"orders");
    QESourceDescription source;
    const CString text = buildServerLogonString(postgresLogon(), u"orders", true, nullptr, source);
    ASSERT_EQ(database().addTableFromDescription(u"qvdb_odbc.dll", text, source), errors::none);
    EXPECT_EQ(document->rows({u"orders.orders", u"orders_1.n", u"orders_2.orders"}), "7|1|7\n");
}

TEST_F(PostgresTest, FunctionsAreStoredProcedures) {
    run("CREATE FUNCTION days(since date, count integer, note text) RETURNS TABLE (day date, said text) "
        "AS 'SELECT since + n, note FROM generate_series(1, count) n' LANGUAGE sql;"
        "CREATE FUNCTION half(numeric) RETURNS numeric AS 'SELECT $1 / 2' LANGUAGE sql;");
    const SuppliedParameters supplied{{u"since", {{{Variant::fromDate(45000), {}}}}},
                                      {u"count", {{{Variant(LONG{2}), {}}}}},
                                      {u"note", {{{Variant(u"it's"), {}}}}}};
    const SuppliedParameters unknown{{u"nope", {}}};
    EXPECT_EQ(document->addServerTable(u"days", postgresLogon(), {.supplied = &unknown}),
              errors::procedureParameterNotFound);
    EXPECT_TRUE(document->fieldsOf().getFields(FieldKind::parameter).empty());
    ASSERT_EQ(document->addServerTable(u"PUBLIC.Days", postgresLogon(), {.supplied = &supplied}),
              errors::none)
        << lastErrorText();
    add(u"half");
    run("CREATE FUNCTION two(integer) RETURNS integer AS 'SELECT 1' LANGUAGE sql;"
        "CREATE FUNCTION two(text) RETURNS integer AS 'SELECT 2' LANGUAGE sql;");
    EXPECT_NE(document->addServerTable(u"two"), errors::none);
    EXPECT_THAT(lastErrorText(), HasSubstr("Several functions"));

    // The values of the parameters are saved with the report.
    ASSERT_TRUE(document->doSaveCopy(folder.text("days.rpt"), false, 0)) << lastErrorText();
    document = DatabaseReport::open(folder.text("days.rpt"));
    const auto passStored = [&](QEQueryBuilder& query) {
        for (RDFieldDefinition* field : document->fieldsOf().getFields(FieldKind::parameter)) {
            const WORD number = static_cast<RDPromptingVarFieldDefinition*>(field)->parameterNumber();
            if (const DSPromptingVarValue* stored = database().parameterSets.find(number)) {
                EXPECT_EQ(query.setParameterValue(*stored), errors::none);
            }
        }
        const double five = 500;
        return query.setParameterValue(
            DSPromptingVarValue(document->fieldsOf().findParameterFieldByName(u"Parameter 1"), &five));
    };
    EXPECT_EQ(document->rows({u"days.day", u"days.said", u"half.half"}, passStored),
              "2023-03-16|it's|2.5\n2023-03-17|it's|2.5\n");
}

TEST_F(PostgresTest, OpenRowsOutliveOtherQueriesOfTheirConnection) {
    run("CREATE TABLE t AS SELECT generate_series(1, 50000) AS n;");
    add(u"t");
    QEFieldReader reader(database(), false);
    ASSERT_FALSE(reader.addField(document->field(u"t.n")) || reader.prepare());
    int count = 0;
    for (bool gotRow = true; !reader.fetchNext(gotRow) && gotRow;) {
        if (++count % 12'500 != 0) continue;
        std::this_thread::sleep_for(std::chrono::milliseconds(60));
        EXPECT_TRUE(database().getTable(0)->getConnection().isOpen());
        EXPECT_NE(document->addCommand(u"c", u"SELECT nothing"), errors::none);
        EXPECT_EQ(std::ranges::count(document->rows({u"t.n"}), '\n'), 50'000);
    }
    EXPECT_EQ(count, 50'000);
}

TEST_F(PostgresTest, FewPicturesAreInMemoryAtOnce) {
    run("CREATE TABLE t (picture bytea); ALTER TABLE t ALTER picture SET STORAGE EXTERNAL;"
        "INSERT INTO t SELECT decode(repeat('ab', 262144), 'hex') FROM generate_series(1, 400);");
    add(u"t");
    QEFieldReader reader(database(), false);
    ASSERT_FALSE(reader.addField(document->field(u"t.picture")) || reader.prepare());
    const auto allocated = [] { return ::mallinfo2().uordblks + ::mallinfo2().hblkhd; };
    const std::size_t before = allocated();
    std::size_t most = before;
    int count = 0;
    for (bool gotRow = true; !reader.fetchNext(gotRow) && gotRow; ++count) most = std::max(most, allocated());
    EXPECT_EQ(count, 400);
    EXPECT_LT(most - before, std::size_t{64} << 20);
}

TEST_F(PostgresTest, ChangesByAQueryRemainOnceAllItsRowsAreRead) {
    run("CREATE TABLE t AS SELECT generate_series(1, 25000) AS n; CREATE TABLE log (n integer);"
        "CREATE FUNCTION noted(integer) RETURNS integer AS 'INSERT INTO log VALUES ($1) RETURNING n' "
        "LANGUAGE sql;");
    add(u"t");
    ASSERT_EQ(document->addCommand(u"whole", u"SELECT noted(n) AS n FROM t"), errors::none);
    ASSERT_EQ(document->addCommand(u"broken", u"SELECT 1 / (noted(n) - 15000) AS n FROM t"), errors::none);
    EXPECT_THAT(document->rows({u"broken.n"}), HasSubstr("division by zero"));
    {
        QEFieldReader reader(database(), false);
        bool gotRow = false;
        ASSERT_FALSE(reader.addField(document->field(u"whole.n")) || reader.prepare() ||
                     reader.fetchNext(gotRow));
    }
    EXPECT_EQ(run("SELECT count(*) FROM log"), "0\n");
    EXPECT_EQ(std::ranges::count(document->rows({u"whole.n"}), '\n'), 25'000);
    EXPECT_EQ(run("SELECT count(*) FROM log"), "25000\n");
}

TEST_F(PostgresTest, ASessionThatIsCutOffWhileItSendsRowsIsAnError) {
    run("CREATE TABLE t AS SELECT n, CAST(repeat('x', 900) AS varchar(900)) AS wide "
        "FROM generate_series(1, 50000) n;");
    add(u"t");
    QEFieldReader reader(database(), false);
    bool gotRow = false;
    ASSERT_FALSE(reader.addField(document->field(u"t.wide")) || reader.prepare() || reader.fetchNext(gotRow));
    // Ends the session in the middle of a row, so that the server can't send the reason.
    const std::future<void> cut = std::async(std::launch::async, [&] {
        run("DO $$ BEGIN LOOP PERFORM pg_stat_clear_snapshot(); "
            "PERFORM pg_terminate_backend(pid) FROM pg_stat_activity WHERE wait_event = 'ClientWrite'; "
            "EXIT WHEN FOUND OR clock_timestamp() > now() + interval '1 minute'; END LOOP; END $$;");
    });
    ErrorNumber error;
    while (!error && gotRow) error = reader.fetchNext(gotRow);
    EXPECT_NE(error, errors::none);
    EXPECT_THAT(lastErrorText(), HasSubstr("connection to the server is lost"));
    EXPECT_EQ(std::ranges::count(document->rows({u"t.n"}), '\n'), 50'000);
    // An open report must not keep a transaction open, because that could block others.
    EXPECT_EQ(run("SELECT state FROM pg_stat_activity WHERE backend_type = 'client backend' AND pid <> "
                  "pg_backend_pid()"),
              "idle\n");
}

TEST_F(PostgresTest, AServerThatIsLostIsAnErrorNotAShortReport) {
    run("CREATE TABLE t AS SELECT generate_series(1, 50000) AS n;");
    add(u"t");
    QEFieldReader reader(database(), false);
    bool gotRow = false;
    ASSERT_FALSE(reader.addField(document->field(u"t.n")) || reader.prepare() || reader.fetchNext(gotRow));
    sharedPostgresCluster().stop();
    ErrorNumber error;
    while (!error && gotRow) error = reader.fetchNext(gotRow);
    EXPECT_NE(error, errors::none);
    EXPECT_THAT(lastErrorText(), HasSubstr("connection to the server is lost"));

    sharedPostgresCluster().start();
    EXPECT_EQ(std::ranges::count(document->rows({u"t.n"}), '\n'), 50'000);
}

}  // namespace
}  // namespace varnock
