// Measures building, saving and loading large reports, and finding their objects by name.
#include <benchmark/benchmark.h>

#include "foundation/text/number_text.h"
#include "model/areas/guideline.h"
#include "model/objects/drawing_object.h"
#include "support/stored_report.h"

namespace varnock {
namespace {

// Returns a report with this number of objects, a hundred in each section.
CountedPtr<StoredReport> build(std::int64_t objects) {
    auto document = StoredReport::create();
    RDReportDefinition& report = document->report();
    RDDetailArea& details = *report.getDetailArea();
    for (std::int64_t i = 0; i < objects / 100; ++i) {
        report.addSection(
            details.createSection(true, static_cast<WORD>(details.headerArea().sections().size())));
        RDSection& section = *details.headerArea().sections().back();
        for (LONG y = 0; y < 100; ++y) {
            const DrawingShape line{.start = {0, y * 20}, .endSection = &section, .end = {900, y * 20}};
            report.insertObject(std::make_unique<RDLineObject>(&section, line), section,
                                {0, y * 20, 900, y * 20});
        }
    }
    return document;
}

void buildReport(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(build(state.range(0)));
    state.SetComplexityN(state.range(0));
}
BENCHMARK(buildReport)->Unit(benchmark::kMillisecond)->Arg(5000)->Arg(20000)->Complexity(benchmark::oN);

void saveReport(benchmark::State& state) {
    const auto document = build(state.range(0));
    for (auto _ : state) benchmark::DoNotOptimize(document->saved());
    state.SetComplexityN(state.range(0));
}
BENCHMARK(saveReport)->Unit(benchmark::kMillisecond)->Arg(5000)->Arg(20000)->Complexity(benchmark::oN);

void loadReport(benchmark::State& state) {
    const auto bytes = build(state.range(0))->saved();
    for (auto _ : state) benchmark::DoNotOptimize(StoredReport::loaded(bytes));
    state.SetComplexityN(state.range(0));
}
BENCHMARK(loadReport)->Unit(benchmark::kMillisecond)->Arg(5000)->Arg(20000)->Complexity(benchmark::oN);

// Saves a report that has all objects in one section and on one guideline. Reuses the memory of the previous
// save, because a growing file would spend most of the time on new pages of memory.
void saveConnections(benchmark::State& state) {
    const auto document = StoredReport::create();
    RDReportDefinition& report = document->report();
    RDSection& section = *report.getSection(AreaPairKind::details, 0, 0, true);
    RDVerticalGuideline& guideline = *report.addVerticalGuideline(0, -1);
    for (std::int64_t i = 0; i < state.range(0); ++i) {
        const DrawingShape line{.start = {0, 20}, .endSection = &section, .end = {900, 20}};
        auto object = std::make_unique<RDLineObject>(&section, line);
        object->connectToGuidelineIfAligned(guideline);
        report.insertObject(std::move(object), section, {0, 20, 900, 20});
    }
    std::vector<BYTE> memory = document->saved();
    for (auto _ : state) {
        auto file = std::make_unique<CZMemoryFile>();
        file->attach(std::move(memory), 1024);
        TslvStream stream(std::move(file), TslvStream::reportVersion);
        EXPECT_EQ(report.save(stream), errors::none);
        std::unique_ptr<CZFileBase> written;
        EXPECT_EQ(stream.detachFile(written), errors::none);
        memory = static_cast<CZMemoryFile&>(*written).detach();
    }
    state.SetComplexityN(state.range(0));
}
BENCHMARK(saveConnections)->Unit(benchmark::kMillisecond)->Arg(5000)->Arg(20000)->Complexity(benchmark::oN);

void findByName(benchmark::State& state) {
    const auto document = build(state.range(0));
    const CString name = document->report().sections()[20]->objects()[50]->getName();
    document->report().forEachObject([](RDReportObject& object) { object.getName(); });
    for (auto _ : state) benchmark::DoNotOptimize(document->findNamedObject(name));
}
BENCHMARK(findByName)->Arg(5000)->Arg(20000);

// Assigns the names that the parts of the report have in formatted output.
void nameForOutput(benchmark::State& state) {
    const auto document = build(state.range(0));
    for (auto _ : state) {
        document->report().clearNames();
        document->report().assignDefaultNames();
    }
}
BENCHMARK(nameForOutput)->Unit(benchmark::kMillisecond)->Arg(5000)->Arg(20000);

}  // namespace
}  // namespace varnock
