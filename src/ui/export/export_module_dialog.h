// Asks for the format and the destination of an export.
#pragma once

#include "export/modules/module_registry.h"
#include "platform/memory/handle_table.h"

namespace varnock {

struct ExportDialogOptions {
    bool hidesOwnFormat = false;
    // The destination is the user's mail system at first, and is remembered apart.
    bool isForMail = false;
};

// What `choice` holds is selected at first, and else what the user chose last. False for a cancel; after OK,
// `choice` lacks a format or destination if there was none to choose.
bool runExportModuleDialog(Handle hostWindow, const ExportModuleLists& installed, ExportDialogOptions options,
                           ExportModulePair& choice);

}  // namespace varnock
