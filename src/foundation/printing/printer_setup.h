// The dialog in which a user chooses a report's printer and paper.
#pragma once

#include "foundation/printing/printer.h"
#include "platform/base/hook.h"
#include "platform/memory/handle_table.h"

namespace varnock {

Hook<std::unique_ptr<Printer>(Handle owner, const Printer* present)>& printerSetupHook();
// Returns none if the user cancels, or if no dialog is installed.
std::unique_ptr<Printer> runPrinterSetupDialog(Handle owner, const Printer* present);

}  // namespace varnock
