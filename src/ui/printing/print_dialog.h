// Asks which pages are to be printed, and how often.
#pragma once

#include "platform/memory/handle_table.h"

namespace varnock {

class Printer;
struct PrintOptions;

// False, and no change, for a cancel.
bool runPrintDialog(Handle hostWindow, const Printer& printer, PrintOptions& options);

}  // namespace varnock
