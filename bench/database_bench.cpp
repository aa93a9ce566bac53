// Measures reading a million rows of six columns into record buffers, compared with a bare loop over
// libsqlite3: unsorted, with a condition, sorted by two texts, and from PostgreSQL. `grownMiB` is the growth
// of the process's peak memory.
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include "peak_memory.h"
#include "rows/selection/condition_tree.h"
#include "support/database_report.h"

namespace varnock {
namespace {

// Fills a table with the same generated orders in SQLite and in PostgreSQL, and times full passes
// over it. `bareSqlite` steps through a prepared statement and sets the floor, while `intoRecords`
// builds a query, opens a rowset and copies each row into one reused buffer. `queryByKey` times
// the opening of a small query instead. The big tables are made once, on first use and before the
// timed loops, and a failed `check` ends the run with an exception.
constexpr int rowCount = 1'000'000;
// Each row's `a` follows from the one before, so every run gets the same data. The cast to bigint
// leaves room for the product, which can reach about 10^14. The first row, with a = 123456789,
// becomes 'Region 5', 'Customer 1789', quantity 40 and amount 4588.80.
const std::string makeOrders =
    "CREATE TABLE orders (id integer, region varchar(20), customer varchar(40), ordered date, quantity "
    "integer, amount decimal(12,2));"
    "WITH RECURSIVE s(id, a) AS (SELECT 1, CAST(123456789 AS bigint) UNION ALL SELECT id + 1, a * 48271 % "
    "2147483647 FROM s WHERE id < " +
    std::to_string(rowCount) +
    ") INSERT INTO orders SELECT id, 'Region ' || (a % 8), 'Customer ' || (a % 5000), '2024-05-17', a % 50 + "
    "1, a % 999983 / 100.0 FROM s;";

const TempFolder& ordersFolder() {
    static const TempFolder folder;
    // Exists for its side effect: the static runs the SQL on the first call only, after `folder`
    // has been made.
    static const std::string made = runSqlite(folder.path("orders.db"), makeOrders);
    return folder;
}

// Calls that return an error are passed negated, as in `check(!call())`.
void check(bool isGood) {
    if (!isGood) throw std::runtime_error("the benchmark failed: " + lastErrorText());
}

void bareSqlite(benchmark::State& state, const char* statement) {
    sqlite3* database = nullptr;
    sqlite3_stmt* rows = nullptr;
    check(sqlite3_open_v2(ordersFolder().path("orders.db").c_str(), &database, SQLITE_OPEN_READONLY,
                          nullptr) == SQLITE_OK);
    check(sqlite3_prepare_v2(database, statement, -1, &rows, nullptr) == SQLITE_OK);
    for (auto _ : state) {
        while (sqlite3_step(rows) == SQLITE_ROW) {
            for (const int column : {0, 4, 5}) benchmark::DoNotOptimize(sqlite3_column_double(rows, column));
            for (const int column : {1, 2, 3}) benchmark::DoNotOptimize(sqlite3_column_text(rows, column));
        }
        // Rewinds the statement, so that the next iteration reads from the first row again.
        sqlite3_reset(rows);
    }
    sqlite3_finalize(rows);
    sqlite3_close(database);
}

enum class Work { plain, condition, sorted };

void intoRecords(benchmark::State& state, TestDriver driver, Work work) {
    const auto document = DatabaseReport::create();
    if (driver == TestDriver::postgres) {
        static const std::string made = sharedPostgresCluster().run(makeOrders);
        check(!document->addServerTable(u"orders"));
    } else {
        check(!document->addFileTable(ordersFolder().text("orders.db"), u"orders"));
    }
    BoundFields fields;
    // Serves as the running offset of the fields and, after the loop, as the length of the record.
    // The first value starts at byte 8, and each later one starts where the value before it ends.
    DWORD size = 8;
    for (const char16_t* name : {u"id", u"region", u"customer", u"ordered", u"quantity", u"amount"}) {
        fields.push_back(
            {&document->field(CString(u"orders.") + name), static_cast<WORD>(fields.size()), size});
        size += fields.back().field->valueLength();
    }
    SelectionConditionTree selection;
    const double zero = 0;
    // The generated amounts run from 0 to 9999.82, so the condition costs time but drops no row,
    // and the count below still has to equal `rowCount`.
    if (work == Work::condition)
        selection.andCondition(
            FieldRangeSet::between(*fields[5].field, BoundValue(ValueType::number, &zero), {}));

    // Taken after the set-up, to leave its memory out of the growth.
    const double peakBefore = peakMebibytes();
    std::vector<BYTE> record(size);
    for (auto _ : state) {
        QEQueryBuilder query(document->database());
        QEFieldBinding binding(document->database());
        check(!query.prepareQuery() && !query.setSelection(selection));
        for (const BoundField& one : fields) check(!query.addField(*one.field));
        // Fields 1 and 2 are region and customer, the same order as in the bare sorted statement.
        for (const std::size_t key : {1, 2})
            check(work != Work::sorted || !query.addSortField(*fields[key].field, QuerySortOrder::ascending));
        check(!query.openRowset(binding, true, false));
        binding.bind(fields);
        int count = 0;
        for (; !binding.isAtEnd(); ++count)
            check(!binding.readRowValues(fields, record.data(), nullptr) && !binding.moveNext());
        check(count == rowCount);
    }
    state.counters["grownMiB"] = peakMebibytes() - peakBefore;
    releaseSharedQueryEngine();
}

// Opens a query for one key, as a linked subreport does for each group.
void queryByKey(benchmark::State& state) {
    const TempFolder folder;
    runSqlite(folder.path("keys.db"),
              "CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT); INSERT INTO t VALUES (1, 'one');");
    const auto document = DatabaseReport::create();
    check(!document->addFileTable(folder.text("keys.db"), u"t"));
    RDFieldDefinition& name = document->field(u"t.name");
    // Number values are held in hundredths, so 100 means the key 1, the only row in the table. The
    // loop checks that the query finds it.
    const double one = 100;
    SelectionConditionTree selection;
    selection.andCondition(
        FieldRangeSet(document->field(u"t.id"), ConditionKind::equal, {BoundValue(ValueType::number, &one)}));
    for (auto _ : state) {
        QEQueryBuilder query(document->database());
        QEFieldBinding binding(document->database());
        check(!query.prepareQuery() && !query.addField(name) && !query.setSelection(selection));
        check(!query.openRowset(binding, true, false) && !binding.isAtEnd());
    }
}

// One iteration reads a million rows, so three are enough. The work of the PostgreSQL server, a
// process of its own, shows in the real time but not in this process's CPU time.
void threeRuns(benchmark::internal::Benchmark* benchmark) {
    benchmark->Unit(benchmark::kMillisecond)->Iterations(3)->MeasureProcessCPUTime()->UseRealTime();
}

BENCHMARK_CAPTURE(bareSqlite, plain, "SELECT * FROM orders")->Apply(threeRuns);
BENCHMARK_CAPTURE(intoRecords, sqlitePlain, TestDriver::sqlite, Work::plain)->Apply(threeRuns);
BENCHMARK_CAPTURE(intoRecords, sqliteCondition, TestDriver::sqlite, Work::condition)->Apply(threeRuns);
BENCHMARK_CAPTURE(intoRecords, sqliteSorted, TestDriver::sqlite, Work::sorted)->Apply(threeRuns);
// SQLite compares texts by their bytes unless told otherwise, which makes this the floor for
// `sqliteSorted`.
BENCHMARK_CAPTURE(bareSqlite, sortedByBytes, "SELECT * FROM orders ORDER BY region, customer")
    ->Apply(threeRuns);
BENCHMARK(queryByKey)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(intoRecords, postgresCondition, TestDriver::postgres, Work::condition)->Apply(threeRuns);
BENCHMARK_CAPTURE(intoRecords, postgresSorted, TestDriver::postgres, Work::sorted)->Apply(threeRuns);

}  // namespace
}  // namespace varnock
