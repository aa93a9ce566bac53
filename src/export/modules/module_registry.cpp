#include "export/modules/module_registry.h"

#include <algorithm>
#include <mutex>
#include <optional>

#include "export/export_errors.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/file_finder.h"

namespace varnock {

namespace {

// The files of one kind of module. Each is opened on first use.
template <class Module>
class ModuleFiles {
public:
    bool empty() const noexcept { return files_.empty(); }
    void find(std::initializer_list<TextView> patterns) {
        for (const TextView pattern : patterns) {
            CZFileFinder finder;
            if (finder.initForModules(pattern)) continue;
            for (CString path; finder.next(path);) {
                const CString name = exportModuleName(path);
                // Ignores later files of the same name.
                if (std::ranges::count(files_, name, &File::name) == 0) files_.push_back({name, path, {}});
            }
        }
        // Clears the error noMoreFiles, with which a successful search ends.
        clearCurrentError();
    }
    // Returns null if there is no such file, or if it isn't a module.
    std::shared_ptr<Module> get(const CString& name) {
        const auto file = std::ranges::find(files_, name, &File::name);
        return file == files_.end() ? nullptr : file->getModule();
    }
    std::vector<std::shared_ptr<Module>> getAll() {
        std::vector<std::shared_ptr<Module>> modules;
        for (File& file : files_) modules.push_back(file.getModule());
        std::erase(modules, nullptr);
        return modules;
    }

private:
    struct File {
        CString name;
        CString path;
        std::optional<std::shared_ptr<Module>> module;

        const std::shared_ptr<Module>& getModule() {
            if (!module) module = Module::probe(path);
            return *module;
        }
    };
    std::vector<File> files_;
};

struct InstalledModules {
    ModuleFiles<ExportFormatModule> formats;
    ModuleFiles<ExportDestinationModule> destinations;
};

struct ModuleRegistry {
    std::mutex lock;
    InstalledModules modules;
};

// Never deleted, because modules can't be called while the process ends.
ModuleRegistry& moduleRegistry() {
    static auto* registry = new ModuleRegistry;
    return *registry;
}

// Calls `use` with the installed modules, under their lock.
template <class Use>
ErrorNumber withModules(Use&& use) {
    ModuleRegistry& registry = moduleRegistry();
    const std::lock_guard guard(registry.lock);
    const ErrorNumber error = guarded([&]() -> ErrorNumber {
        if (registry.modules.formats.empty()) {
            InstalledModules found;
            found.destinations.find({u"x7d*.dll"});
            found.formats.find({u"qvxf_*.dll", u"x7f*.dll"});
            if (found.formats.empty() || found.destinations.empty()) return setError(errors::noExportModules);
            registry.modules = std::move(found);
        }
        use(registry.modules);
        return errors::none;
    });
    return error ? setError(errors::exportModuleListsFailed, error) : error;
}

}  // namespace

ErrorNumber loadExportModuleLists(ExportModuleLists& lists) {
    return withModules([&](InstalledModules& modules) {
        lists = {modules.formats.getAll(), modules.destinations.getAll()};
    });
}

void unloadExportModules() {
    // Declared before the lock, so that the modules are unloaded after the lock is released.
    InstalledModules ending;
    const std::lock_guard guard(moduleRegistry().lock);
    std::swap(ending, moduleRegistry().modules);
}

ErrorNumber findModules(TextView formatName, DWORD formatIndex, TextView destinationName,
                        DWORD destinationIndex, ExportModulePair& found) {
    found = {};
    std::shared_ptr<ExportFormatModule> format;
    std::shared_ptr<ExportDestinationModule> destination;
    if (ErrorNumber error = withModules([&](InstalledModules& modules) {
            format = modules.formats.get(exportModuleName(formatName));
            destination = modules.destinations.get(exportModuleName(destinationName));
        }))
        return setError(errors::exportModulesNotFound, setError(errors::exportModulesNotListed, error));
    if (format) {
        const auto entries = format->getExports();
        const auto entry = std::ranges::find(entries, formatIndex, &ExportFormat::index);
        if (entry != entries.end()) found = {format, *entry, nullptr, destinationIndex};
    }
    if (!found.format) return setError(errors::exportModulesNotFound, setError(errors::exportFormatNotFound));

    if (destination) {
        const auto entries = destination->getExports();
        if (std::ranges::count(entries, destinationIndex, &ExportDestinationModule::Destination::index))
            found.destinationModule = destination;
    }
    return errors::none;
}

}  // namespace varnock
