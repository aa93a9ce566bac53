// Printers that take jobs: the queues of this machine's print system, and printers in the network.
#pragma once

#include <string>
#include <vector>

#include "platform/printing/device_settings.h"
#include "platform/text/string.h"

namespace varnock {

struct PrinterTray {
    int code;          // the value of `dmDefaultSource` in a `DEVMODEW`
    std::string name;  // the printer's own name for it
};

// The properties that a printer reports, with lengths in twips.
struct PrinterTraits {
    CString name;
    CString model;
    SIZE paper;                        // for jobs that don't request another; 0 by 0 if unknown
    RECT border;                       // the unprintable margin at each side of the upright paper
    std::vector<SIZE> papers{};        // all that the printer supports; empty if unknown
    std::vector<PrinterTray> trays{};  // those that a job can request
};

// Returns the print system's queues, or nothing if it isn't running. This function, `printerAt` and
// `defaultPrintQueue` reuse answers that are less than a minute old.
std::vector<PrinterTraits> printQueues();
// Returns the printer at a port, which is the name of a queue or a printer's address: "ipp://..." or
// "ipps://...". Returns an empty result if the printer doesn't answer.
PrinterTraits printerAt(TextView port);
// Returns the print system's default queue, or an empty result if there is none.
PrinterTraits defaultPrintQueue();

// Prints `document`, an open PDF file. `paper` is the size of the upright sheet. Returns false unless the
// printer has accepted the job.
bool sendPrintJob(TextView port, TextView title, SIZE paper, const DEVMODEW& settings, int document);

// A table of the four functions above, which the entry point "varnockPrintSystem" of the module
// "print_system.so" returns. The module is loaded when one of the functions is first called, because the
// library that it needs takes long to load.
struct PrintSystem {
    std::vector<PrinterTraits> (*queues)();
    PrinterTraits (*printerAt)(TextView port);
    PrinterTraits (*defaultQueue)();
    bool (*send)(TextView port, TextView title, SIZE paper, const DEVMODEW& settings, int document);
};

}  // namespace varnock
