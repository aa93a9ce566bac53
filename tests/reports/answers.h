// What a report must show, as SQL has it.
#pragma once

#include <sqlite3.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>

#include "reports/design.h"

namespace varnock::reports {

// What each figure shows, from the first page to the last. Figures are counted through all bands.
using Figures = std::map<int, std::vector<std::string>>;

// In the place of a figure, how many records have fired the alert.
inline constexpr int alertNumber = -1;

// All texts that rows may have, in the order of reports, and the locale without which some come elsewhere.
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

// As 0.1 + 0.2 is 0.3.
inline std::string rounded(double value) {
    char text[32];
    std::snprintf(text, sizeof text, "%.9g", value == 0 ? 0 : value);
    return text;
}

class Answers {
public:
    // The file is a new one, and gets the rows.
    Answers(const std::string& file, const Design& design) : design_(design) {
        sqlite3* opened = nullptr;
        sqlite3_open(file.c_str(), &opened);
        database_.reset(opened);
        sqlite3_create_collation(opened, "report", SQLITE_UTF8, nullptr, &compare);
        run("PRAGMA synchronous = OFF; BEGIN; " + rows(design) + "COMMIT");
        // Groups that aren't shown count in the totals around them: those are made of `every`.
        // Each record with its place in the report, and in k1, k2 and so on the places of its groups in the
        // outer ones.
        std::string records = "SELECT * FROM " + source(), keys, inGroups, kept = "1";
        for (int number = 1; const Group& group : design.groups) {
            const std::string suffix = std::to_string(number++), value = "value" + suffix,
                              total = "total" + suffix;
            const std::string pattern = group.isDivided        ? "CASE WHEN $ > 3 THEN 1 ELSE 2 END"
                                        : group.period.empty() ? "$"
                                                               : named(periods, group.period).sql;
            const std::string partition = " OVER (PARTITION BY " + keys;
            records = "SELECT *, " + fill(pattern, sqlOf(group.by)) + " COLLATE report AS " + value +
                      " FROM (" + records + ")";
            const std::string ownOrder =
                value + " COLLATE report" + descending(group.descends && !group.isDivided);
            std::string wanted = ownOrder;
            if (!group.ordered.empty()) {
                records = "SELECT *, sum(" + sqlOf(group.ordered) + ")" + partition + value + ") AS " +
                          total + " FROM (" + records + ")";
                wanted = total + descending(group.descends) + ", " + ownOrder;
            }
            std::string place = "dense_rank()" + partition + "1 ORDER BY " + wanted + ")";
            const bool isLimited = group.top > 0 && !group.ordered.empty();
            if (isLimited) place = "min(" + place + ", " + std::to_string(group.top + 1) + ")";
            records = "SELECT *, " + place + " AS k" + suffix + " FROM (" + records + ")";
            if (isLimited && group.discardsOthers)
                kept += " AND k" + suffix + " <= " + std::to_string(group.top);
            keys += "k" + suffix + ", ";
            inGroups += ownOrder + ", ";
        }
        if (!design.largest.empty() && !design.groups.empty()) {
            records = "SELECT *, sum(" + sqlOf(design.largest) + ") OVER (PARTITION BY k1) AS size FROM (" +
                      records + ")";
            kept += " AND size > 5";
        }
        run("CREATE TEMP TABLE every AS " + records);
        // Groups that are shown as one stay in their order, but their inner groups are one as well.
        std::string order = keys + inGroups;
        for (const Sorting& sorting : design.sorting)
            order += "(" + sqlOf(sorting.by) + ") COLLATE report" + descending(sorting.descends) + ", ";
        run("CREATE TEMP TABLE r AS SELECT *, row_number() OVER (ORDER BY " + order +
            "Id) AS at FROM every WHERE " + kept);
    }

    // For any database.
    static std::string rows(const Design& design) {
        std::string sql =
            R"(CREATE TABLE "Customers" ("CustomerId" INTEGER, "Name" VARCHAR(40), "Region" VARCHAR(40));)"
            R"(CREATE TABLE "Orders" ("Id" INTEGER, "Customer" INTEGER, "Product" VARCHAR(40), "Day" DATE, "Units" INTEGER, )"
            R"("Price" DECIMAL(8,2));)";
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
            for (const Figure& figure : band.figures) {
                const int place = number++;
                if (!named(columns, figure.of).sql) continue;
                all[place] = run((figure.total.empty() ? "SELECT v FROM ("
                                                       : "SELECT CASE WHEN place > 0 THEN v END FROM (") +
                                 fill(bands, valueOf(figure, group)) + ") ORDER BY place");
            }
            for (const Subreport& subreport : band.subreports) {
                const int end = number + static_cast<int>(subreport.size());
                const std::string outside = "(" + fill(bands, sqlOf(subreport.link)) + ") AS outside ";
                const auto inside = [&](const Figure& figure) {
                    const std::string order =
                        subreport.by.empty()
                            ? "Id"
                            : "row_number() OVER (ORDER BY (" + sqlOf(subreport.by) + ") COLLATE report, Id)";
                    return "(SELECT " + order + " AS number, " + sqlOf(figure.of) + " AS shown, " +
                           sqlOf(subreport.link) + " AS link FROM Orders)";
                };
                for (const Figure& figure : subreport.details)
                    all[number++] = run("SELECT shown FROM " + outside + "JOIN " + inside(figure) +
                                        " ON link = outside.v ORDER BY place, number");
                for (const Figure& figure : subreport.footer)
                    all[number++] = run("SELECT (SELECT CASE WHEN count(*) > 0 THEN " +
                                        totalOf(figure, "shown") + " END FROM " + inside(figure) +
                                        " WHERE link = outside.v) FROM " + outside + "ORDER BY place");
                if (subreport.addsUp)
                    all[end - 1] =
                        run("SELECT sum(sum) OVER (ORDER BY place) FROM (SELECT place, "
                            "(SELECT coalesce(sum(shown), 0) FROM " +
                            inside({.of = "Units"}) + " WHERE link = outside.v) AS sum FROM " + outside +
                            ") ORDER BY place");
                number = end;
            }
            for ([[maybe_unused]] const Grid& chart : band.charts)
                all[number++] = run("SELECT 'picture' FROM (" + fill(bands, "0") + ") ORDER BY place");
            for (const Grid& crossTab : band.crossTabs) {
                std::vector<std::string>& cells = all[number++];
                for (const std::string& place :
                     run("SELECT coalesce(place, 0) FROM (" + fill(bands, "0") + ") ORDER BY place"))
                    addCells(cells, crossTab,
                             sameGroup(group, "(SELECT ", " FROM r WHERE at = " + place + ")"));
            }
        });
        // Records fire it as they are read.
        if (!design_.alert.empty())
            all[alertNumber] =
                run("SELECT count(*) FROM every WHERE " + std::string(named(selections, design_.alert).sql));
        return all;
    }

    // The first column, with the report's order of texts as COLLATE report.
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
    // The expression in the place of each $.
    static std::string fill(const std::string& pattern, const std::string& expression) {
        std::string sql;
        for (const char c : pattern) sql += c == '$' ? "(" + expression + ")" : std::string(1, c);
        return sql;
    }
    static std::string sqlOf(const std::string& column) { return named(columns, column).sql; }

    std::string source() const {
        std::string sql = design_.isDistinct ? "(SELECT DISTINCT * FROM Orders)" : "Orders";
        if (!design_.join.empty())
            sql += (design_.join == "left" ? " LEFT" : "") +
                   std::string(" JOIN Customers ON Customer = CustomerId");
        if (!design_.selection.empty())
            sql += std::string(" WHERE ") + named(selections, design_.selection).sql;
        return sql;
    }
    static std::string descending(bool descends) { return descends ? " DESC" : ""; }
    static std::string keysOf(int groups) {
        std::string sql = "1";
        for (int number = 1; number <= groups; ++number) sql += ", k" + std::to_string(number);
        return sql;
    }

    // The record that each band shows, with the value v, which is still open. A header has its first one, a
    // footer the last.
    static std::string recordOf(const std::string& name, const Band& band, int group) {
        std::string sql = "SELECT *, " + std::string(name[1] == 'F' ? "max" : "min") +
                          "(at) AS place FROM (SELECT *, $ AS v FROM r)";
        if (name == "D") sql += " GROUP BY at";
        if (group > 0) sql += " GROUP BY " + keysOf(group).substr(3);
        if (band.hiddenWhen.empty()) return sql;
        return "SELECT * FROM (" + sql + ") WHERE NOT coalesce(" + named(selections, band.hiddenWhen).sql +
               ", 0)";
    }
    // For any record r.
    std::string valueOf(const Figure& figure, int group) const {
        std::string value = sqlOf(figure.of);
        if (figure.isInText) return "'<' || coalesce(" + value + ", '') || '>'";
        if (figure.total.empty()) return value;
        if (!figure.runs.empty()) {
            if (!figure.only.empty())
                value = "CASE WHEN " + std::string(named(selections, figure.only).sql) + " THEN " + value +
                        " END";
            if (figure.runs == "variable") value = "coalesce(" + value + ", 0)";
            return totalOf(figure, value) + " OVER (PARTITION BY " + keysOf(figure.anewIn.value_or(0)) +
                   " ORDER BY at)";
        }
        const auto totalIn = [&](int of) {
            return "(SELECT " + totalOf(figure, value) + " FROM every AS other WHERE " +
                   sameGroup(of, "r.", "") + ")";
        };
        const std::string total = totalIn(figure.ofGroup.value_or(group));
        if (!figure.shareOf) return total;
        // Nothing is no part of nothing.
        return "CASE " + total + " WHEN 0 THEN 0 ELSE 100.0 * " + total + " / " + totalIn(*figure.shareOf) +
               " END";
    }
    // For a record `other`, and one whose keys are found between the two texts.
    static std::string sameGroup(int groups, const std::string& before, const std::string& after) {
        std::string sql = "1";
        for (int number = 1; number <= groups; ++number) {
            const std::string key = "k" + std::to_string(number);
            sql += " AND other." + key + " IS " + before + key + after;
        }
        return sql;
    }
    // A row or column of a cross-tab: the names of its groups, and the conditions of all records, of those in
    // its outermost group and so on.
    struct Line {
        std::vector<std::string> names{}, conditions{""};
    };
    // Among some records, with a total behind the lines of each group.
    std::vector<Line> linesOf(const std::vector<std::string>& by, const std::string& records,
                              const Line& outer) const {
        std::vector<Line> lines;
        const std::size_t depth = outer.names.size();
        if (depth < by.size()) {
            const std::string sql = sqlOf(by[depth]), &condition = outer.conditions.back();
            for (const std::string& key : run("SELECT DISTINCT quote(" + sql + ")" + records + condition +
                                              " ORDER BY " + sql + " COLLATE report")) {
                Line line = outer;
                line.names.push_back(run("SELECT " + key).front());
                line.conditions.push_back(condition + " AND " + sql + " IS " + key);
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
    // Line after line, below the names of the columns.
    void addCells(std::vector<std::string>& cells, const Grid& crossTab, const std::string& where) const {
        const std::string records = " FROM every AS other WHERE " + where;
        if (crossTab.amounts.empty() || run("SELECT 1" + records).empty()) return;
        const std::vector<Line> rows = linesOf(crossTab.rows, records, Line()),
                                across = linesOf(crossTab.across, records, Line());
        for (std::size_t level = 0; level < across.front().names.size(); ++level) {
            cells.insert(cells.end(), rows.front().names.size(), "");
            for (const Line& column : across) cells.push_back(column.names[level]);
        }
        for (const Line& row : rows) {
            for (const Amount& amount : crossTab.amounts) {
                cells.insert(cells.end(), row.names.begin(), row.names.end());
                for (const Line& column : across) {
                    const auto valueIn = [&](std::size_t groups, const std::string& value) {
                        return "(SELECT CASE WHEN count(*) > 0 THEN " + value + " ELSE 0 END" + records +
                               row.conditions[groups] + column.conditions.back() + ")";
                    };
                    const std::size_t depth = row.conditions.size() - 1,
                                      whole = static_cast<std::size_t>(amount.shareOf.value_or(0));
                    std::string value = fill(named(totals, amount.total).sql, sqlOf(amount.of));
                    if (amount.shareOf)
                        value = "CASE WHEN " + value + " IS NOT NULL THEN " +
                                (whole > depth
                                     ? "100"
                                     : "coalesce(100.0 * " + value + " / " + valueIn(whole, value) + ", 0)") +
                                " END";
                    // Those of whole numbers are whole.
                    if (amount.shareOf && (amount.total == "count" || amount.total == "distinct"))
                        value = "CAST(" + value + " AS INTEGER)";
                    cells.push_back(run("SELECT " + valueIn(depth, value)).front());
                }
            }
        }
    }
    static std::string totalOf(const Figure& figure, const std::string& value) {
        return fill(named(totals, figure.total).sql, value);
    }
    static int compare(void*, int leftSize, const void* left, int rightSize, const void* right) {
        const std::string_view first(static_cast<const char*>(left), static_cast<std::size_t>(leftSize));
        const std::string_view second(static_cast<const char*>(right), static_cast<std::size_t>(rightSize));
        // Or of the text that begins so.
        const auto place = [](std::string_view text) {
            return std::ranges::find_if(
                       texts,
                       [&](const Text& whole) { return std::string_view(whole.text).starts_with(text); }) -
                   texts;
        };
        const auto difference = place(first) - place(second);
        return difference != 0 ? static_cast<int>(difference) : first.compare(second);
    }

    struct Close {
        void operator()(sqlite3* database) const { sqlite3_close(database); }
    };
    const Design& design_;
    std::unique_ptr<sqlite3, Close> database_;
};

}  // namespace varnock::reports
