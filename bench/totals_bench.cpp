// Totals a million records: in many groups, and with summaries that must store all values, such as the
// median.
#include <benchmark/benchmark.h>

#include <random>

#include "allocation_count.h"
#include "peak_memory.h"
#include "platform/text/numbered_name.h"
#include "support/totalled_report.h"

namespace varnock {
namespace {

constexpr DWORD totalledRecords = 1'000'000;

// Totals one record again and again, each time with another amount and one of the cities.
void totalRecords(benchmark::State& state, TotalledReport& run, DWORD cities, bool sorted) {
    for (DWORD city = 0; city < cities; ++city)
        run.addOrder(u"North", numberedName(u"Customer ", city).c_str(), 0);
    run.prepare();
    const FieldSlot& slot = *run.layout->find(run.field(u"Orders.Amount"));
    // Copies the cities' names, because all records below use one buffer, as those of a real source do.
    const FieldSlot& citySlot = *run.layout->find(run.field(u"Orders.City"));
    std::vector<CString> names;
    for (DSRecordValueCache* record : run.view) {
        const void* name = nullptr;
        if (record->getValue(citySlot, name)) std::abort();
        names.emplace_back(textOfValue(name));
    }
    DSRecordValueCache& record = run.records.front();

    const std::uint64_t before = allocations;
    for (auto _ : state) {
        std::minstd_rand random;
        DSTotaller totaller(*run.info, run, sorted);
        for (DWORD number = 0; number < totalledRecords; ++number) {
            const auto amount = static_cast<double>(random() % 10'000'000);
            record.storeValue(slot, &amount);
            record.storeValue(
                citySlot, names[sorted ? number / (totalledRecords / cities) : random() % cities].c_str());
            if (totaller.addRecord(record)) std::abort();
        }
        if (totaller.finish()) std::abort();
    }
    // Includes the memory of the sample records.
    state.counters["peak MiB"] = peakMebibytes();
    state.counters["allocations a record"] =
        static_cast<double>(allocations - before) / totalledRecords / static_cast<double>(state.iterations());
}

void fiveTotalsInManyGroups(benchmark::State& state) {
    TotalledReport run;
    run.addGroup(u"Orders.City");
    for (const QVSummaryType operation : {QVSummaryType::sum, QVSummaryType::average, QVSummaryType::minimum,
                                          QVSummaryType::maximum, QVSummaryType::count}) {
        run.addSummary(0, {.operation = operation});
        run.addSummary(1, {.operation = operation});
    }
    totalRecords(state, run, 100'000, state.range(0) != 0);
}
BENCHMARK(fiveTotalsInManyGroups)->ArgName("sorted")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

void distinctCountAndMedian(benchmark::State& state) {
    TotalledReport run;
    run.addSummary(0, {.operation = QVSummaryType::distinctCount});
    run.addSummary(0, {.operation = QVSummaryType::median});
    totalRecords(state, run, 1, true);
}
BENCHMARK(distinctCountAndMedian)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace varnock
