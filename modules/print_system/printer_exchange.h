// One request to a printer or print system, and its answer.
#pragma once

#include <cups/cups.h>

#include <chrono>
#include <memory>
#include <string>

namespace varnock {

// The server for a request, and the printer that it is about.
struct PrinterAddress {
    std::string host;
    int port = 0;
    http_encryption_t encryption = HTTP_ENCRYPTION_IF_REQUESTED;
    std::string resource = "/";
    std::string printer{};  // empty for the print system as a whole
};

struct ReleasePrinterMessage {
    void operator()(ipp_t* message) const noexcept { ippDelete(message); }
};
using PrinterMessage = std::unique_ptr<ipp_t, ReleasePrinterMessage>;

// Time limits for a request. `silence` is the longest time without any data.
struct PrinterPatience {
    std::chrono::seconds silence;
    // From the connection to the end of the answer, even if data keeps arriving.
    std::chrono::seconds whole;
};

// Sends a request and returns the answer; none if the request fails. `document` is an open file, whose whole
// content follows the request.
PrinterMessage exchange(const PrinterAddress& address, PrinterMessage request,
                        const PrinterPatience& patience, int document = -1);

}  // namespace varnock
