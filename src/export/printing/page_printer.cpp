/*
 * Draws each formatted page as a grid of sheets. The constructor ties the device's context to the
 * measurements of the report's printer, if there is one, and fixes the origin that all sheets
 * share. print then cuts the page into parts, and printSheet clips and draws one part between
 * startPage and endPage. The first failure ends the page.
 */
#include "export/printing/page_printer.h"

#include "format/pages/formatted_page.h"
#include "model/report/report_definition.h"
#include "platform/threads/job_cancel.h"

namespace varnock {

PagePrinter::PagePrinter(DeviceContextPtr device, const RDReportDefinition& report)
    : context_(std::move(device)) {
    if (Printer* printer = report.page().printer(); printer && printer->hasDC()) {
        CZDrawContext& measuring = printer->getDrawContext();
        context_.setParent(&measuring);
        context_.useCachedDeviceFonts(context_.mapping().hasScaleOf(measuring.mapping()));
    }
    RECT margins;
    report.page().getMargins(margins);
    // Device coordinates begin at the printable area, not at the paper's edge: a margin of 360
    // with 240 unprintable gives an origin of 120.
    const POINT unprintable = context_.getPrintableOffset();
    origin_ = {margins.left - unprintable.x, margins.top - unprintable.y};
}

bool PagePrinter::print(const PFFormattedPage& page) {
    // The lower limit of 1 keeps the loops below advancing if a size is 0.
    const LONG width = std::max(sheetWidthOf(page.report()), 1);
    const LONG height = std::max(page.contentSize().cy, 1);
    const LONG right = std::max(page.getTotalWidth(), 1);
    const LONG bottom = std::max(page.computeBottom(), 1);
    for (LONG top = 0; top < bottom; top += height) {
        for (LONG left = 0; left < right; left += width) {
            if (isJobCancelled()) return false;
            const bool isWhole = right <= width && bottom <= height;
            if (!printSheet(page, {left, top, left + width, top + height}, isWhole)) return false;
        }
    }
    return true;
}

bool PagePrinter::printSheet(const PFFormattedPage& page, const RECT& part, bool isWhole) {
    if (!context_.startPage()) return false;
    device()->setBackgroundMode(BackgroundMode::transparent);
    device()->selectClip({});
    // Only a sheet that reaches the content's right edge, with nothing beyond it, gets extra room
    // for frames. Elsewhere the room would show a strip of the next sheet's part.
    const bool endsPage = part.right == page.contentSize().cx && page.computeExtent() <= part.right;
    const LONG frameRoom = endsPage ? page.frameRoom() : 0;
    context_.intersectClipRect(
        {origin_.x, origin_.y, origin_.x + part.width() + frameRoom, origin_.y + part.height()});
    if (isWhole) {
        page.drawObjects(context_, origin_);
    } else {
        // Shifts the page so that the part's corner lands on the origin: with origin 120 and a
        // part from 10000, x 10000 is drawn at -9880 + 10000 = 120.
        page.drawObjectsInRect(context_, {origin_.x - part.left, origin_.y - part.top}, part);
    }
    return context_.endPage();
}

}  // namespace varnock
