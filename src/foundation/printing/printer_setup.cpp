#include "foundation/printing/printer_setup.h"

namespace varnock {

Hook<std::unique_ptr<Printer>(Handle, const Printer*)>& printerSetupHook() {
    static auto* hook = new Hook<std::unique_ptr<Printer>(Handle, const Printer*)>;
    return *hook;
}

std::unique_ptr<Printer> runPrinterSetupDialog(Handle owner, const Printer* present) {
    const auto dialog = printerSetupHook().get();
    return dialog ? (*dialog)(owner, present) : nullptr;
}

}  // namespace varnock
