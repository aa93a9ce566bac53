// The dialog that asks which pages to print, and how many copies.
#pragma once

#include "platform/memory/handle_table.h"

namespace varnock {

class Printer;
struct PrintOptions;

// Returns false, and leaves the options unchanged, if the user cancels.
bool runPrintDialog(Handle hostWindow, const Printer& printer, PrintOptions& options);

}  // namespace varnock
