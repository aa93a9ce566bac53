#include "platform/printing/print_system.h"

#include "platform/modules/loader.h"

namespace varnock {

namespace {

// Returns null if the module isn't installed. Then only files can be printed to.
const PrintSystem* printSystem() {
    // Never unloaded: threads of a host may still print while the process ends.
    static const auto* module = new LoadedModule(currentInstanceFolder() + u"print_system.so");
    const auto entry = module->entry<const PrintSystem*()>("varnockPrintSystem");
    return entry ? entry() : nullptr;
}

}  // namespace

std::vector<PrinterTraits> printQueues() {
    const PrintSystem* system = printSystem();
    return system ? system->queues() : std::vector<PrinterTraits>();
}

PrinterTraits printerAt(TextView port) {
    const PrintSystem* system = printSystem();
    return system ? system->printerAt(port) : PrinterTraits();
}

PrinterTraits defaultPrintQueue() {
    const PrintSystem* system = printSystem();
    return system ? system->defaultQueue() : PrinterTraits();
}

bool sendPrintJob(TextView port, TextView title, SIZE paper, const DEVMODEW& settings, int document) {
    const PrintSystem* system = printSystem();
    return system && system->send(port, title, paper, settings, document);
}

}  // namespace varnock
