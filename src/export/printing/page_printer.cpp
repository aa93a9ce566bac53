#include "export/printing/page_printer.h"

#include "format/pages/formatted_page.h"
#include "model/report/report_definition.h"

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
    const POINT unprintable = context_.getPrintableOffset();
    origin_ = {margins.left - unprintable.x, margins.top - unprintable.y};
}

bool PagePrinter::print(const PFFormattedPage& page) {
    const SIZE sheet{std::max(page.contentSize().cx, 1), std::max(page.contentSize().cy, 1)};
    const SIZE whole{std::max(page.computeExtent(), sheet.cx), std::max(page.computeBottom(), sheet.cy)};
    for (std::int64_t top = 0; top < whole.cy; top += sheet.cy) {
        for (std::int64_t left = 0; left < whole.cx; left += sheet.cx) {
            if (!printSheet(page, {static_cast<LONG>(left), static_cast<LONG>(top)}, whole == sheet))
                return false;
        }
    }
    return true;
}

bool PagePrinter::printSheet(const PFFormattedPage& page, POINT corner, bool isWhole) {
    if (!context_.startPage()) return false;
    const SIZE size = page.contentSize();
    device()->setBackgroundMode(BackgroundMode::transparent);
    device()->selectClip({});
    const LONG frameRoom = isWhole ? page.frameRoom() : 0;
    context_.intersectClipRect({origin_.x, origin_.y, origin_.x + size.cx + frameRoom, origin_.y + size.cy});
    if (isWhole) {
        page.drawObjects(context_, origin_);
    } else {
        page.drawObjectsInRect(context_, {origin_.x - corner.x, origin_.y - corner.y},
                               {corner.x, corner.y, corner.x + size.cx, corner.y + size.cy});
    }
    return context_.endPage();
}

}  // namespace varnock
