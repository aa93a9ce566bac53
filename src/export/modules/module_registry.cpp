#include "export/modules/module_registry.h"

#include <mutex>
#include <set>

#include "export/export_errors.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/file_finder.h"

namespace varnock {

namespace {

struct ModuleRegistry {
    std::mutex lock;
    ExportModuleLists lists;
};

// Never destroyed: modules can't be called any more while the process ends.
ModuleRegistry& moduleRegistry() {
    static auto* registry = new ModuleRegistry;
    return *registry;
}

// The first file of a name hides later ones.
template <class Module>
void enumerateExportModules(std::initializer_list<TextView> patterns,
                            std::vector<std::shared_ptr<Module>>& modules) {
    std::set<CString> names;
    for (const TextView pattern : patterns) {
        CZFileFinder finder;
        if (finder.initForModules(pattern)) continue;
        for (CString path; finder.next(path);) {
            if (!names.insert(exportModuleName(path)).second) continue;
            if (std::shared_ptr<Module> module = Module::probe(path)) modules.push_back(std::move(module));
        }
    }
    // A search that ends with noMoreFiles hasn't failed.
    clearCurrentError();
}

}  // namespace

ErrorNumber loadExportModuleLists(ExportModuleLists& lists) {
    ModuleRegistry& registry = moduleRegistry();
    const std::lock_guard guard(registry.lock);
    const ErrorNumber error = guarded([&]() -> ErrorNumber {
        if (registry.lists.formats.empty()) {
            ExportModuleLists found;
            enumerateExportModules({u"x7d*.dll"}, found.destinations);
            enumerateExportModules({u"qvxf_*.dll", u"x7f*.dll"}, found.formats);
            if (found.formats.empty() || found.destinations.empty()) return setError(errors::noExportModules);
            registry.lists = std::move(found);
        }
        lists = registry.lists;
        return errors::none;
    });
    return error ? setError(errors::exportModuleListsFailed, error) : error;
}

void unloadExportModules() {
    // The modules end after the lock is given back.
    ExportModuleLists ending;
    const std::lock_guard guard(moduleRegistry().lock);
    std::swap(ending, moduleRegistry().lists);
}

ErrorNumber findModules(TextView formatName, DWORD formatIndex, TextView destinationName,
                        DWORD destinationIndex, ExportModulePair& found) {
    found = {};
    ExportModuleLists lists;
    if (ErrorNumber error = loadExportModuleLists(lists)) {
        return setError(errors::exportModulesNotFound, setError(errors::exportModulesNotListed, error));
    }
    const auto format =
        std::ranges::find(lists.formats, exportModuleName(formatName), &ExportModule::knownName);
    if (format != lists.formats.end()) {
        const auto entries = (*format)->getExports();
        const auto entry = std::ranges::find(entries, formatIndex, &ExportFormat::index);
        if (entry != entries.end()) found = {*format, *entry, nullptr, destinationIndex};
    }
    if (!found.format) return setError(errors::exportModulesNotFound, setError(errors::exportFormatNotFound));

    const auto destination =
        std::ranges::find(lists.destinations, exportModuleName(destinationName), &ExportModule::knownName);
    if (destination != lists.destinations.end()) {
        const auto entries = (*destination)->getExports();
        if (std::ranges::count(entries, destinationIndex, &ExportDestinationModule::Destination::index)) {
            found.destinationModule = *destination;
        }
    }
    return errors::none;
}

}  // namespace varnock
