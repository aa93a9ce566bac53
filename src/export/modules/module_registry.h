// The export modules that are installed. Their files are looked for once, by whichever thread first needs
// one.
#pragma once

#include "export/modules/export_module.h"

namespace varnock {

// Who holds a module keeps it loaded, also beyond `unloadExportModules`.
struct ExportModuleLists {
    std::vector<std::shared_ptr<ExportFormatModule>> formats;
    std::vector<std::shared_ptr<ExportDestinationModule>> destinations;
};

// Opens all that haven't been opened yet. Fails unless there is a file of each kind; after a failure the next
// call looks again.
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
