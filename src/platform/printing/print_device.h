// Installed printers, and device contexts for them.
#pragma once

#include <optional>

#include "platform/drawing/device_context.h"
#include "platform/printing/device_settings.h"

namespace varnock {

// A printer. Its port says where jobs are sent: "FILE:" to a PDF file, and any other to a print queue or
// address, as in `printerAt`.
struct PrintDevice {
    CString name;
    CString driver;
    CString port;
};

// Returns the printer "PDF", which is always installed. It has no border, so that layout is equal on every
// server.
const PrintDevice& builtInPrinter();
// Returns an installed printer, or nothing if there is none of this name. If it has several ports, chooses
// `port`, or else the first.
std::optional<PrintDevice> findPrintDevice(TextView name, TextView port = {});

// Returns how many copies one job can request from the printer: 1 for files, and for a printer that isn't
// installed.
WORD maxCopiesOf(TextView name, TextView port);

enum class PrinterUse { measure, print };
// Returns null if the printer isn't installed. A job that is started with an output file writes that file,
// whatever the port.
DeviceContextPtr createPrinterContext(TextView name, TextView port, const DEVMODEW* settings, PrinterUse use);

}  // namespace varnock
