// Puts formatted pages on the sheets of a device. Print-outs and PDF exports both go through here, so they
// can't differ.
#pragma once

#include "foundation/drawing/draw_context.h"

namespace varnock {

class PFFormattedPage;
class RDReportDefinition;

class PagePrinter {
public:
    // The device's print job is the caller's to start and to end.
    PagePrinter(DeviceContextPtr device, const RDReportDefinition& report);

    DeviceContext* device() const noexcept { return context_.device(); }
    // What is wider or higher than a sheet goes on further ones, row by row. False when the device fails.
    bool print(const PFFormattedPage& page);

private:
    bool printSheet(const PFFormattedPage& page, const RECT& part, bool isWhole);

    CZDrawContext context_;
    POINT origin_;  // of the page's content, in twips from the corner of what the device can print
};

}  // namespace varnock
