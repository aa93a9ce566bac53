// The export modules that are installed. They are looked for once, by whichever thread first needs them.
#pragma once

#include "export/modules/export_module.h"

namespace varnock {

// Who holds a module keeps it loaded, also beyond `unloadExportModules`.
struct ExportModuleLists {
    std::vector<std::shared_ptr<ExportFormatModule>> formats;
    std::vector<std::shared_ptr<ExportDestinationModule>> destinations;
};

// Fails unless there is a module of each kind. After a failure the next call looks again.
ErrorNumber loadExportModuleLists(ExportModuleLists& lists);
void unloadExportModules();

// One format and one destination of two modules.
struct ExportModulePair {
    std::shared_ptr<ExportFormatModule> formatModule;
    const ExportFormat* format = nullptr;
    std::shared_ptr<ExportDestinationModule> destinationModule;
    DWORD destinationIndex = 0;
};

// Names may have a folder, an extension and the old beginning "OXF" or "OXD". A destination that isn't found
// is no error: it stays none.
ErrorNumber findModules(TextView formatName, DWORD formatIndex, TextView destinationName,
                        DWORD destinationIndex, ExportModulePair& found);

}  // namespace varnock
