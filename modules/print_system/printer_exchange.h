// One request to a printer or print system, and its answer.
#pragma once

#include <cups/cups.h>

#include <chrono>
#include <memory>
#include <string>

namespace varnock {

// Whom to ask, and about what.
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

// A printer that takes longer is given up.
struct PrinterPatience {
    std::chrono::seconds silence;
    // From the connection to the end of the answer, however much comes meanwhile.
    std::chrono::seconds whole;
};

// None unless the request succeeds. A document is an open file; the whole of it follows the request.
PrinterMessage exchange(const PrinterAddress& address, PrinterMessage request,
                        const PrinterPatience& patience, int document = -1);

}  // namespace varnock
