// The figures that a report must show, as SQLite computes them from the same rows.
#pragma once

#include <sqlite3.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>

#include "reports/design.h"

namespace varnock::reports {

// The values that each field object (`Figure`) shows, from the first page to the last. The key is the
// object's number, counted through all bands.
using Figures = std::map<int, std::vector<std::string>>;

// The key under which `Figures` has the number of records that triggered the alert.
inline constexpr int alertNumber = -1;

// All texts that rows may have, in the order in which reports sort them. A text with a locale is only used
// under that locale, because others sort it elsewhere.
struct Text {
    const char* text;
    const char* locale = nullptr;
};
inline constexpr Text texts[] = {{""},
                                 {"\"so\" & <co>"},
                                 {"10 cm"},
                                 {"9 cm"},
                                 {"مرحبا", "ar-EG"},
                                 {"apple"},
                                 {"Bread, dark"},
                                 {"café"},
                                 {"däné"},
                                 {"KIR"},
                                 {"KİR", "tr-TR"},
                                 {"Żółw"},
                                 {"Ωmega", "en-US"},
                                 {"茶"}};

// Writes `value` with nine digits, so that rounding errors don't matter: 0.1 + 0.2 - 0.3 is 0. Rounds to 13
// digits first, because an error in the last bits could otherwise decide how 14.05978125 is rounded.
inline std::string rounded(double value) {
    char text[32];
    std::snprintf(text, sizeof text, "%.13g", std::abs(value) < 1e-9 ? 0 : value);
    std::snprintf(text, sizeof text, "%.9g", std::atof(text));
    return text;
}

class Answers {
public:
    // Creates the database `file` with the rows of `design`.
    Answers(const std::string& file, const Design& design) : design_(design) {
        sqlite3* opened = nullptr;
        sqlite3_open(file.c_str(), &opened);
        database_.reset(opened);
        sqlite3_create_collation(opened, "report", SQLITE_UTF8, nullptr, &compare);
        sqlite3_create_window_function(opened, "sum", 1, SQLITE_UTF8, nullptr, &addUp<1>, &answerSum,
                                       &answerSum, &addUp<-1>, nullptr);
        run("PRAGMA synchronous = OFF; BEGIN; " + rows(design) + "COMMIT");
        // Gives each record the sort keys of its groups, g1, g2 and so on. Only the table `r` leaves out the
        // records of groups that aren't shown, because the totals of the groups around them include these
        // records.
        std::string records = "SELECT *, '' AS g0 FROM " + source(), order, kept = "1";
        for (int number = 1; const Group& group : design.groups) {
            const std::string pattern = group.isDivided        ? "CASE WHEN $ > 3 THEN 1 ELSE 2 END"
                                        : group.period.empty() ? "$"
                                                               : named(periods, group.period).sql;
            records = fill("SELECT *, $ AS $$ FROM ($)", fill(pattern, sqlOf(group.by)),
                           group.isOriginal ? "key" : "value", number, records);
            if (group.isOriginal)
                records = fill(
                    "SELECT *, sum(isNew$) OVER (PARTITION BY g$ ORDER BY Id) AS value$ FROM (SELECT *, "
                    "key$ IS NOT lag(key$) OVER (PARTITION BY g$ ORDER BY Id) AS isNew$ FROM ($))",
                    number, number - 1, number, number, number, number - 1, number, records);
            const bool isLimited = group.top > 0 && !group.ordered.empty();
            records =
                fill("SELECT *, sum($) OVER (PARTITION BY g$, value$ COLLATE report) AS total$ FROM ($)",
                     group.ordered.empty() ? "0" : sqlOf(group.ordered), number - 1, number, number, records);
            const std::string own = fill("value$ COLLATE report $", number,
                                         descending(group.descends && !group.isDivided && !group.isOriginal));
            records = fill(
                "SELECT *, min(dense_rank() OVER (PARTITION BY g$ ORDER BY total$ $, $), $) AS place$ FROM "
                "($)",
                number - 1, number, descending(group.descends), own, isLimited ? group.top + 1 : 999, number,
                records);
            records = fill("SELECT *, g$ || printf('%03d', place$) AS g$ FROM ($)", number - 1, number,
                           number, records);
            if (isLimited && group.discardsOthers) kept += fill(" AND place$ <= $", number, group.top);
            order += own + ", ";
            ++number;
        }
        if (design.selectsGroups()) {
            records = fill("SELECT *, sum($) OVER (PARTITION BY g$) AS size FROM ($)", sqlOf(design.largest),
                           design.largestIn, records);
            kept += fill(" AND size > $", design.above);
        }
        run("CREATE TEMP TABLE every AS " + records);
        for (const Sorting& sorting : design.sorting)
            order += fill("($) COLLATE report $, ", sqlOf(sorting.by), descending(sorting.descends));
        // Groups outside a top N are shown as one group, so they share a key, and their inner groups with
        // equal values share one, too. The records in these stay in the order of the original groups.
        run(fill(
            "CREATE TEMP TABLE r AS SELECT *, row_number() OVER (ORDER BY g$, $ Id) AS at FROM every WHERE $",
            design.groups.size(), order, kept));
    }

    // Returns SQL that creates and fills the tables in any database.
    static std::string rows(const Design& design) {
        std::string sql =
            R"(CREATE TABLE "Customers" ("CustomerId" INTEGER, "Name" VARCHAR(40), "Region" VARCHAR(40));)"
            R"(CREATE TABLE "Orders" ("Id" INTEGER, "Customer" INTEGER, "Product" VARCHAR(40), "Day" DATE, "Units" INTEGER, )"
            R"("Price" DECIMAL(14,6));)";
        for (int id = 1; const Customer& row : design.customers)
            sql += insert("Customers", id++, literal(row.name), literal(row.region));
        for (int id = 1; const Order& row : design.orders) {
            const std::string order = insert("Orders", id++, literal(row.customer), literal(row.product),
                                             literal(row.day), literal(row.units), literal(row.price));
            sql += row.isTwice ? order + order : order;
        }
        return sql;
    }

    Figures figures() const {
        Figures all;
        design_.forEachBand([&](const std::string& name, const Band& band, int group, int number) {
            const std::string bands = recordOf(name, band, group);
            const auto add = [&](const auto&... query) { all[number++] = run(fill(query...)); };
            for (const Figure& figure : band.figures) {
                if (named(columns, figure.of).sql) {
                    add("SELECT v FROM ($) ORDER BY place", fill(bands, valueOf(figure, group)));
                } else {
                    ++number;
                }
            }
            for (const Subreport& subreport : band.subreports) {
                // Subreports with a condition also have the option `Suppress`, which applies if the formula
                // ends at a null.
                const std::string outside =
                    fill("(SELECT * FROM (" + bands + ") WHERE NOT coalesce($, 1)) AS outside",
                         sqlOf(subreport.link), hidden(subreport));
                const auto inside = [&](const std::string& column) {
                    return fill(
                        "(SELECT row_number() OVER (ORDER BY ($) COLLATE report, Id) AS number, "
                        "$ AS shown, $ AS link FROM Orders)",
                        subreport.by.empty() ? "0" : sqlOf(subreport.by), sqlOf(column),
                        sqlOf(subreport.link));
                };
                for (const Figure& figure : subreport.details)
                    add("SELECT shown FROM $ JOIN $ ON link = outside.v ORDER BY place, number", outside,
                        inside(figure.of));
                for (const Figure& figure : subreport.footer)
                    add("SELECT (SELECT CASE WHEN count(*) > 0 THEN $ END FROM $ WHERE link = outside.v) "
                        "FROM $ ORDER BY place",
                        fill(named(totals, figure.total).sql, "shown"), inside(figure.of), outside);
                if (subreport.addsUp) {
                    add("SELECT sum(sum) OVER (ORDER BY place) FROM (SELECT place, (SELECT "
                        "coalesce(sum(shown), 0) "
                        "FROM $ WHERE link = outside.v) AS sum FROM $) ORDER BY place",
                        inside("Units"), outside);
                } else {
                    ++number;
                }
            }
            for (std::size_t count = band.charts.size(); count > 0; --count)
                add("SELECT 'picture' FROM ($) ORDER BY place", fill(bands, "0"));
            for (const Grid& crossTab : band.crossTabs) {
                std::vector<std::string>& cells = all[number++];
                for (const std::string& place :
                     run(fill("SELECT place FROM ($) ORDER BY place", fill(bands, "0"))))
                    addCells(cells, crossTab,
                             group == 0 ? " FROM every WHERE 1"
                                        : fill(" FROM every WHERE g$ = (SELECT g$ FROM r WHERE at = $)",
                                               group, group, place));
            }
        });
        // Includes records of groups that aren't shown, because alerts are triggered as records are read.
        if (!design_.alert.empty())
            all[alertNumber] =
                run(fill("SELECT count(*) FROM every WHERE $", named(selections, design_.alert).sql));
        return all;
    }

    // Runs `sql` and returns the first column. COLLATE report sorts texts as reports do.
    std::vector<std::string> run(const std::string& sql) const {
        std::vector<std::string> values;
        for (const char* next = sql.c_str(); *next;) {
            sqlite3_stmt* made = nullptr;
            const auto check = [&](int result) {
                if (result != SQLITE_OK && result != SQLITE_DONE)
                    throw std::runtime_error(sqlite3_errmsg(database_.get()) + (" in " + sql));
            };
            check(sqlite3_prepare_v2(database_.get(), next, -1, &made, &next));
            const std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)> statement(made, sqlite3_finalize);
            int result = SQLITE_DONE;
            while (made && (result = sqlite3_step(made)) == SQLITE_ROW) {
                const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(made, 0));
                const int type = sqlite3_column_type(made, 0);
                const bool isNumber = type == SQLITE_INTEGER || type == SQLITE_FLOAT;
                values.push_back(isNumber ? rounded(sqlite3_column_double(made, 0)) : text ? text : "");
            }
            check(result);
        }
        return values;
    }

private:
    static std::string literal(const auto& value) {
        if (!value) return "NULL";
        if constexpr (requires { value->c_str(); }) {
            std::string text = "'";
            for (const char c : *value) text += c == '\'' ? "''" : std::string(1, c);
            return text + "'";
        } else {
            return written(*value);
        }
    }
    static std::string insert(const char* table, int id, const auto&... values) {
        return std::string("INSERT INTO \"") + table + "\" VALUES (" + std::to_string(id) +
               ((", " + values) + ...) + ");";
    }
    // Replaces each $ in `pattern` by the next part, and all remaining ones by the last part.
    static std::string fill(std::string_view pattern, const auto&... parts) {
        const auto textOf = [](const auto& part) {
            if constexpr (std::is_arithmetic_v<std::decay_t<decltype(part)>>)
                return std::to_string(part);
            else
                return std::string(part);
        };
        const std::string texts[] = {textOf(parts)...};
        std::string sql;
        for (std::size_t count = 0; const char c : pattern)
            sql += c == '$' ? texts[std::min(count++, std::size(texts) - 1)] : std::string(1, c);
        return sql;
    }
    static std::string sqlOf(const std::string& column) { return named(columns, column).sql; }
    static std::string descending(bool descends) { return descends ? "DESC" : ""; }

    std::string source() const {
        std::string sql = design_.isDistinct ? "(SELECT DISTINCT * FROM Orders)" : "Orders";
        if (!design_.join.empty())
            sql += fill(" $ JOIN Customers ON Customer = CustomerId", design_.join == "left" ? "LEFT" : "");
        if (!design_.selection.empty()) sql += fill(" WHERE $", named(selections, design_.selection).sql);
        return sql;
    }

    // Returns SQL for the record that each band shows: the first of its group in a header, the last in a
    // footer. If the report has no records, its own bands show an empty one. Callers replace the $ in the
    // result by the expression for the column v.
    static std::string recordOf(const std::string& name, const Band& band, int group) {
        return fill(
            "SELECT * FROM (SELECT *, $(at) AS place FROM (SELECT *, $ AS v FROM $) GROUP BY $) WHERE NOT "
            "coalesce($, 0)",
            name[1] == 'F' ? "max" : "min", "$",
            name[0] == 'R' ? "(SELECT * FROM (SELECT '' AS g0) LEFT JOIN r USING (g0)) AS r" : "r",
            name == "D" ? "at" : "g" + std::to_string(group), hidden(band));
    }
    static std::string hidden(const auto& part) {
        return part.hiddenWhen.empty() ? "0" : named(selections, part.hiddenWhen).sql;
    }
    // Returns SQL for the value of `figure` at any record r.
    std::string valueOf(const Figure& figure, int group) const {
        std::string value = sqlOf(figure.of);
        if (figure.isInText) return fill("'<' || coalesce($, '') || '>'", value);
        if (figure.total.empty()) return value;
        const std::string total = named(totals, figure.total).sql;
        if (!figure.runs.empty()) {
            if (!figure.only.empty())
                value = fill("CASE WHEN $ THEN $ END", named(selections, figure.only).sql, value);
            if (figure.runs == "variable") value = fill("coalesce($, 0)", value);
            return fill("$ OVER (PARTITION BY g$ ORDER BY at)", fill(total, value),
                        figure.anewIn.value_or(0));
        }
        const auto totalIn = [&](int of) {
            return fill("(SELECT $ FROM every AS other WHERE other.g$ = r.g$)", fill(total, value), of);
        };
        const std::string part = totalIn(figure.ofGroup.value_or(group));
        // A total of 0 is 0 percent even of 0, where SQL returns null.
        return figure.shareOf
                   ? fill("CASE $ WHEN 0 THEN 0 ELSE 100.0 * $ / $ END", part, part, totalIn(*figure.shareOf))
                   : part;
    }
    // A row or column of a cross-tab, with the names of its groups. The first SQL condition selects all
    // records, the next one those of the outermost group, and the last one those of the innermost group.
    struct Line {
        std::vector<std::string> names{}, conditions{""};
    };
    // Returns the rows or columns of a cross-tab of `records`, with a total after the lines of each group.
    std::vector<Line> linesOf(const std::vector<std::string>& by, const std::string& records,
                              const Line& outer) const {
        std::vector<Line> lines;
        const std::size_t depth = outer.names.size();
        if (depth < by.size()) {
            const std::string sql = sqlOf(by[depth]), &condition = outer.conditions.back();
            for (const std::string& key : run(fill("SELECT DISTINCT quote($) $ $ ORDER BY $ COLLATE report",
                                                   sql, records, condition, sql))) {
                Line line = outer;
                line.names.push_back(run("SELECT " + key).front());
                line.conditions.push_back(fill("$ AND $ IS $", condition, sql, key));
                std::ranges::copy(linesOf(by, records, line), std::back_inserter(lines));
            }
        }
        lines.push_back(outer);
        if (depth < by.size() || by.empty()) {
            lines.back().names.push_back("Total");
            lines.back().names.resize(std::max<std::size_t>(by.size(), 1));
        }
        return lines;
    }
    // Adds the text of each cell, row by row, after the names of the columns.
    void addCells(std::vector<std::string>& cells, const Grid& crossTab, const std::string& records) const {
        if (crossTab.amounts.empty()) return;
        const std::vector<Line> rows = linesOf(crossTab.rows, records, Line()),
                                across = linesOf(crossTab.across, records, Line());
        for (std::size_t level = 0; level < across.front().names.size(); ++level) {
            cells.insert(cells.end(), rows.front().names.size(), "");
            for (const Line& column : across) cells.push_back(column.names[level]);
        }
        for (const Line& row : rows) {
            for (const Amount& amount : crossTab.amounts) {
                cells.insert(cells.end(), row.names.begin(), row.names.end());
                for (const Line& column : across)
                    cells.push_back(run("SELECT " + cell(amount, records, row, column)).front());
            }
        }
    }
    static std::string cell(const Amount& amount, const std::string& records, const Line& row,
                            const Line& column) {
        const Total& kind = named(totals, amount.total);
        const auto valueIn = [&](std::size_t groups, const std::string& value) {
            return fill("(SELECT CASE WHEN count(*) > 0 THEN $ ELSE $ END $ $ $)", value,
                        amount.shareOf ? "0" : kind.ofNothing, records, row.conditions[groups],
                        column.conditions.back());
        };
        const std::size_t depth = row.conditions.size() - 1;
        const std::string total = fill(kind.sql, sqlOf(amount.of));
        if (!amount.shareOf) return valueIn(depth, total);
        const auto whole = static_cast<std::size_t>(*amount.shareOf);
        const std::string share =
            whole > depth ? "100" : fill("coalesce(100.0 * $ / $, 0)", total, valueIn(whole, total));
        // Percentages of counts are whole numbers.
        const bool isWhole = amount.total == "count" || amount.total == "distinct";
        return valueIn(depth, fill("CASE WHEN $ IS NOT NULL THEN CAST($ AS $) END", total, share,
                                   isWhole ? "INTEGER" : "REAL"));
    }
    // An exact sum of decimals, because SQLite's own sum of 1.1 + 2.2 - 3.3 isn't 0.
    struct Sum {
        std::int64_t count, millionths;
    };
    template <int sign>
    static void addUp(sqlite3_context* context, int, sqlite3_value** value) {
        if (sqlite3_value_type(*value) == SQLITE_NULL) return;
        auto* const sum = static_cast<Sum*>(sqlite3_aggregate_context(context, sizeof(Sum)));
        sum->count += sign;
        sum->millionths += sign * std::llround(sqlite3_value_double(*value) * 1e6);
    }
    static void answerSum(sqlite3_context* context) {
        const auto* const sum = static_cast<const Sum*>(sqlite3_aggregate_context(context, 0));
        if (sum && sum->count > 0) sqlite3_result_double(context, static_cast<double>(sum->millionths) / 1e6);
    }
    static int compare(void*, int leftSize, const void* left, int rightSize, const void* right) {
        const std::string_view first(static_cast<const char*>(left), static_cast<std::size_t>(leftSize));
        const std::string_view second(static_cast<const char*>(right), static_cast<std::size_t>(rightSize));
        // Looks for the first text that begins with `text`, because the column "Initial" has only first
        // characters.
        const auto place = [](std::string_view text) {
            return std::ranges::find_if(
                       texts,
                       [&](const Text& whole) { return std::string_view(whole.text).starts_with(text); }) -
                   texts;
        };
        const auto difference = place(first) - place(second);
        return difference != 0 ? static_cast<int>(difference) : first.compare(second);
    }

    const Design& design_;
    std::unique_ptr<sqlite3, int (*)(sqlite3*)> database_{nullptr, sqlite3_close};
};

}  // namespace varnock::reports
