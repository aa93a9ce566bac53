// Sorting, selecting and grouping by the database, which must give the same result as the report itself.
#include <charconv>
#include <list>
#include <numeric>
#include <random>
#include <sstream>

#include "database/queries/field_reader.h"
#include "fields/definitions/database_field.h"
#include "fields/definitions/summary_field.h"
#include "formula/environment/record_source.h"
#include "platform/locale/locale_settings.h"
#include "rows/selection/condition_tree.h"
#include "rows/selection/selection_walker.h"
#include "rows/values/field_values.h"
#include "support/database_report.h"
#include "support/turkish_letters.h"

namespace varnock {
namespace {

// A table's rows as a report reads them, which formulas can select and tests can sort.
class RowsInMemory final : public DSRecordCursor {
public:
    RowsInMemory(DBDatabaseDefinition& database, std::vector<RDFieldDefinition*> columns)
        : columns_(std::move(columns)) {
        QEFieldReader reader(database, false);
        for (RDFieldDefinition* column : columns_) EXPECT_EQ(reader.addField(*column), errors::none);
        EXPECT_EQ(reader.prepare(), errors::none) << lastErrorText();
        for (bool gotRow = false; !reader.fetchNext(gotRow) && gotRow;) {
            rows_.emplace_back();
            for (std::size_t i = 0; i < columns_.size(); ++i)
                rows_.back().emplace_back(columns_[i]->valueType(), reader.value(i));
        }
    }
    std::size_t size() const { return rows_.size(); }
    const void* value(std::size_t row, const RDFieldDefinition& field) const {
        return rows_[row]
            .at(static_cast<std::size_t>(std::ranges::find(columns_, &field) - columns_.begin()))
            .get();
    }

    ErrorNumber getValue(RecordPlace, const RDFieldDefinition& field, const void*& found) override {
        found = value(current, field);
        return errors::none;
    }
    ErrorNumber getValues(RecordPlace, const RDFieldDefinition&, std::vector<const void*>&,
                          std::vector<BYTE>&) override {
        return errors::notSupported;
    }
    void addRef() override {}
    void release() override {}
    bool hasPreviousRecord() const override { return false; }
    bool hasNextRecord() const override { return false; }
    bool isInRepeatedGroupHeader() const override { return false; }
    WORD getDrillDownGroupLevel() const override { return 0; }
    DWORD getDataSourceHandle() const override { return 0; }
    FLFormulaVariableSet* getVariableSet() const override { return nullptr; }

    std::size_t current = 0;

private:
    std::vector<RDFieldDefinition*> columns_;
    std::vector<std::vector<ValueCopy>> rows_;
};

class PushDown : public EachDriverTest {
protected:
    void SetUp() override {
        EachDriverTest::SetUp();
        // Only SQLite accepts a fraction in a column of whole numbers. Reports show both values as 7.
        const std::string seven = onServer() ? "7" : "6.999999999999999";
        const std::string lastDay = onServer() ? "'infinity'" : "'9999-12-31'";
        const std::vector<std::vector<std::string>> values = {
            {"NULL",
             "''",
             "'abc'",
             "'ABC'",
             "'abc  '",
             "'Abc\u00a0'",
             "' abc'",
             "'ab'",
             "'abd'",
             "'\u00e4b'",
             "'a\u0308b'",
             "'\u00c4B'",
             "'a%c'",
             "'a_c'",
             "'a!c'",
             "'a*c'",
             "'o''n'",
             "'a\\c'",
             "'Zo\u00eb'",
             "'zoo'",
             "'a-b'",
             "'a b'",
             "'10'",
             "'9'",
             "'\u039f\u0394\u039f\u03a3'",
             "'\u03bf\u03b4\u03bf\u03c3'",
             "'stra\u00dfe'",
             "'STRASSE'",
             "'KIR'",
             "'K\u0130R'",
             "'k\u0131r'",
             "'kir'",
             "'a\U0001F600c'"},
            {"NULL", "0", "0.3", "0.30000000000000004", "0.57", "-0.57", "100", "99.99999999999999", "1e6",
             "2.5", "1234567890123465", "-1234567890123465", "5935.525009338915", "''"},
            {"3", "NULL", "-1", "100", "0", "2", "7", seven, "1000000000000001"},
            {"'2024-02-29'", "NULL", "'1899-12-30'", "'2024-03-01'", "'2023-12-31'", lastDay},
            {"'2024-02-29 10:00:00'", "'2024-02-29T10:00:00.5'", "NULL", "'2024-02-29 09:59:59.999'",
             "'2024-03-01'", "'2024-02-29 23:59:59.9'", onServer() ? "'infinity'" : "'9999-12-31 23:59:59'"},
            {"'10:00:00'", "'10:00:00.7'", "'23:59:59.5'", "NULL", "'00:00'", "'09:30'", "'12:00:01'",
             "'10:00'", onServer() ? "'24:00'" : "'23:59:59'"},
            {"true", "false", "NULL"},
        };
        std::string script =
            "CREATE TABLE t (id integer, s varchar(20), x float8, n bigint, d date, at timestamp, tm time, "
            "b boolean);"
            "INSERT INTO t VALUES ";
        for (std::size_t row = 0; row < 60; ++row) {
            script += (row == 0 ? "(" : ", (") + std::to_string(row);
            for (const auto& column : values) {
                const std::string& value = column[row % column.size()];
                // Only SQLite accepts a text in a column of numbers.
                script += ", " + (onServer() && &column == &values[1] && value == "''" ? "NULL" : value);
            }
            script += ")";
        }
        run(script + ";");
        add(u"t");
    }

    void setRules(bool matchCase, LONG dateTimes = 2) {
        RDReportDefinition& report = document->report();
        report.databaseSettings.caseSensitiveSQLData = matchCase;
        report.databaseSettings.convertDateTimeType = dateTimes;
        report.setCaseInsensitiveCompare(matchCase ? StringComparison::exact : StringComparison::ignoreCase);
        columns.clear();
        for (const char16_t* name : {u"t.id", u"t.s", u"t.x", u"t.n", u"t.d", u"t.at", u"t.tm", u"t.b"}) {
            columns.push_back(&document->field(name));
            static_cast<RDDatabaseFieldDefinition*>(columns.back())->computeValueType();
        }
        bool isExact = false;
        EXPECT_EQ(database().getCapability(DatabaseCapability::pushDownSelection, isExact), errors::none);
        EXPECT_TRUE(isExact);
    }

    struct Selected {
        std::string byFormula;
        std::string byDatabase;
    };
    void expectSameSelection(const CString& text) {
        const Selected rows = select(text);
        EXPECT_EQ(rows.byDatabase, rows.byFormula) << narrow(text);
    }
    // Expects at least the rows that the formula selects: with decimals, a server may also find a
    // neighbouring value.
    void expectAllFound(const CString& text) {
        const Selected rows = select(text);
        std::istringstream wanted(rows.byFormula);
        for (std::string row; std::getline(wanted, row);)
            EXPECT_NE(("\n" + rows.byDatabase).find("\n" + row + "\n"), std::string::npos) << narrow(text);
    }
    Selected select(const CString& text) {
        RDFormulaFieldDefinition& formula =
            document->addFormula(fromUtf8("f" + std::to_string(++formulas)), text);
        const FieldReference used(&formula);
        EXPECT_EQ(formula.compile(), errors::none) << narrow(text);
        RowsInMemory rows(database(), columns);
        Selected selected;
        for (; rows.current < rows.size(); ++rows.current) {
            EXPECT_EQ(formula.evaluate(&rows), errors::none) << narrow(text);
            if (!formula.result().isNone() && formula.result().truth())
                selected.byFormula += std::to_string(rows.current) + "\n";
        }
        SelectionConditionTree tree;
        analyzeSelectionFormula(formula, {}, tree);
        selected.byDatabase = document->rowsOf(
            {columns.front()}, [&](QEQueryBuilder& query) { return query.setSelection(tree); });
        return selected;
    }

    // The first column must contain the row numbers, counted from 0.
    std::vector<RDFieldDefinition*> columns;
    int formulas = 0;
};
VARNOCK_FOR_EACH_DRIVER(PushDown);

TEST_P(PushDown, SelectsWhatTheFormulaDoes) {
    const char16_t* const selections[] = {
        u"{t.s} = 'abc \u00a0'",
        u"{t.s} <> 'ABC'",
        u"{t.s} = ''",
        u"{t.s} > 'ab'",
        u"{t.s} <= '\u00e4b'",
        u"{t.s} in 'a' to 'b'",
        u"{t.s} in ['\u00c4B', \"o'n\", '\u03bf\u03b4\u03bf\u03c3', 'strasse']",
        u"not ({t.s} in ['abc', 'a\\c'])",
        u"{t.s} like 'A?C'",
        u"{t.s} like 'a??c'",
        u"{t.s} like ['a%*', '*!*', 'a_c']",
        u"{t.s} like 'a\\*c'",
        u"not ({t.s} like '*b*')",
        u"{t.s} startswith 'AB'",
        u"not ({t.s} startswith ['a%', 'z'])",
        u"IsNull({t.s})",
        u"{t.x} = 0.3",
        u"{t.x} > 0.3",
        u"{t.x} <= 0.3",
        u"{t.x} = -0.57",
        u"{t.x} >= 100",
        u"{t.x} < 100",
        u"{t.x} <> 0",
        u"{t.x} = 1234567890123465",
        u"{t.x} = -1234567890123465",
        u"{t.x} = 5935.52500933892",
        u"not ({t.x} in 0.57 to 100)",
        u"IsNull({t.x})",
        u"not IsNull({t.x})",
        u"{t.x} = {t.n}",
        u"{t.x} > {t.n}",
        u"{t.n} in [0, 7, 100]",
        u"{t.n} in [0, 7, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26]",
        u"{t.n} > 2",
        u"{t.n} >= 7",
        u"{t.n} > 2.5",
        u"{t.n} <= -0.5",
        u"not ({t.n} in [2.5, 7])",
        u"{t.n} < 1000000000000000",
        u"{t.n} = 1000000000000000",
        u"{t.n} = {t.id}",
        u"{t.n} >= 0 and {t.s} < 'b'",
        u"{t.id} < 5 or {t.x} > 1",
        u"{t.d} = Date(2024, 2, 29)",
        u"{t.d} in Date(1800, 1, 1) to Date(2023, 12, 31)",
        u"{t.d} = Date(9999, 12, 31)",
        u"not ({t.d} in Date(2024, 3, 1) to Date(9999, 12, 31))",
        u"{t.d} in AllDatesToToday",
        u"{t.at} = DateTime(9999, 12, 31, 23, 59, 59)",
        u"{t.at} > DateTime(9999, 12, 31, 23, 59, 59)",
        u"not ({t.at} > DateTime(9999, 12, 31, 23, 59, 59))",
        u"not ({t.at} in DateTime(1, 1, 1, 0, 0, 0) to DateTime(9999, 12, 31, 23, 59, 59))",
        u"{t.at} = DateTime(2024, 2, 29, 10, 0, 0)",
        u"{t.at} > DateTime(2024, 2, 29, 10, 0, 0)",
        u"{t.at} <= DateTime(2024, 2, 29, 9, 59, 59)",
        u"{t.tm} = Time(10, 0, 0)",
        u"{t.tm} > Time(12, 0, 0)",
        u"{t.tm} in Time(9, 30, 0) to Time(12, 0, 0)",
        u"{t.tm} in Time(12, 0, 0) to Time(9, 30, 0)",
        u"{t.tm} in Time(12, 0, 0) _to_ Time(12, 0, 0)",
        u"{t.b}",
        u"not {t.b}",
        u"false",
    };
    for (const bool matchCase : {false, true}) {
        SCOPED_TRACE(matchCase);
        setRules(matchCase);
        for (const char16_t* selection : selections) expectSameSelection(selection);
    }
    setRules(false, 1);
    expectSameSelection(u"{t.at} = Date(2024, 2, 29)");
    setRules(false, 0);
    expectSameSelection(u"{t.at} >= '2024/02/29 10:00:00.50'");
}

TEST_P(PushDown, FindsDaysOutsideTheCalendarAsNulls) {
    run("INSERT INTO t (id, d, at) VALUES (60, '12024-01-01', '12024-01-01'), (61, '-infinity', "
        "'-infinity');");
    setRules(false);
    for (const char16_t* selection :
         {u"IsNull({t.d})", u"not IsNull({t.d})", u"IsNull({t.at})", u"not IsNull({t.at})"})
        expectSameSelection(selection);
}

// Many of these numbers lie halfway between two numbers of 15 digits, where rounding would lose them, and the
// keys have 16 digits.
TEST_P(PushDown, FindsEachNumberByItsOwnValue) {
    std::mt19937_64 random(7);
    std::vector<std::string> numbers;
    while (numbers.size() < 120) {
        const double half =
            static_cast<double>(random() % 1'000'000'000'000'000 * 10 + 5) / std::pow(10, random() % 17);
        for (const double number : {half, std::nextafter(half, 0), std::nextafter(half, 1e99)}) {
            char text[400];
            const auto format = std::chars_format::fixed;
            numbers.emplace_back(text, std::to_chars(text, std::end(text), number, format).ptr);
        }
    }
    for (const char* key : {"1700000000000001", "1700000000000002", "5411111111111111", "5411111111111112"})
        numbers.emplace_back(key);
    std::string rows;
    for (std::size_t id = 0; id < numbers.size(); ++id)
        rows += (id ? ", (" : "(") + std::to_string(id) + ", " + numbers[id] + ", " + numbers[id] + ")";
    run("CREATE TABLE m (id integer, x float8, d numeric(40, 20)); INSERT INTO m VALUES " + rows + ";");
    add(u"m");
    columns = {&document->field(u"m.id"), &document->field(u"m.x"), &document->field(u"m.d")};
    CString list;
    for (std::size_t id = 0; id < numbers.size(); ++id) {
        const CString number = fromUtf8(numbers[id]);
        if (id % 3 == 0) list += (list.empty() ? u"" : u", ") + number;
        const char16_t* const signs[] = {u" = ", u" <> ", u" <= ", u" > "};
        expectSameSelection(u"{m.x}" + CString(signs[id % 4]) + number);
        expectAllFound(u"{m.d}" + CString(signs[id % 4]) + number);
    }
    expectSameSelection(u"{m.x} in [" + list + u"]");
    expectSameSelection(u"not ({m.x} in [" + list + u"])");
    expectAllFound(u"{m.d} in [" + list + u"]");
    expectAllFound(u"not ({m.d} in [" + list + u"])");
}

TEST_P(PushDown, FindsTheMembersOfLongLists) {
    setRules(false);
    const auto plus = [](const std::string& start, int count) {
        return start + " + " + std::to_string(count);
    };
    const std::pair<const char16_t*, std::function<std::string(int)>> lists[] = {
        {u"{t.n}", [](int i) { return std::to_string(3 * i - 2); }},
        {u"{t.x}", [](int i) { return std::to_string(i) + ".3"; }},
        {u"{t.d}", [&](int i) { return plus("Date(2024, 2, 1)", i); }},
        {u"{t.at}", [&](int i) { return plus("DateTime(2024, 2, 29, 9, 59, 50)", i) + " / 86400"; }},
        {u"{t.at}",
         [&](int i) {
             return plus("DateTime(2024, 2, 1, 9, 0, 0)", i) + " to " +
                    plus("DateTime(2024, 2, 1, 9, 59, 59)", i);
         }},
        {u"{t.s}", [](int i) { return i == 7 ? "'ABC'" : "'k" + std::to_string(i) + "'"; }},
    };
    // With 40 members, each becomes a condition of its own, which an index can use. With 600, the whole list
    // is one condition.
    for (const int count : {40, 600}) {
        for (const auto& [field, member] : lists) {
            CString text;
            for (int i = 0; i < count; ++i) text += (i ? u", " : u"") + fromUtf8(member(i));
            expectSameSelection(field + CString(u" in [") + text + u"]");
            expectSameSelection(u"not (" + CString(field) + u" in [" + text + u"])");
        }
    }
}

// The clocks of the Azores change at midnight, so some times of the day occur twice and others never.
class PushDownWhenClocksChange : public PushDown {
protected:
    void SetUp() override {
        run("ALTER ROLE reporter SET timezone = 'Atlantic/Azores';");
        PushDown::SetUp();
    }
    ~PushDownWhenClocksChange() override { run("ALTER ROLE reporter RESET ALL;"); }
};
INSTANTIATE_TEST_SUITE_P(On, PushDownWhenClocksChange, testing::Values(TestDriver::postgres),
                         [](const auto&) { return "PostgreSQL"; });

TEST_P(PushDownWhenClocksChange, SelectsAndGroupsByWhatTheReportShows) {
    run("CREATE TABLE night AS SELECT CAST(n AS integer) AS id, CASE WHEN n = 40 THEN 'infinity' ELSE "
        "timestamptz '2026-03-28 22:30+00' + n % 20 * interval '15 minutes 0.3 seconds' + n / 20 * interval "
        "'5040 hours' END AS at FROM generate_series(0, 40) n;");
    add(u"night");
    columns = {&document->field(u"night.id"), &document->field(u"night.at")};
    // Clocks go from 0:00 to 1:00 on 29 March, and from 1:00 back to 0:00 on 25 October.
    CString members;
    for (int hour = 0; hour < 24; ++hour)
        members += (hour ? u", DateTime(2026, 10, 25, " : u"DateTime(2026, 10, 25, ") +
                   fromUtf8(std::to_string(hour)) + u", 0, 4) to DateTime(2026, 10, 25, " +
                   fromUtf8(std::to_string(hour)) + u", 30, 0)";
    for (const CString& selection :
         {CString(u"{night.at} >= DateTime(2026, 10, 25, 0, 30, 0)"),
          CString(u"{night.at} < DateTime(2026, 3, 29, 0, 30, 0)"),
          CString(u"not ({night.at} >= DateTime(2026, 3, 29, 0, 30, 0))"),
          CString(u"{night.at} in Date(2026, 10, 25) to Date(2026, 10, 25)"),
          CString(u"{night.at} > DateTime(9999, 12, 31, 23, 59, 59)"), u"{night.at} in [" + members + u"]",
          u"not ({night.at} in [" + members + u"])"})
        expectSameSelection(selection);

    RDFieldDefinition& at = document->field(u"night.at");
    const std::string groups = document->rowsOf({&at}, [&](QEQueryBuilder& query) {
        EXPECT_EQ(query.addGroupField(at), errors::none);
        return query.addSortField(at, QuerySortOrder::ascending);
    });
    EXPECT_EQ(groups, run("SELECT DISTINCT to_char(at, 'YYYY-MM-DD HH24:MI:SS') FROM night WHERE id < 40 "
                          "ORDER BY 1") +
                          "9999-12-31 23:59:59\n");
}

class PushDownInTheZoneOfJava : public PushDown {
protected:
    ~PushDownInTheZoneOfJava() override { setZone("UTC"); }
    static void setZone(const char* name) {
        ::setenv("TZ", name, 1);
        ::tzset();
    }
};
INSTANTIATE_TEST_SUITE_P(On, PushDownInTheZoneOfJava, testing::Values(TestDriver::sqlite),
                         [](const auto&) { return "SQLite"; });

TEST_P(PushDownInTheZoneOfJava, ShowsAndSelectsWhatJavaHasWritten) {
    // Java's driver writes the same dates, moments and times differently in each zone. In Sao Paulo, 18
    // October 2015 began at one o'clock. Other programs count a day from its beginning in universal time.
    constexpr std::pair<const char*, const char*> zones[] = {
        {"Europe/Berlin",
         "(0, 486424800000, 1720251000000, 30600000), (1, -3773782800000, 1729992600000, -3600000),"
         "(2, 1012518000000, 1711839600000, 82799000), (3, -448592400000, -3773782800000, -1800000),"
         "(4, 1445119200000, 946681199000, 39600000)"},
        {"America/Sao_Paulo",
         "(0, 486442800000, 1720269000000, 45000000), (1, -3773768400000, 1730007000000, 10800000),"
         "(2, 1012528800000, 1711854000000, 97199000), (3, -448578000000, -3773768400000, 12600000),"
         "(4, 1445137200000, 946691999000, 54000000)"},
        {"Pacific/Auckland",
         "(0, 486388800000, 1720215000000, -9000000), (1, -3773822400000, 1729949400000, -43200000),"
         "(2, 1012474800000, 1711796400000, 43199000), (3, -448632000000, -3773822400000, -41400000),"
         "(4, 1445079600000, 946637999000, 0)"}};
    for (const auto& [zone, rows] : zones) {
        setZone(zone);
        run("DROP TABLE IF EXISTS people; CREATE TABLE people (id integer, born DATE, joined TIMESTAMP, "
            "opens TIME); INSERT INTO people VALUES " +
            std::string(rows) + ", (5, 486432000000, NULL, NULL)");
        document = DatabaseReport::create();
        add(u"people");
        columns.clear();
        for (const char16_t* name : {u"people.id", u"people.born", u"people.joined", u"people.opens"})
            columns.push_back(&document->field(name));
        EXPECT_EQ(document->rowsOf(columns),
                  "0|1985-06-01|2024-07-06 09:30:00|09:30:00\n1|1850-06-01|2024-10-27 02:30:00|00:00:00\n"
                  "2|2002-02-01|2024-03-31 00:00:00|23:59:59\n3|1955-10-15|1850-06-01 00:00:00|00:30:00\n"
                  "4|2015-10-18|1999-12-31 23:59:59|12:00:00\n5|1985-06-01||\n")
            << zone;
        for (const char16_t* selection :
             {u"{people.born} = Date(1985, 6, 1)", u"{people.born} < Date(1970, 2, 1)",
              u"{people.born} in [Date(2015, 10, 18), Date(1955, 10, 15)]",
              u"{people.joined} >= DateTime(2024, 10, 27, 2, 30, 0)",
              u"{people.joined} in Date(2024, 3, 31) to Date(2024, 7, 6)", u"{people.opens} = Time(9, 30, 0)",
              u"{people.opens} > Time(12, 0, 0)"})
            expectSameSelection(selection);
        EXPECT_EQ(select(u"{people.born} = Date(1985, 6, 1)").byDatabase, "0\n5\n") << zone;
    }
    // Each of these numbers can be a time near 1970 in milliseconds, or another time in seconds. The right
    // reading is the one that gives the beginning of a day.
    setZone("Europe/Berlin");
    run("DELETE FROM people; INSERT INTO people (born) VALUES (-6742800000), (-3600000), (2674800000), "
        "(1717200000);");
    EXPECT_EQ(document->rowsOf({columns[1]}), "1969-10-15\n1970-01-01\n1970-02-01\n2024-06-01\n");
}

class PushDownInTurkish : public PushDown {
protected:
    PushDownInTurkish() { setUserLocale("tr-TR"); }
    ~PushDownInTurkish() override { setUserLocale("en-US"); }

private:
    TurkishLetters letters_;
};
VARNOCK_FOR_EACH_DRIVER(PushDownInTurkish);

TEST_P(PushDownInTurkish, SelectsWhatTheFormulaDoes) {
    setRules(false);
    for (const char16_t* selection :
         {u"{t.s} = 'KIR'", u"{t.s} = 'kir'", u"{t.s} > 'KIR'", u"{t.s} < 'K\u0130R'", u"{t.s} like 'KI*'",
          u"{t.s} like 'ki?'", u"{t.s} startswith 'KI'", u"{t.s} startswith 'k\u0130'",
          u"{t.d} > Date(2024, 3, 1)"}) {
        expectSameSelection(selection);
    }
}

// A linked subreport asks the same question many times. After some of them, the library builds an index for a
// SQLite file, which must find the same rows.
TEST_P(PushDown, FindsTheSameRowsWhenAskedAgainAndAgain) {
    const char16_t* const selections[] = {
        u"{t.s} = 'abc '",
        u"{t.s} = '\u00e4b'",
        u"{t.s} = ''",
        u"{t.s} = 'none'",
        u"{t.s} = 'ABC' and {t.n} = -1",
        u"{t.s} = 'zoo' and {t.id} > 30",
        u"{t.s} = 'zoo' or {t.n} = 7",
        u"{t.x} = 100",
        u"{t.x} = 0",
        u"{t.d} = Date(2024, 2, 29)",
        u"{t.at} = DateTime(2024, 2, 29, 10, 0, 0)",
    };
    // With a write-ahead log, the file itself doesn't change when somebody writes, so the connection and its
    // indexes remain.
    if (!onServer()) run("PRAGMA journal_mode = WAL;");
    for (const bool matchCase : {false, true}) {
        setRules(matchCase);
        for (const char16_t* selection : selections) {
            for (int round = 0; round < 5; ++round) expectSameSelection(selection);
        }
    }
    run("INSERT INTO t (id, s) VALUES (60, 'abc ');");
    expectSameSelection(selections[0]);
}

TEST_P(PushDown, SortsAsTheReportDoes) {
    for (const auto& [matchCase, dateTimes] : {std::pair(false, 2), {true, 1}, {false, 0}}) {
        setRules(matchCase, dateTimes);
        const RowsInMemory rows(database(), columns);
        for (RDFieldDefinition* column : columns) {
            for (const QuerySortOrder order : {QuerySortOrder::ascending, QuerySortOrder::descending}) {
                // Sorts equal values by descending id, which shows whether the report and the database agree
                // on what is equal.
                std::vector<std::size_t> ids(rows.size());
                std::iota(ids.rbegin(), ids.rend(), 0);
                std::ranges::stable_sort(ids, [&](std::size_t a, std::size_t b) {
                    if (order == QuerySortOrder::descending) std::swap(a, b);
                    return compareFieldValues(rows.value(a, *column), rows.value(b, *column),
                                              column->valueType(), TextOrder(!matchCase)) < 0;
                });
                std::string expected;
                for (const std::size_t id : ids) expected += std::to_string(id) + "\n";
                const std::string pushed = document->rows({u"t.id"}, [&](QEQueryBuilder& query) {
                    EXPECT_EQ(query.addSortField(*column, order), errors::none);
                    return query.addSortField(*columns[0], QuerySortOrder::descending);
                });
                EXPECT_EQ(pushed, expected) << narrow(column->getName()) << ", matching case " << matchCase
                                            << ", date-times " << dateTimes;
            }
        }
    }
}

TEST_P(PushDown, GroupsAndSumsUpAsTheReportDoes) {
    run("CREATE TABLE sales (region varchar(9), who text, amount decimal(9,2));"
        "INSERT INTO sales VALUES ('west', 'bo', 0.1), ('East', 'al', 5), ('west ', 'BO', 0.2), (NULL, NULL, "
        "NULL), ('WEST', 'Cy', 0.6);");
    add(u"sales");
    RDFieldDefinition& region = document->field(u"sales.region");
    std::list<RDSummaryFieldDefinition> summaries;
    std::vector<RDFieldDefinition*> fields;
    using enum QVSummaryType;
    for (const auto& [operation, name] : {std::pair(sum, u"sales.amount"),
                                          {average, u"sales.amount"},
                                          {count, u"sales.who"},
                                          {distinctCount, u"sales.who"},
                                          {maximum, u"sales.who"},
                                          {sampleVariance, u"sales.amount"}}) {
        fields.push_back(&summaries.emplace_back(
            &document->fieldsOf(), SummarySettings{.field = &document->field(name), .operation = operation}));
    }
    const auto byRegion = [&](QEQueryBuilder& query) {
        EXPECT_FALSE(query.addField(region) || query.addGroupField(region));
        return query.addSortField(region, QuerySortOrder::descending);
    };
    EXPECT_EQ(document->rowsOf(fields, byRegion), "0.9|0.3|3|2|Cy|0.07\n5|5|1|1|al|\n||0|0||\n");

    const auto distinctValues = [&](QEQueryBuilder& query) {
        EXPECT_EQ(query.setDistinct(true), errors::none);
        return query.addSortField(document->field(u"t.b"), QuerySortOrder::ascending);
    };
    EXPECT_EQ(document->rows({u"t.b"}, distinctValues), "\n0\n1\n");
}

// A host may copy SQL from a report that ignores case into one that doesn't, or the other way round. So
// SQLite always has the functions for both kinds of comparison.
TEST_F(DatabaseTest, AHostsSqlCanCompareLikeAReportWithOrWithoutCase) {
    run("CREATE TABLE t (s text); INSERT INTO t VALUES ('a'), ('A'), ('b');");
    add(u"t");
    database().hostClauses.where = {true, u"report_text_order_nocase(s, 9, 'a') = 0", {}};
    EXPECT_EQ(document->rows({u"t.s"}), "a\nA\n");
    database().hostClauses.where = {true, u"report_text_order(s, 9, 'a') = 0", {}};
    EXPECT_EQ(document->rows({u"t.s"}), "a\n");
}

class RepeatedLookups : public DatabaseTest {
protected:
    // Returns the rows of the selection. Asks for them so many `times` and sets `ticks` to the processor time
    // that this takes.
    std::string ask(const CString& table, const CString& selection, int times) {
        RDFormulaFieldDefinition& formula =
            document->addFormula(fromUtf8("f" + std::to_string(++formulas_)), selection);
        const FieldReference used(&formula);
        EXPECT_EQ(formula.compile(), errors::none);
        SelectionConditionTree tree;
        analyzeSelectionFormula(formula, {}, tree);
        std::string rows;
        const std::clock_t start = std::clock();
        while (times-- > 0)
            rows = document->rows({table + u".n"},
                                  [&](QEQueryBuilder& query) { return query.setSelection(tree); });
        ticks = std::clock() - start;
        return rows;
    }

    std::clock_t ticks = 0;

private:
    int formulas_ = 0;
};

TEST_F(RepeatedLookups, DoNotReadTheWholeTableEachTime) {
    run("CREATE TABLE t (n integer, s text); INSERT INTO t SELECT value, 'K' || value FROM "
        "generate_series(1, 50000);");
    add(u"t");
    EXPECT_EQ(ask(u"t", u"{t.s} = 'k7'", 5), "7\n");
    const std::clock_t learning = ticks;
    EXPECT_EQ(ask(u"t", u"{t.s} = 'k8'", 20), "8\n");
    EXPECT_LT(ticks, learning);
}

TEST_F(RepeatedLookups, FindRowsThatHaveNoRowid) {
    run("CREATE TABLE hidden (n integer, s text, _ROWID_ text);"
        "INSERT INTO hidden SELECT value, 'K' || value, NULL FROM generate_series(1, 99);"
        "CREATE TABLE keyed (n integer PRIMARY KEY, s text) WITHOUT ROWID; INSERT INTO keyed SELECT n, s "
        "FROM hidden;"
        "CREATE VIEW seen AS SELECT n, s FROM hidden;");
    for (const CString table : {u"hidden", u"keyed", u"seen"}) {
        add(table);
        EXPECT_EQ(ask(table, u"{" + table + u".s} = 'k7'", 5), "7\n") << narrow(table);
    }
}

TEST_F(RepeatedLookups, FindTheNumbersOfAUnionThatHasThemAsTextsToo) {
    run("CREATE TABLE codes (n text); INSERT INTO codes VALUES ('7'), ('70');"
        "CREATE TABLE t (n integer); INSERT INTO t VALUES (5), (7);"
        "CREATE VIEW v AS SELECT n FROM codes UNION ALL SELECT n FROM t;");
    add(u"v");
    EXPECT_EQ(ask(u"v", u"{v.n} = 7", 1), "7\n7\n");
    EXPECT_EQ(ask(u"v", u"{v.n} < 8", 1), "7\n5\n7\n");
}

TEST_F(RepeatedLookups, FindRowsOfTablesThatAreLinkedAfterOthers) {
    run("CREATE TABLE one (n integer); INSERT INTO one VALUES (7);"
        "CREATE TABLE t (n integer, s text); INSERT INTO t SELECT value, 'K' || value FROM "
        "generate_series(1, 99);");
    for (const char16_t* table : {u"one", u"one", u"one", u"t"}) add(table);
    using enum QEJoinType;
    for (const QEJoinType join : {inner, leftOuter, rightOuter, fullOuter}) {
        database().links = {};
        document->link(u"one.n", u"one_1.n");
        document->link(u"t.n", u"one_2.n", join);
        EXPECT_EQ(ask(u"t", u"{t.s} = 'k7'", 5), "7\n") << static_cast<int>(join);
    }
}

// If SQLite reads the larger table first, its rows come in their stored order. If it began with the other
// one, it would have to look up each row in the index.
TEST_F(RepeatedLookups, BeginWithTheTableOfTheConditionOrTheLargest) {
    run("CREATE TABLE products (id integer PRIMARY KEY, name text);"
        "CREATE TABLE sales (n integer, product integer, s text, day date);"
        "INSERT INTO products SELECT value, 'P' FROM generate_series(1, 50);"
        "INSERT INTO sales SELECT value, 50 - value % 50, 'R' || (value % 100), date('2024-01-01', (value % "
        "100) || ' days') FROM generate_series(1, 500); CREATE INDEX by_product ON sales (product); "
        "ANALYZE;");
    add(u"products");
    add(u"sales");
    document->link(u"sales.product", u"products.id");
    for (const char16_t* selection :
         {u"{sales.s} in ['r7', 'r8']", u"{sales.s} like 'r7' or {sales.s} like 'r8'",
          u"{sales.s} startswith ['r7', 'r8'] and {sales.day} in Date(2024, 1, 8) to Date(2024, 1, 9)"})
        EXPECT_EQ(ask(u"sales", selection, 1), "7\n8\n107\n108\n207\n208\n307\n308\n407\n408\n");
    EXPECT_EQ(ask(u"sales", u"{sales.n} in 7 to 9", 1), "7\n8\n9\n");
    EXPECT_TRUE(ask(u"sales", u"true", 1).starts_with("1\n2\n3\n"));
}

// SQLite would compare every row with the whole other table if it expected the conditions to leave only a row
// or two.
TEST_F(RepeatedLookups, DoNotCompareEachRowWithAllOfAnotherTable) {
    run("CREATE TABLE a (n integer, g integer, h integer, s text);"
        "INSERT INTO a SELECT value, value % 4, value % 3, 'S' FROM generate_series(1, 20000);"
        "CREATE TABLE b AS SELECT n FROM a; ANALYZE;");
    add(u"a");
    add(u"b");
    document->link(u"a.n", u"b.n");
    ask(u"b", u"true", 1);
    const std::clock_t all = ticks;
    for (const char16_t* selection :
         {u"{a.g} = 1", u"{a.g} >= 0 and {a.h} >= 0 and {a.n} in 1 to 20000 and {a.s} in 'A' to 'Z'"}) {
        ask(u"b", selection, 1);
        EXPECT_LT(ticks, 10 * all) << narrow(selection);
    }
}

// docs/database-speed.md recommends this index. It must also work on servers where a backslash escapes
// characters in texts.
TEST_F(PostgresTest, AnIndexOnTheLeftSideSpeedsUpAConditionOnTexts) {
    run("CREATE TABLE t AS SELECT n, 'K' || n AS s FROM generate_series(1, 5000) n;"
        "ALTER ROLE reporter SET standard_conforming_strings = off;");
    add(u"t");
    RDFormulaFieldDefinition& formula = document->addFormula(u"f", u"{t.s} = 'k7'");
    const FieldReference used(&formula);
    ASSERT_EQ(formula.compile(), errors::none);
    SelectionConditionTree tree;
    analyzeSelectionFormula(formula, {}, tree);
    std::vector<CString> statements;
    const auto selected = [&](QEQueryBuilder& query) {
        EXPECT_EQ(query.setSelection(tree), errors::none);
        return query.getSqlStatements(statements);
    };
    ASSERT_EQ(document->rows({u"t.n"}, selected), "7\n");

    const std::string sql = narrow(statements.at(0));
    const std::size_t left = sql.find("normalize(");
    run("CREATE INDEX by_text ON t ((" + sql.substr(left, sql.find(" = ") - left) + ")); ANALYZE t;");
    const std::string plan = run("EXPLAIN " + sql);
    run("ALTER ROLE reporter RESET ALL;");
    EXPECT_NE(plan.find("Index Scan using by_text"), std::string::npos) << plan;
}

TEST_F(PostgresTest, ComparesTextsOfALanguageWithSeveralScripts) {
    run("CREATE TABLE t AS SELECT 1 AS n, 'a' AS s;");
    setUserLocale("zh-CN");
    add(u"t");
    bool selects = false;
    EXPECT_EQ(database().getCapability(DatabaseCapability::pushDownSelection, selects), errors::none);
    setUserLocale("en-US");
    EXPECT_TRUE(selects);
}

// A server without the collation of the user's locale may compare texts differently than the report.
TEST_F(PostgresTest, AServerThatComparesTextsDifferentlyGetsNoConditionsOnThem) {
    run("CREATE TABLE t (n integer, s text); INSERT INTO t VALUES (1, 'a'), (2, 'A'), (3, 'b');"
        "ALTER COLLATION pg_catalog.\"en-US-x-icu\" RENAME TO hidden;");
    add(u"t");
    bool selects = true;
    EXPECT_EQ(database().getCapability(DatabaseCapability::pushDownSelection, selects), errors::none);
    run("ALTER COLLATION pg_catalog.hidden RENAME TO \"en-US-x-icu\";");
    EXPECT_FALSE(selects);

    RDFormulaFieldDefinition& formula = document->addFormula(u"f", u"{t.n} > 1 and {t.s} = 'a'");
    const FieldReference used(&formula);
    ASSERT_EQ(formula.compile(), errors::none);
    SelectionConditionTree tree;
    analyzeSelectionFormula(formula, {}, tree);
    bool holdsSelection = true;
    const auto selected = [&](QEQueryBuilder& query) {
        EXPECT_EQ(query.setSelection(tree), errors::none);
        std::vector<CString> statements;
        return query.getSqlStatements(statements, &holdsSelection);
    };
    EXPECT_EQ(document->rows({u"t.n"}, selected), "2\n3\n");
    EXPECT_FALSE(holdsSelection);
}

}  // namespace
}  // namespace varnock
