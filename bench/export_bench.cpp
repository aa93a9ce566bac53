// Measures exports from a database to a file, compared with the time that the database needs to return its
// rows in the order of the groups.
#include <benchmark/benchmark.h>

#include <chrono>

#include "allocation_count.h"
#include "export/request/export_request.h"
#include "peak_memory.h"
#include "support/outside_readers.h"
#include "support/paged_report.h"

namespace varnock {
namespace {

template <class Work>
double secondsOf(Work work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Exports five fields of each order, in two levels of groups with sums. Arguments: the number of rows; the
// format's type.
void exportOfAListing(benchmark::State& state) {
    PagedSales sales(static_cast<int>(state.range(0)), 2);
    LONG left = 0;
    for (const char16_t* name :
         {u"Orders.Id", u"Orders.Region", u"Orders.City", u"Orders.Day", u"Orders.Amount"}) {
        sales.addField(sales.field(name), sales.details(), {left, 0, left + 1800, 250});
        left += 2000;
    }
    for (LONG level = 0; level <= 2; ++level)
        sales.addField(sales.total(level), sales.footer(level), {0, 0, 1800, 250});
    const TempFolder& folder = sales.data().folder;
    const double floor = secondsOf([&] {
        runShell("sqlite3 " + folder.path("sales.db") +
                 " 'SELECT * FROM Orders ORDER BY Region, City' >/dev/null");
    });

    ExportRequest request(*sales.data().document);
    ExportOptionValues& options = request.getExportOptionValues();
    options.formatType = ExportFormatType{static_cast<LONG>(state.range(1))};
    options.destinationType = ExportDestinationType::diskFile;
    options.diskFileName = folder.text("out");
    for (auto _ : state) {
        const double reading = secondsOf([&] { request.refreshData({}, true); });
        const double peakBefore = peakMebibytes();
        const std::uint64_t allocatedBefore = allocations;
        const double writing = secondsOf([&] { request.exportReport(Variant(false), {}); });
        if (request.status() != PrintingProgress::completed)
            return state.SkipWithError(lastErrorChain().c_str());
        state.counters["floor s"] = floor;
        state.counters["reading s"] = reading;
        state.counters["writing s"] = writing;
        state.counters["times the floor"] = (reading + writing) / floor;
        state.counters["allocations/row"] =
            static_cast<double>(allocations - allocatedBefore) / static_cast<double>(state.range(0));
        state.counters["more peak MiB"] = peakMebibytes() - peakBefore;
    }
}
BENCHMARK(exportOfAListing)
    ->ArgsProduct({{1000000}, {5, 31, 36}})
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
}  // namespace varnock
