#include "charts/engine/engine_loader.h"

#include <array>

#include "charts/engine/engine_functions.h"
#include "foundation/files/file_finder.h"
#include "foundation/threads/conditional_lock.h"
#include "platform/modules/loader.h"

namespace varnock {
namespace {

enum ChartEntry {
#define CHART_FUNCTION(Result, name, fallback, parameters, arguments) entryOf##name,
#define CHART_DIALOG_FUNCTION(...)
#include "charts/engine/engine_functions.inc"
#undef CHART_FUNCTION
#undef CHART_DIALOG_FUNCTION
    entryOfGetRamFileName,
    chartEntryCount
};

struct ChartEngineLoader {
    CCriticalSection lock;
    bool wasSought = false;
    LoadedModule module;
    std::array<void*, chartEntryCount> entries{};
};

// Never destroyed, because documents that hosts leave open free their graphs while the process exits.
ChartEngineLoader& chartEngine() {
    static auto& loader = *new ChartEngineLoader;
    return loader;
}

void* resolveChartEntry(ChartEntry entry, const char* name) {
    ChartEngineLoader& engine = chartEngine();
    if (!engine.entries[entry] && engine.module) engine.entries[entry] = engine.module.symbol(name);
    return engine.entries[entry];
}

// Returns the result of `call` with the engine's function, or that of `fallback` if the function is missing
// or fails.
template <class Function>
auto forwardToEngine(ChartEntry entry, const char* name, auto call, auto fallback) {
    CZConditionalLock lock(chartEngine().lock);
    try {
        if (void* function = resolveChartEntry(entry, name))
            return call(reinterpret_cast<Function*>(function));
    } catch (const std::bad_alloc&) {
        // Passes on a lack of memory: the next attempt may succeed, but the fallback could show or save an
        // incomplete chart.
        throw;
    } catch (...) {
        // Ignores all other failures of the engine, because they concern one chart and not the report.
    }
    return fallback();
}

}  // namespace

bool loadChartEngine() {
    ChartEngineLoader& engine = chartEngine();
    CZConditionalLock lock(engine.lock);
    if (engine.wasSought) return bool(engine.module);

    CZFileFinder finder;
    if (finder.initForModules(u"hbcsdk80.dll")) return false;
    for (CString path; !engine.module && finder.next(path);) engine.module = LoadedModule(path);
    engine.wasSought = true;
    if (!engine.module) return false;
    chart::InitTDGLIB();
    return true;
}

void unloadChartEngine() {
    ChartEngineLoader& engine = chartEngine();
    CZConditionalLock lock(engine.lock);
    chart::FiniTDGLIB();
    engine.entries.fill(nullptr);
    engine.module.free();
    engine.wasSought = false;
}

void GetRamFileName(chart::RamFile* file, CString& name) {
    forwardToEngine<const char16_t*(chart::RamFile*)>(
        entryOfGetRamFileName, "GetRamFileName", [&](auto function) { name = function(file); }, [] {});
}

namespace chart {

#define CHART_FUNCTION(Result, name, fallback, parameters, arguments)                \
    Result name parameters {                                                         \
        return forwardToEngine<decltype(name)>(                                      \
            entryOf##name, #name, [&](auto function) { return function arguments; }, \
            [] { return std::type_identity_t<Result>(fallback); });                  \
    }
#define CHART_DIALOG_FUNCTION(Result, name, fallback, parameters) \
    Result name parameters {                                      \
        return Result(fallback);                                  \
    }
#include "charts/engine/engine_functions.inc"
#undef CHART_FUNCTION
#undef CHART_DIALOG_FUNCTION

}  // namespace chart
}  // namespace varnock
