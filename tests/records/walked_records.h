// Functions that print what a cursor shows like the sqlite3 program, so that tests can compare both.
#pragma once

#include "database/queries/query_callback.h"
#include "rows/values/field_values.h"
#include "support/sales_report.h"

namespace varnock {

// Chooses whether the library or the database sorts. The database only sorts if there is a limit, so it gets
// one that is never reached.
inline void chooseWhoSorts(const ReportEditor& editor, bool sortsLocally) {
    DBDatabaseDefinition::of(editor.report())
        ->setCallbackObject(new DBQueryCallback({.readLimit = sortsLocally ? 0u : 1'000'000u}));
}

using ShownFields = std::vector<const RDFieldDefinition*>;

inline std::string shownValue(RecordCursor& cursor, const RDFieldDefinition& field,
                              RecordPlace place = RecordPlace::current) {
    const void* value = nullptr;
    if (cursor.getValue(place, field, value)) return "error " + lastErrorChain();
    if (!value) return {};
    if (isStringOrMemoValueType(field.recordValueType())) return toUtf8(textOfValue(value));
    char number[32];
    std::snprintf(number, sizeof number, "%.2f", fieldValueToDouble(field.recordValueType(), value) / 100);
    return number;
}

// Returns SQL that prints a number as `shownValue` does.
inline std::string money(const std::string& expression) {
    return "CASE WHEN (" + expression + ") IS NOT NULL THEN printf('%.2f', " + expression + ") END";
}

inline std::string shownRow(RecordCursor& cursor, const ShownFields& fields) {
    std::string row;
    for (const RDFieldDefinition* field : fields) row += shownValue(cursor, *field) + '|';
    row.back() = '\n';
    return row;
}

// Returns marks such as "<1 >2", if the groups from level 1 on begin with the record, and those from level 2
// on end with it.
inline std::string shownMarks(const RecordCursor& cursor) {
    return (cursor.startsGroups() ? "<" + std::to_string(cursor.startLevel()) : "") + " " +
           (cursor.endsGroups() ? ">" + std::to_string(cursor.endLevel()) : "");
}

// Returns the rows of all records for which `shows` is true.
inline std::string walk(DSDataSourceBase& source, const ShownFields& fields,
                        const std::function<bool(RecordCursor&)>& shows = {}, SkipLevel skip = {}) {
    RecordCursor cursor(source);
    std::string rows;
    ErrorNumber error = cursor.seekAndRestore({}, nullptr, nullptr, skip);
    if (!error) error = cursor.startRunningTotals();
    for (; !error && !cursor.isAtEnd(); error = cursor.next(nullptr, skip)) {
        if (!shows || shows(cursor)) rows += shownRow(cursor, fields);
    }
    return error ? rows + "error " + lastErrorChain() : rows;
}

inline auto lastOfGroups(WORD level) {
    return [level](RecordCursor& cursor) { return cursor.endsGroups() && cursor.endLevel() <= level; };
}

// Whether both texts have the same rows. A failure prints only the part from the first difference on.
inline testing::AssertionResult sameRows(const std::string& got, const std::string& expected) {
    if (got == expected)
        return expected.empty() ? testing::AssertionFailure() << "no rows at all"
                                : testing::AssertionSuccess();
    const auto at = static_cast<std::size_t>(std::ranges::mismatch(got, expected).in1 - got.begin());
    const std::size_t line = at == 0 ? 0 : got.rfind('\n', at - 1) + 1;
    return testing::AssertionFailure()
           << "from row " << std::count(got.begin(), got.begin() + line, '\n') << "\n"
           << got.substr(line, 200) << "\nin place of\n"
           << expected.substr(line, 200);
}

// Returns the fields that most tests compare: each order with the totals of its groups.
inline ShownFields ordersWithTotals(const ReportEditor& sales) {
    return {&sales.field(u"Orders.Id"),
            &sales.field(u"Orders.Region"),
            &sales.field(u"Orders.City"),
            &sales.total(2),
            &sales.total(1),
            &sales.total(0)};
}

inline std::string ordersWithTotalsQuery(const std::string& where = "1",
                                         const std::string& order = "Region, City, Id") {
    return "SELECT " + money("Id") + ", Region, City, " +
           money("sum(Amount) OVER (PARTITION BY Region, City)") + ", " +
           money("sum(Amount) OVER (PARTITION BY Region)") + ", " + money("sum(Amount) OVER ()") +
           " FROM Orders WHERE " + where + " ORDER BY " + order + ";";
}

}  // namespace varnock
