// Measures fetching records with a cursor, from a SQLite file through selection, sorting and totals.
#include <benchmark/benchmark.h>

#include "allocation_count.h"
#include "database/queries/query_callback.h"
#include "peak_memory.h"
#include "records/source/subreport_data.h"
#include "support/sales_report.h"

namespace varnock {
namespace {

// Reads unsorted rows, with two groups and five totals on each level. Arguments: the number of rows; whether
// the library sorts them instead of SQLite; whether the cursor skips the details.
void groupedWalk(benchmark::State& state) {
    SalesReport sales(static_cast<int>(state.range(0)));
    // Sets a record limit, because only then is SQLite asked to sort.
    if (state.range(1) == 0)
        DBDatabaseDefinition::of(sales.report())
            ->setCallbackObject(new DBQueryCallback({.readLimit = 100'000'000}));
    const SkipLevel skip = state.range(2) != 0 ? SkipLevel(2) : SkipLevel();
    std::vector<const RDFieldDefinition*> totals;
    for (LONG level = 0; level <= 2; ++level) {
        using enum QVSummaryType;
        for (const QVSummaryType operation : {average, maximum, minimum, count}) {
            totals.push_back(
                &sales.show(sales.total(level, u"Orders.Amount", operation), sales.footer(level)));
        }
        totals.push_back(&sales.total(level));
    }
    const RDFieldDefinition* details[] = {&sales.field(u"Orders.Id"), &sales.field(u"Orders.City"),
                                          &sales.field(u"Orders.Amount")};

    const std::uint64_t allocatedBefore = allocations;
    for (auto _ : state) {
        sales.document->discardAllSavedData();
        RecordCursor cursor(sales.run());
        const void* value = nullptr;
        ErrorNumber error = cursor.seek({}, nullptr, skip);
        for (; !error && !cursor.isAtEnd(); error = cursor.next(nullptr, skip)) {
            for (const RDFieldDefinition* field : details)
                cursor.getValue(RecordPlace::current, *field, value).ignore();
            for (std::size_t index = 5 * cursor.endLevel(); cursor.endsGroups() && index < totals.size();
                 ++index) {
                cursor.getValue(RecordPlace::current, *totals[index], value).ignore();
            }
            benchmark::DoNotOptimize(value);
        }
        if (error || sales.run().getSavedRecordCount() != state.range(0))
            return state.SkipWithError(lastErrorChain().c_str());
    }
    const auto records = static_cast<double>(state.iterations() * state.range(0));
    state.counters["allocations/record"] = static_cast<double>(allocations - allocatedBefore) / records;
    state.counters["peak MiB"] = peakMebibytes();
}
BENCHMARK(groupedWalk)
    ->ArgsProduct({{1000000}, {1, 0}, {0, 1}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

// Each record has a subreport, which reads a single record through a link.
void linkedSubreports(benchmark::State& state) {
    SalesReport sales(static_cast<int>(state.range(0)), 0);
    sales.query("CREATE INDEX ById ON Orders (Id);");
    RDSubreportObject& object = sales.addSubreport(sales.details());
    const ReportEditor subreport(static_cast<DataDocument&>(*object.getSubreportDocument()));
    subreport.addTable(sales.folder.text("sales.db"), u"Orders");
    subreport.show(u"Orders.Amount");
    RDPromptingVarFieldDefinition& id = subreport.addParameter(u"Id", ValueType::number);
    subreport.select(u"{Orders.Id} = {?Id}");
    sales.report().subreports().setLink(id, &sales.field(u"Orders.Id"), nullptr, object, -1);

    for (auto _ : state) {
        sales.document->discardAllSavedData();
        RecordCursor cursor(sales.run());
        bool done = true;
        ErrorNumber error = cursor.seek({});
        while (!error && !cursor.isAtEnd()) {
            error = prepareSubreportData(object, sales.parameters().parameters(), cursor, done, true);
            if (!error) error = cursor.next();
        }
        if (error || std::ssize(sales.run().linkedDataSources()) != state.range(0))
            return state.SkipWithError(lastErrorChain().c_str());
    }
    state.counters["peak MiB"] = peakMebibytes();
}
// Runs each size once: a second run would find its memory ready, which halves the time.
BENCHMARK(linkedSubreports)
    ->Arg(2000)
    ->Arg(20000)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
}  // namespace varnock
