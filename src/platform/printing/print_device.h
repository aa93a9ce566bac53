// Printers as the system knows them, and contexts on them.
#pragma once

#include <optional>

#include "platform/drawing/device_context.h"
#include "platform/printing/device_settings.h"

namespace varnock {

// The port says where a job goes: "FILE:" into a PDF file, else to the printer that `print_system.h` finds
// there.
struct PrintDevice {
    CString name;
    CString driver;
    CString port;
};

// Always there: "PDF", without a border, so that layout is equal on every server.
const PrintDevice& builtInPrinter();
// An installed printer. It may have several ports: the wanted one is taken where it is among them, else the
// first.
std::optional<PrintDevice> findPrintDevice(TextView name, TextView port = {});

// How many copies one job may ask of the printer; 1 for files and for a printer that isn't installed.
WORD mostCopiesOf(TextView name, TextView port);

enum class PrinterUse { measure, print };
// None for a printer that isn't installed. A job that gets the name of an output file goes there, whatever
// the port.
DeviceContextPtr createPrinterContext(TextView name, TextView port, const DEVMODEW* settings, PrinterUse use);

}  // namespace varnock
