// The printers among which a user can choose.
#pragma once

#include <vector>

#include "platform/printing/print_device.h"

namespace varnock {

// Returns the printers in the user's settings, the built-in one, and the queues of the print system, each
// name once.
std::vector<PrintDevice> installedPrintDevices();
bool printsToFile(const PrintDevice& device);

}  // namespace varnock
