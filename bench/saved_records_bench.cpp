// Measures storing a million wide records, sorting them by two texts and fetching them in order, and reading
// the first page's records from a file that contains them all.
#include <benchmark/benchmark.h>

#include <random>

#include "allocation_count.h"
#include "peak_memory.h"
#include "platform/text/numbered_name.h"
#include "support/saving_report.h"
#include "support/temp_folder.h"

namespace varnock {
namespace {

constexpr DWORD recordsOnAPage = 60;

// Sets the sort order before the first record is added, and finishes writing before anyone
// fetches. The records are drawn from 5000 samples with different cities, so a million records
// have about 200 for each pair of sort keys, and the sort meets many equal keys.
CountedPtr<SavingReport> storeRecords(DWORD count) {
    auto document = SavingReport::create(false);
    document->sortBy(document->keysOf({{SavingReport::region, QVSortDirection::ascending},
                                       {SavingReport::city, QVSortDirection::ascending}}));
    std::vector<SavedRow> samples;
    for (DWORD city = 0; city < 5000; ++city)
        samples.push_back(
            {numberedName(u"Region ", city % 12), numberedName(u"Customer ", city), 0, {}, u"A label"});
    // Has its default seed, so every run stores the same records in the same order.
    std::minstd_rand random;
    DSRecordValueBuffer record(document->layout);
    for (DWORD number = 0; number < count; ++number) {
        // Changes the sample in place, which avoids copying its texts for each record. Only the
        // amount differs between records of the same sample.
        SavedRow& row = samples[random() % samples.size()];
        row.amount = number;
        document->put(row, record);
        if (document->records->addRecord(record)) std::abort();
    }
    if (document->records->finishWriting()) std::abort();
    return document;
}

// Fetches positions from 0 in the view's order through one reused buffer. `count` can't exceed the
// number of stored records, because an error aborts.
void fetchInOrder(SavingReport& document, DWORD count) {
    DSRecordValueBuffer record(document.layout);
    for (DWORD position = 0; position < count; ++position) {
        record.forgetRecord();
        if (document.view.readRecord(position, record)) std::abort();
    }
}

void storeSortAndFetch(benchmark::State& state) {
    const auto count = static_cast<DWORD>(state.range(0));
    const std::uint64_t before = allocations;
    // The document is a temporary that lives until the fetching is done, so giving it up is part
    // of the measured time too.
    for (auto _ : state) fetchInOrder(*storeRecords(count), count);
    // This is the peak of the whole process, which never falls. A run with fewer records after a
    // larger one would show the larger one's peak.
    state.counters["peak MiB"] = peakMebibytes();
    state.counters["allocations a record"] =
        static_cast<double>(allocations - before) / count / static_cast<double>(state.iterations());
}
BENCHMARK(storeSortAndFetch)
    ->Arg(100'000)
    ->Arg(1'000'000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->MeasureProcessCPUTime();

// Stores the records before the loop, so that only saving the document is timed.
void saveRecords(benchmark::State& state) {
    const TempFolder folder;
    const auto document = storeRecords(static_cast<DWORD>(state.range(0)));
    for (auto _ : state) {
        if (document->saveDocumentCopy(folder.text("report.rpt"), 0)) std::abort();
    }
    state.counters["file MiB"] =
        static_cast<double>(std::filesystem::file_size(folder.path("report.rpt"))) / (1 << 20);
}
BENCHMARK(saveRecords)->Arg(1'000'000)->Unit(benchmark::kMillisecond)->Iterations(1);

void openAndFetchFirstPage(benchmark::State& state) {
    const TempFolder folder;
    // The reference to the stored document ends with this condition, before the loop opens the
    // file.
    if (storeRecords(static_cast<DWORD>(state.range(0)))->saveDocumentCopy(folder.text("report.rpt"), 0))
        std::abort();
    // Opens the file anew in each iteration, so the time covers opening as well as fetching 60 of
    // its million records.
    for (auto _ : state)
        fetchInOrder(*SavingReport::open(folder.text("report.rpt"), AccessMode::readOnly, false),
                     recordsOnAPage);
}
BENCHMARK(openAndFetchFirstPage)->Arg(1'000'000)->Unit(benchmark::kMillisecond)->Iterations(10);

}  // namespace
}  // namespace varnock
