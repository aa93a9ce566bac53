// The dialog that asks for the format and the destination of an export.
#pragma once

#include "export/modules/module_registry.h"
#include "platform/memory/handle_table.h"

namespace varnock {

struct ExportDialogOptions {
    bool hidesOwnFormat = false;
    // Suggests the user's mail system as the destination, and remembers the chosen one separately.
    bool isForMail = false;
};

// Suggests the content of `choice` or, if it is empty, the user's last choice. Returns false if the user
// cancels. After OK, `choice` lacks a format or destination if there was none to choose.
bool runExportModuleDialog(Handle hostWindow, const ExportModuleLists& installed, ExportDialogOptions options,
                           ExportModulePair& choice);

}  // namespace varnock
