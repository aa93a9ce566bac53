// Measures writing and reading records of small fields, without compression. A counter shows the memory
// allocations per field.
#include <benchmark/benchmark.h>

#include "allocation_count.h"
#include "foundation/files/memory_files.h"
#include "foundation/records/record_fields.h"

namespace varnock {
namespace {

constexpr std::int64_t recordCount = 100'000;
// Must equal the number of calls in `Place::fields`, because the counters divide by it.
constexpr std::int64_t fieldCount = 10;
constexpr RecordKind placeRecord{.tag = 158, .width = LengthWidth::one};

// The values are small, except that `index` needs more than 15 bits: 40000 is above 32767.
struct Place {
    LONG left = 120;
    LONG top = 240;
    LONG width = 2880;
    LONG height = 220;
    WORD flags = 3;
    bool visible = true;
    DWORD colour = 0xFFFFFF;
    BYTE kind = 4;
    WORD style = 7;
    LONG index = 40000;

    // The order and widths of these calls are the layout of the record. A field that is added here
    // also changes `fieldCount`.
    void fields(RecordFields& record) {
        record.int32(left);
        record.int32(top);
        record.int32(width);
        record.int32(height);
        record.int16(flags);
        record.int16(visible);
        record.int32(colour);
        record.int8(kind);
        record.packed15(style);
        record.packed31(index);
    }
};

// The constructor writes all records, so that reading finds them even when it is the only
// benchmark that runs. Each of the two benchmarks has its own object, made when it is registered,
// so this first writing isn't timed.
class RecordBench : public benchmark::Fixture {
public:
    RecordBench() : stream(std::make_unique<CZMemoryFile>(), TslvStream::reportVersion) {
        stream.setModes({.countedStrings = true, .alwaysVersion = true, .masked = true});
        if (writeAll() || stream.flush()) std::abort();
    }

    // Rewinds first, so that each iteration writes over the same records instead of making the
    // stream longer. The first error ends the pass.
    ErrorNumber writeAll() {
        if (ErrorNumber error = stream.rewind()) return error;
        for (std::int64_t record = 0; record < recordCount; ++record) {
            if (ErrorNumber error = saveRecord(stream, placeRecord, place)) return error;
        }
        return errors::none;
    }
    // Loads every record into the same `place`, so the pass needs no memory for the results.
    ErrorNumber readAll() {
        if (ErrorNumber error = stream.rewind()) return error;
        for (std::int64_t record = 0; record < recordCount; ++record) {
            if (ErrorNumber error = loadRecord(stream, placeRecord, place)) return error;
        }
        return errors::none;
    }

    void run(benchmark::State& state, ErrorNumber (RecordBench::*moveAll)()) {
        // The counter is shared by the whole process. Only the difference counts, which leaves out
        // what the constructor allocated.
        const std::uint64_t before = allocations;
        for ([[maybe_unused]] auto _ : state) {
            // Leaves before the counters are set, so a failed run reports no figures.
            if ((this->*moveAll)()) return state.SkipWithError("The stream failed.");
        }
        // One iteration moves 100,000 records of 10 fields, which is a million items.
        const auto fields = static_cast<double>(state.iterations() * recordCount * fieldCount);
        state.SetItemsProcessed(state.iterations() * recordCount * fieldCount);
        state.counters["allocations_per_field"] = static_cast<double>(allocations - before) / fields;
    }

    TslvStream stream;
    Place place;
};

BENCHMARK_F(RecordBench, WriteSmallFields)(benchmark::State& state) {
    run(state, &RecordBench::writeAll);
}
BENCHMARK_F(RecordBench, ReadSmallFields)(benchmark::State& state) {
    run(state, &RecordBench::readAll);
}

}  // namespace
}  // namespace varnock
