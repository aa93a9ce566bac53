// Columns of every type that the documentation of the databases names: reports must select, join, group and
// total by them as SQL does. To test another type, add a line.
#include <chrono>
#include <regex>

#include "support/full_report.h"

namespace varnock {
namespace {

using namespace host;
using testing::HasSubstr;

struct Ways {
    // The SQL for the values that the report compares, if these differ from the column's own. # stands for
    // the column.
    std::string compared = "#";
    // The type of the linked column in another table if it differs, and the SQL for its values.
    std::string linked = "", copied = "#";
    // Whether the database can use an ordinary index to select one value.
    bool hasIndex = false;
    // Whether the column can be linked to a command's column, which has no collation.
    bool joinsCommands = true;
};

struct Column {
    std::string declared;
    // Values of the rows 1 to 3 in SQL. Row 4 has the second value again, and row 5 the fourth value or null.
    std::vector<std::string> values;
    Ways ways{};
};

std::string filled(const std::string& pattern, const std::string& column) {
    return std::regex_replace(pattern, std::regex("#"), column);
}

class ColumnTypes : public ModelTest {
protected:
    using Run = std::function<std::string(const std::string&)>;
    // Adds a table from `source`, which is one of two data sources for the same database.
    using AddTable = std::function<void(DatabaseTables, const char* table, const std::string& source)>;
    struct Database {
        std::string source, otherSource;
        AddTable add;
        std::string forCommands;
    };

    void expectSqlsAnswers(const std::vector<Column>& columns, const char* explain, Run run,
                           Database database) {
        run_ = std::move(run);
        database_ = std::move(database);
        makeTables(columns);
        std::string plans;
        for (std::size_t i = 0; i < columns.size(); ++i) {
            place_ = columns[i].declared + " with " + columns[i].values[0] + ": ";
            const HostFailure failure = failureOf([&] {
                const Report report = ask(columns[i], "c" + std::to_string(i));
                if (columns[i].ways.hasIndex) plans += explain + statementOf(report) + ";\n";
            });
            EXPECT_EQ(failure.text, "") << place_;
        }
        // Runs all queries in one script, because starting a server's client takes long.
        std::string script;
        for (const Answer& answer : answers_) script += answer.sql + ";\nSELECT '--';\n";
        std::string all = std::regex_replace(run_(script), std::regex("[|\n]"), " ");
        for (const Answer& answer : answers_) {
            const std::size_t end = all.find("-- ");
            EXPECT_EQ(answer.reports, all.substr(0, end)) << answer.place << answer.sql;
            all.erase(0, end + 3);
        }
        const std::string found = run_(plans);
        for (std::size_t i = 0; i < columns.size(); ++i) {
            if (!columns[i].ways.hasIndex) continue;
            EXPECT_THAT(found, HasSubstr("by_c" + std::to_string(i) + "_")) << columns[i].declared;
        }
    }

private:
    static constexpr int rowCount = 5;

    struct Answer {
        std::string place, sql, reports;
    };

    void makeTables(const std::vector<Column>& columns) const {
        std::string declared = "id integer", linked = declared, copied = "id", indexes;
        std::vector<std::string> rows(rowCount);
        for (std::size_t i = 0; i < columns.size(); ++i) {
            const Column& column = columns[i];
            const std::string name = "c" + std::to_string(i);
            declared += ", " + name + " " + column.declared;
            linked += ", " + name + " " + (column.ways.linked.empty() ? column.declared : column.ways.linked);
            copied += ", " + filled(column.ways.copied, name);
            if (column.ways.hasIndex) indexes += "CREATE INDEX by_" + name + "_ ON t (" + name + ");\n";
            for (std::size_t row = 0; row < rows.size(); ++row) {
                const std::size_t place = row < 3 ? row : row == 3 ? 1 : 3;
                rows[row] += ", " + (place < column.values.size() ? column.values[place] : "NULL");
            }
        }
        std::string script =
            "CREATE TABLE t (" + declared + ");\nCREATE TABLE o (" + linked + ");\n" + indexes;
        for (std::size_t row = 0; row < rows.size(); ++row)
            script += "INSERT INTO t VALUES (" + std::to_string(row + 1) + rows[row] + ");\n";
        run_(script + "INSERT INTO o SELECT " + copied + " FROM t;");
    }

    Report reportOf(std::initializer_list<const char*> tables) const {
        const Report report = application.NewReport().DisplayProgressDialog(false);
        for (const char* table : tables) add(tablesOf(report), table);
        showPlainly(report, "D", {"{t.id}"});
        report.RecordSortFields().Add("{t.id}", qvAscendingOrder);
        return report;
    }

    // Prints reports that use the column in various ways, and notes their values with the SQL that must give
    // the same ones. Returns a report that selects one value.
    Report ask(const Column& column, const std::string& name) {
        const std::string field = "{t." + name + "}";
        const auto compared = [&](const char* table) { return filled(column.ways.compared, table + name); };
        const auto note = [&](const std::string& sql, const Report& report) {
            std::string shown;
            const HostFailure failure = failureOf([&] { shown = valuesOf(report); });
            answers_.push_back({place_, sql, shown + failure.text});
        };

        const Report report = reportOf({"t"});
        sectionOf(report, "RF").AddFieldObject(field, 0, 0);  // so that the rows contain the field
        const auto cells = report.GetNextRows(1, rowCount).result.as<std::vector<Value>>();
        sectionOf(report, "RF").Suppress(true);
        // `GetNextRows` leaves out memos. If each row has only one cell, the column is a memo.
        const bool isMemo = cells.size() == rowCount;
        const QVFieldValueType type = isMemo ? qvStringField : columnOf(report, name.c_str()).ValueType();
        const std::string& written = column.values[1];
        // Parameters don't accept 8-bit numbers.
        const Value second = isMemo                 ? Value(written.substr(1, written.size() - 2))
                             : type == qvInt8sField ? Value(cells[rowCount + 1].as<int>())
                                                    : cells[rowCount + 1];

        const std::string pairs = " FROM t a JOIN t b ON " + compared("a.") + " = " + compared("b.");
        const std::function<void(const Report&)> ways[] = {
            [&](const Report& to) { add(tablesOf(to), "o"); },
            [&](const Report& to) {
                to.Database().AddADOCommand(database_.forCommands, "SELECT id, " + name + " FROM o");
                tablesOf(to)[2].Name("o");
            },
            [&](const Report& to) { database_.add(tablesOf(to), "o", database_.otherSource); }};
        for (const auto& addOther : ways) {
            if (&addOther == &ways[1] && !column.ways.joinsCommands) continue;
            const Report both = reportOf({"t"});
            addOther(both);
            both.Database().Links().Add(tablesOf(both)[1], tablesOf(both)[2], columnOf(both, name.c_str()),
                                        columnOf(both, name.c_str(), 2), qvJTEqual, qvLTLookupParallel, false,
                                        0);
            both.RecordSortFields().Add("{o.id}", qvAscendingOrder);
            showPlainly(both, "D", {"{o.id}"});
            note("SELECT a.id, b.id" + pairs + " ORDER BY 1, 2 -- " + std::to_string(&addOther - ways) + "\n",
                 both);
        }

        const Report main = reportOf({"t"});
        const auto object = sectionOf(main, "D").AddSubreportObject("Other", 0, 300);
        const Report other = object.OpenSubreport();
        add(tablesOf(other), "o");
        showPlainly(other, "D", {"{o.id}"});
        other.RecordSortFields().Add("{o.id}", qvAscendingOrder);
        object.Links().Add(field, "{o." + name + "}");
        note("SELECT x FROM (SELECT id AS m, 0 AS n, id AS x FROM t UNION ALL SELECT a.id, b.id, b.id" +
                 pairs + ") u ORDER BY m, n",
             main);

        if (!isMemo) {
            const Report groups = reportOf({"t"});
            const bool isDay = type == qvDateField || type == qvDateTimeField;
            groups.AddGroup(0, field,
                            isDay                 ? qvGCDaily
                            : type == qvTimeField ? qvGCByHour
                                                  : qvGCAnyValue,
                            qvAscendingOrder);
            sectionOf(groups, "D").Parent().HideForDrillDown(true);
            groups.PerformGroupingOnServer(true);
            sectionOf(groups, "GF1").AddSummaryFieldObject("{t.id}", qvSTCount, 0, 0);
            showPlainly(groups, "RF", {("DistinctCount(" + field + ")").c_str()});
            note("SELECT count(*) FROM t GROUP BY " + compared("") + " ORDER BY " + compared("") +
                     " IS NOT NULL, " + compared("") + "; SELECT count(DISTINCT " + compared("") + ") FROM t",
                 groups);
        }

        addParameter(report, "One", type).AddCurrentValue(second);
        const auto many = addParameter(report, "Many", type).EnableMultipleValues(true);
        many.AddCurrentValue(second);
        for (int i = 1; i <= 150 && type != qvBooleanField; ++i)
            many.AddCurrentValue(otherValue(second, type, i));
        for (const std::string comparison : {" < {?One}", " >= {?One}", " = {?Many}", " = {?One}"}) {
            if (type == qvBooleanField && !comparison.starts_with(" =")) continue;
            report.RecordSelectionFormula(field + comparison);
            note("SELECT id FROM t WHERE " + compared("") + comparison.substr(0, comparison.find('{')) +
                     "(SELECT " + compared("") + " FROM t WHERE id = 2) ORDER BY id",
                 report);
        }
        return report;
    }

    // Returns a value of this type that the column doesn't contain.
    static Value otherValue(const Value& value, QVFieldValueType type, int number) {
        using namespace std::chrono;
        if (type == qvStringField) return "other " + std::to_string(number);
        if (type == qvTimeField) return value.as<sys_seconds>() + seconds(number);
        const bool isDay = type == qvDateField || type == qvDateTimeField;
        return isDay ? Value(value.as<sys_seconds>() + days(1000 + number)) : Value(1000 + number);
    }

    // Returns the exported values in their order, each followed by a blank.
    std::string valuesOf(const Report& report) const {
        exportTo(report, folder.path("values.xml"), qvEFTXML);
        std::string values;
        const std::string xml = folder.read("values.xml"), mark = "<Value>";
        for (std::size_t at = 0; (at = xml.find(mark, at)) != std::string::npos;) {
            at += mark.size();
            values += xml.substr(at, xml.find_first_of(".<", at) - at) + " ";
        }
        return values;
    }

    // Returns the report's query in a form that the database can explain. Removes the sort, which needs a
    // function of the library, and the braces around dates.
    static std::string statementOf(const Report& report) {
        report.RecordSortFields().Delete(1);
        return std::regex_replace(report.SQLQueryString(), std::regex("\\{\\w+ ('.*?')\\}"), "$1");
    }

    void add(DatabaseTables to, const char* table) const { database_.add(to, table, database_.source); }

    Run run_;
    Database database_;
    std::string place_;
    std::vector<Answer> answers_;
};

// The SQL for types that reports read as texts, but that the database sorts differently or not at all.
constexpr const char* asText = "CAST(# AS text)";

TEST_F(ColumnTypes, OfSqlite) {
    const std::string file = folder.path("own.db"), other = folder.path("other.db");
    const std::vector<std::string> numbers{"-0.57", "0.3", "2"}, words{"'ant'", "'bee'", "'cat'"},
        codes{"1001", "'A-17'", "'B-2'"};
    expectSqlsAnswers(
        {
            {"INT", {"-7", "2", "300"}, {.hasIndex = true}},
            {"BIGINT", {"-7", "2", "9007199254740"}, {.hasIndex = true}},
            {"REAL", numbers},
            {"DECIMAL(9,2)", numbers},
            {"MONEY", numbers},
            {"BOOLEAN", {"0", "1", "1"}},
            {"DATE", {"'2023-12-31'", "'2024-02-29'", "'2024-03-01'"}, {.copied = "# || ' 00:00:00'"}},
            {"DATE",
             {"'2023-12-31 10:00'", "'2024-02-29 10:00'", "'2024-03-01 10:00'"},
             {.compared = "date(#)", .linked = "DATETIME", .copied = "date(#)"}},
            {"DATETIME",
             {"'2023-12-31T10:00:00Z'", "'2024-02-29T10:00:00Z'", "'2024-03-01T10:00:00Z'"},
             {.copied = "replace(substr(#, 1, 19), 'T', ' ')"}},
            {"TIMESTAMP", {"107740800000", "1709627400000", "1709717400000"}, {.copied = "# / 1000"}},
            {"TIME", {"'09:30'", "'10:00'", "'23:59'"}, {.copied = "# || ':00'"}},
            {"CHAR(9)", words},
            {"TEXT", words},
            {"TEXT COLLATE NOCASE", words, {.copied = "upper(#)"}},
            {"TEXT COLLATE RTRIM", words, {.compared = "# COLLATE BINARY", .joinsCommands = false}},
            {"NUMERIC COLLATE RTRIM", numbers, {.compared = "# COLLATE BINARY", .joinsCommands = false}},
            {"STRING", codes},
            {"", codes},
            {"UUID", words},
            {"CLOB", words},
        },
        "EXPLAIN QUERY PLAN ",
        [&](const std::string& sql) {
            const std::string rows = runSqlite(file, sql);
            // Gives the columns a collation that only another program knows, as some files have it. Newer
            // versions of sqlite3 allow this change to the list of tables only with "defensive off".
            if (sql.starts_with("CREATE"))
                runSqlite(file,
                          ".dbconfig defensive off\n"
                          "PRAGMA writable_schema = ON; UPDATE sqlite_master SET sql = replace(sql, 'RTRIM', "
                          "'RMNOCASE');");
            return rows;
        },
        {file, other,
         [&](DatabaseTables to, const char* table, const std::string& source) {
             std::filesystem::copy_file(file, other, std::filesystem::copy_options::update_existing);
             to.Add(source, table);
         },
         "Data Source=" + file});
}

TEST_F(ColumnTypes, OfPostgreSql) {
    const PostgresCluster& server = sharedPostgresCluster();
    std::ofstream(server.odbcIni(), std::ios::app)
        << "[PostgresTypes]\nDriver=PostgreSQL Unicode\nServername=" << server.socketFolder() << "\n";
    server.run(
        "CREATE DATABASE types;\n\\connect types\nCREATE TYPE grade AS ENUM ('low', 'medium', 'high');"
        "CREATE DOMAIN code AS text; CREATE TYPE pair AS (a integer, b text); CREATE EXTENSION citext;"
        "CREATE DOMAIN address AS citext;");
    const std::vector<std::string> wholes{"-7", "2", "300"}, numbers{"-0.57", "0.3", "2"},
        keys{"1", "2", "300", "4"}, words{"'ant'", "'bee'", "'cat'"},
        times{"'09:30'", "'10:00'", "'23:59:59'"}, days{"'2023-12-31'", "'2024-02-29'", "'2024-03-01'"};
    expectSqlsAnswers(
        {
            {"smallint", wholes, {.hasIndex = true}},
            {"integer", wholes, {.hasIndex = true}},
            {"bigint", {"-7", "2", "9007199254740"}, {.hasIndex = true}},
            {"smallserial", keys, {.linked = "smallint", .hasIndex = true}},
            {"serial", keys, {.linked = "integer", .hasIndex = true}},
            {"bigserial", keys, {.linked = "integer", .hasIndex = true}},
            {"bigint GENERATED BY DEFAULT AS IDENTITY", keys, {.linked = "bigint", .hasIndex = true}},
            {"oid", keys},
            {"numeric(9,3)", numbers, {.linked = "money", .hasIndex = true}},
            {"real", numbers, {.linked = "numeric"}},
            {"double precision", numbers, {.hasIndex = true}},
            {"money", numbers},
            {"boolean", {"false", "true", "true"}},
            {"date", days, {.linked = "timestamp", .hasIndex = true}},
            {"date", {"'-infinity'", "'2024-02-29'", "'infinity'"}, {.linked = "timestamp"}},
            {"timestamp", days, {.linked = "timestamptz", .hasIndex = true}},
            {"timestamptz", {"'-infinity'", "'2024-02-29'", "'infinity'"}},
            {"time", times},
            {"timetz", times},
            {"interval", {"'1:00'", "'2:00'", "'3:00'"}, {.linked = "text"}},
            {"char(9)", words, {.linked = "varchar(9)", .copied = "# || ' '"}},
            {"varchar(9)", words, {.linked = "text"}},
            {"name", words, {.linked = "text"}},
            {"text COLLATE \"de-x-icu\"", words, {.linked = "text COLLATE \"sv-x-icu\""}},
            {"code", words, {.linked = "text"}},
            {"grade", {"'low'", "'medium'", "'high'"}, {.compared = asText, .linked = "text"}},
            {"uuid",
             {"'a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'", "'b0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'",
              "'c0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'"},
             {.linked = "varchar(40)", .copied = "upper(CAST(# AS text))", .hasIndex = true}},
            {"citext", {"'ant'", "'Bee'", "'cat'"}, {.linked = "address", .copied = "upper(#)"}},
            {"inet",
             {"'10.0.1.7'", "'10.0.1.8'", "'10.0.2.0/24'"},
             {.linked = "text", .copied = "abbrev(#)"}},
            {"cidr", {"'10.0.1.0/24'", "'10.0.2.0/24'", "'10.0.3.0/24'"}, {.linked = "text"}},
            {"macaddr", {"'08:00:2b:01:02:03'", "'08:00:2b:01:02:04'", "'08:00:2b:01:02:05'"}},
            {"bit(1)", {"'0'", "'1'", "'1'"}},
            {"bit(3)", {"'001'", "'010'", "'100'"}},
            {"bit(5)", {"'00001'", "'00010'", "'10000'"}},
            {"varbit", {"'001'", "'01'", "'1'"}},
            {"json", {"'{\"a\": 1}'", "'{\"a\": 2}'", "'{\"a\": 3}'"}, {.compared = asText}},
            {"jsonb", {"'{\"a\": 1}'", "'{\"a\": 2}'", "'{\"a\": 3}'"}, {.compared = asText}},
            {"xml", {"'<a>1</a>'", "'<a>2</a>'", "'<a>3</a>'"}, {.compared = asText}},
            {"integer[]", {"'{1,2}'", "'{1,3}'", "'{2}'"}, {.compared = asText}},
            {"int4range", {"'[1,2)'", "'[2,3)'", "'[3,4)'"}, {.compared = asText}},
            {"tsvector", words},
            {"point", {"'(1,1)'", "'(2,1)'", "'(3,1)'"}, {.compared = asText}},
            {"box", {"'(1,1),(0,0)'", "'(2,1),(1,0)'", "'(3,1),(2,0)'"}, {.compared = asText}},
            {"pair", {"'(1,a)'", "'(2,a)'", "'(3,a)'"}, {.compared = asText}},
        },
        "SET enable_seqscan = off; EXPLAIN ",
        [&](const std::string& sql) { return server.run("\\connect types\n" + sql); },
        {PostgresCluster::dataSource, "PostgresTypes",
         [&](DatabaseTables to, const char* table, const std::string& source) {
             to.Add(table, omitted, omitted, omitted, "qvdb_odbc.dll", source, omitted, "types",
                    PostgresCluster::user, PostgresCluster::password);
         },
         "DSN=TestCluster;DATABASE=types;UID=reporter;PWD={s3cr;et}} 'w\"ord}"});
}

TEST_F(ColumnTypes, AreHandedOutAlsoWhereNamesDifferInCaseAlone) {
    sharedPostgresCluster().run(
        "CREATE TABLE reserved (\"Order\" text, \"order\" text); INSERT INTO reserved VALUES ('O', 'o');");
    const Report report = application.NewReport().DisplayProgressDialog(false);
    tablesOf(report).Add("reserved", omitted, omitted, omitted, "qvdb_odbc.dll", PostgresCluster::dataSource,
                         omitted, PostgresCluster::database, PostgresCluster::user,
                         PostgresCluster::password);
    show(report, "D", {"{reserved.Order}", "{reserved.order}"});
    const auto cells = report.GetNextRows(1, 1).result.as<std::vector<std::string>>();
    EXPECT_THAT(cells, testing::ElementsAre("O", "o"));
}

TEST_F(ColumnTypes, OfMariaDb) {
    const MariaDbServer& server = sharedMariaDbServer();
    server.run("CREATE DATABASE types CHARACTER SET utf8mb4;");
    std::ofstream(sharedPostgresCluster().odbcIni(), std::ios::app)
        << "[Types]\nDriver=MariaDB Unicode\nSocket=" << server.socket() << "\nDatabase=types\n"
        << "[Others]\nDriver=MariaDB Unicode\nSocket=" << server.socket() << "\nDatabase=types\n";
    const std::vector<std::string> wholes{"-7", "2", "100"}, numbers{"-0.57", "0.3", "2"},
        keys{"1", "2", "100"}, words{"'ant'", "'bee'", "'cat'"},
        days{"'2023-12-31'", "'2024-02-29'", "'2024-03-01'"};
    const std::string asChar = "CAST(# AS char)";
    expectSqlsAnswers(
        {
            {"tinyint", wholes, {.hasIndex = true}},
            {"boolean", {"0", "1", "1"}},
            {"smallint", wholes, {.hasIndex = true}},
            {"mediumint", wholes, {.hasIndex = true}},
            {"int", wholes, {.hasIndex = true}},
            {"int unsigned", keys, {.hasIndex = true}},
            {"int(5) zerofill", keys, {.hasIndex = true}},
            {"bigint", wholes, {.hasIndex = true}},
            {"bigint unsigned", {"1", "2", "9007199254740"}, {.hasIndex = true}},
            {"decimal(9,2)", numbers, {.hasIndex = true}},
            {"float", numbers},
            {"double", numbers, {.hasIndex = true}},
            {"bit(1)", {"0", "1", "1"}},
            {"year", {"0", "1999", "2015"}, {.linked = "int"}},
            {"year", {"0", "2015", "2016"}},
            {"date", days, {.linked = "datetime", .hasIndex = true}},
            {"datetime(3)", days, {.hasIndex = true}},
            {"timestamp NULL", days, {.hasIndex = true}},
            {"time", {"'09:30'", "'10:00'", "'23:59:59'"}},
            {"char(9)", words, {.linked = "varchar(9) COLLATE utf8mb4_unicode_ci"}},
            {"varchar(9)", words, {.linked = "text", .copied = "upper(#)"}},
            {"varchar(9) CHARACTER SET latin1", words, {.linked = "varchar(9)"}},
            {"text", words, {.linked = "varchar(9)"}},
            {"longtext", words},
            {"enum('low', 'medium', 'high')",
             {"'low'", "'medium'", "'high'"},
             {.compared = asChar, .linked = "varchar(9)"}},
            {"set('a', 'b')", {"'a'", "'a,b'", "'b'"}, {.compared = asChar, .linked = "varchar(9)"}},
            {"json", {"'{\"a\": 1}'", "'{\"a\": 2}'", "'{\"a\": 3}'"}},
            {"uuid",
             {"'a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'", "'b0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'",
              "'c0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'"},
             {.linked = "varchar(40)", .copied = "upper(#)"}},
            {"inet4", {"'10.0.1.7'", "'10.0.1.8'", "'10.0.1.9'"}, {.linked = "varchar(40)"}},
            {"inet6", {"'::a'", "'::b'", "'::c'"}},
        },
        "EXPLAIN ", [&](const std::string& sql) { return server.run("USE types; " + sql); },
        {"Types", "Others",
         [&](DatabaseTables to, const char* table, const std::string& source) {
             to.Add(table, omitted, omitted, omitted, "qvdb_odbc.dll", source, omitted, "types",
                    MariaDbServer::user, MariaDbServer::password);
         },
         "DSN=Types;UID=reporter;PWD=pass word"});
}

}  // namespace
}  // namespace varnock
