// Printers that take jobs: the queues of this machine's print system, and printers in the network.
#pragma once

#include <string>
#include <vector>

#include "platform/printing/device_settings.h"
#include "platform/text/string.h"

namespace varnock {

struct PrinterTray {
    int code;          // as `dmDefaultSource` names it
    std::string name;  // as the printer does
};

// What a printer tells of itself; lengths in twips.
struct PrinterTraits {
    CString name;
    CString model;
    SIZE paper;                        // that jobs get when they ask for none; 0 by 0 when it isn't told
    RECT border;                       // how far from each side of the upright paper nothing can be printed
    std::vector<SIZE> papers{};        // all that it takes; none when it isn't told
    std::vector<PrinterTray> trays{};  // those that a job can ask for
};

// None when the print system doesn't run. This and the next two ask at most once a minute.
std::vector<PrinterTraits> printQueues();
// A port is the name of a queue, or a printer's address: "ipp://..." or "ipps://...". Empty when it doesn't
// answer.
PrinterTraits printerAt(TextView port);
// The queue that the print system's own default is; empty when there is none.
PrinterTraits defaultPrintQueue();

// The document is an open PDF file, the paper is upright. False unless the printer has taken the job over.
bool sendPrintJob(TextView port, TextView title, SIZE paper, const DEVMODEW& settings, int document);

// The four functions above as the module "print_system.so" has them; its entry point "varnockPrintSystem"
// answers them. It is loaded when one of them is first called, since the library that it talks through takes
// long to load.
struct PrintSystem {
    std::vector<PrinterTraits> (*queues)();
    PrinterTraits (*printerAt)(TextView port);
    PrinterTraits (*defaultQueue)();
    bool (*send)(TextView port, TextView title, SIZE paper, const DEVMODEW& settings, int document);
};

}  // namespace varnock
