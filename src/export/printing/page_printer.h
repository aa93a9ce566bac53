// Draws formatted pages on the sheets of a device. Both printing and PDF exports use this class, so their
// pages can't differ.
#pragma once

#include "foundation/drawing/draw_context.h"

namespace varnock {

class PFFormattedPage;
class RDReportDefinition;

class PagePrinter {
public:
    // The caller starts and ends the device's print job.
    PagePrinter(DeviceContextPtr device, const RDReportDefinition& report);

    DeviceContext* device() const noexcept { return context_.device(); }
    // Divides a page that is larger than a sheet among several sheets, row by row. Returns false if the
    // device fails or the job is cancelled.
    bool print(const PFFormattedPage& page);

private:
    bool printSheet(const PFFormattedPage& page, const RECT& part, bool isWhole);

    CZDrawContext context_;
    POINT origin_;  // where the content begins, in twips from the corner of the printable area
};

}  // namespace varnock
