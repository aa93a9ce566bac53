// The installed export modules. The first thread that needs a module searches for all of them.
#pragma once

#include "export/modules/export_module.h"

namespace varnock {

// A module stays loaded as long as a list points to it, even after `unloadExportModules`.
struct ExportModuleLists {
    std::vector<std::shared_ptr<ExportFormatModule>> formats;
    std::vector<std::shared_ptr<ExportDestinationModule>> destinations;
};

// Opens all modules. Fails unless there is at least one file of each kind; the next call then searches again.
ErrorNumber loadExportModuleLists(ExportModuleLists& lists);
void unloadExportModules();

// The modules for an export: one with the chosen format, and one with the chosen destination.
struct ExportModulePair {
    std::shared_ptr<ExportFormatModule> formatModule;
    const ExportFormat* format = nullptr;
    std::shared_ptr<ExportDestinationModule> destinationModule;
    DWORD destinationIndex = 0;
};

// Names may include a folder, an extension and the old prefix "OXF" or "OXD". If only the destination isn't
// found, returns no error and leaves it null.
ErrorNumber findModules(TextView formatName, DWORD formatIndex, TextView destinationName,
                        DWORD destinationIndex, ExportModulePair& found);

}  // namespace varnock
