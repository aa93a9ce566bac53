// The dialog that asks for a report's printer, or none, and its paper.
#pragma once

#include <memory>

#include "platform/memory/handle_table.h"

namespace varnock {

class Printer;

// Returns the new printer of the report, or none if the user cancels.
std::unique_ptr<Printer> runPrintSetupDialog(Handle hostWindow, const Printer* present);

}  // namespace varnock
