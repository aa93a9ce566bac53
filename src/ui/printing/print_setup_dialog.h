// Asks for a report's printer, or none, and its paper.
#pragma once

#include <memory>

#include "platform/memory/handle_table.h"

namespace varnock {

class Printer;

// The printer that the report shall have; none for a cancel.
std::unique_ptr<Printer> runPrintSetupDialog(Handle hostWindow, const Printer* present);

}  // namespace varnock
