// A fixture that compares the totals of a printed report with the results of SQL. Its table has nulls, equal
// values, and groups that are missing in some places.
#pragma once

#include <cmath>
#include <sstream>

#include "platform/com/safe_array.h"
#include "support/full_report.h"

namespace varnock {

class LedgerTest : public ModelTest {
protected:
    using Rows = std::vector<std::string>;

    LedgerTest() {
        runSqlite(database, R"(
            CREATE TABLE L (Id INTEGER, Region VARCHAR(8), City VARCHAR(8), Kind VARCHAR(8), Day DATE,
                            Amount DECIMAL(8,2), Weight INTEGER);
            WITH RECURSIVE n(i, r) AS (SELECT 1, 4711 UNION ALL
                                       SELECT i + 1, r * 16807 % 2147483647 FROM n WHERE i < 120)
            INSERT INTO L SELECT i, trim(substr('East NorthSouthWest Far', r % 5 * 5 + 1, 5)),
                   char(65 + r / 5 % 4) || 'ton', iif(r / 7 % 3 = 0, 'tea', iif(r / 7 % 3 = 1, 'oil', 'salt')),
                   date('2024-01-01', '+' || (r / 20 % 600) || ' days'),
                   iif(i % 11 = 0, NULL, r / 13 % 24 * 2.5 - 5), r / 17 % 5 + 1 FROM n;
            DELETE FROM L WHERE Region = 'Far' AND (City > 'B' OR Kind = 'tea'))");
        report = newReport({"L"});
    }

    // Groups the report by these columns. Hides the details, and shows each group's name in its footer.
    void groupBy(std::initializer_list<const char*> columns) {
        int level = 0;
        for (const char* column : columns) {
            report.AddGroup(level++, columnOf(report, column), host::qvGCAnyValue, host::qvAscendingOrder);
            put(footer(level), "GroupName({L." + std::string(column) + "})");
        }
        areaOf(report, "D").Suppress(true);
    }
    static std::string footer(int level) { return level == 0 ? "RF" : "GF" + std::to_string(level); }
    // Adds the field to the right of the section's other objects.
    host::FieldObject put(const std::string& section, const std::string& field) {
        return placed(sectionOf(report, section.c_str()).AddFieldObject(field, 0, 0), section);
    }
    template <class... More>
    host::SummaryFieldDefinition summarize(int level, const char* field, host::QVSummaryType type,
                                           More... more) {
        const auto object =
            sectionOf(report, footer(level).c_str()).AddSummaryFieldObject(field, type, 0, 0, more...);
        return placed(object, footer(level)).Field().template as<host::SummaryFieldDefinition>();
    }
    host::CrossTabObject addCrossTab(const char* section, std::initializer_list<const char*> rows,
                                     std::initializer_list<const char*> columns, const char* summed) {
        const auto made = sectionOf(report, section).AddCrossTabObject(0, 300);
        for (const char* field : rows) made.RowGroups().Add(field);
        for (const char* field : columns) made.ColumnGroups().Add(field);
        made.SummaryFields().Add(summed);
        return made;
    }

    // Returns groups in specified order, as hosts pass them: pairs of a name and a condition.
    static Variant specifiedGroups(std::initializer_list<std::array<const char16_t*, 2>> groups) {
        const SAFEARRAYBOUND bounds[] = {{2, 0}, {static_cast<ULONG>(groups.size()), 0}};
        Variant array;
        array.vt = VT_ARRAY | VT_BSTR;
        array.array = safeArrayCreate(VT_BSTR, bounds);
        auto* element = static_cast<BSTR*>(array.array->data);
        for (const auto& group : groups) {
            for (const char16_t* text : group) *element++ = Bstr(text).detach();
        }
        return array;
    }

    // Compares the printed figures with the result of `sql`, then those of the report when it is saved,
    // reopened and printed without its database.
    void expectFigures(const std::string& sql) {
        const std::string expected = comparable(sqlRows(sql));
        EXPECT_EQ(comparable(printedRows(report)), expected) << sql;
        const auto saved = reopened(report);
        std::filesystem::rename(database, database + ".away");
        EXPECT_EQ(comparable(printedRows(saved)), expected) << "from saved data: " << sql;
        std::filesystem::rename(database + ".away", database);
    }

    host::Report report = nullptr;

private:
    host::FieldObject placed(host::FieldObject object, const std::string& section) {
        const int others = sectionOf(report, section.c_str()).ReportObjects().Count() - 1;
        return object.Left(others * 1500).Width(1200);
    }

    // Makes rows comparable: words with one blank between them, and numbers rounded to two decimals in the
    // same way as on pages.
    static std::string comparable(Rows rows) {
        std::string text;
        for (std::string& row : rows) {
            std::erase_if(row, [](char c) { return c == ',' || c == '%' || c == '$'; });
            std::ranges::replace(row, '|', ' ');
            std::istringstream words(std::exchange(row, {}));
            for (std::string word; words >> word;) {
                char* end = nullptr;
                const double number = std::strtod(word.c_str(), &end);
                if (*end == 0) word = std::to_string(std::round(number * 100 * (1 + 1e-12)) / 100 + 0.0);
                row += word + ' ';
            }
            if (!row.empty()) text += row + '\n';
        }
        return text;
    }
};

}  // namespace varnock
