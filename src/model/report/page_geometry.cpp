// The printer of a report, and what it leaves of a page.
#include <algorithm>

#include "model/objects/report_object.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

constexpr LONG usualMargin = 360;
constexpr WORD mostPagesAcross = 9;

// Margins that a pair of sides gets when the paper's extent changes, in the proportion of the old ones.
// False when there is nothing to keep a proportion of.
bool scaleMargins(LONG& first, LONG& second, LONG oldExtent, LONG newExtent) {
    if (first == RDReportDefinition::marginNotSet || second == RDReportDefinition::marginNotSet) return false;
    const std::int64_t sum = std::int64_t{first} + second;
    if (sum == 0) return false;
    const std::int64_t total = sum + newExtent - oldExtent;
    const std::int64_t scaled = first * total / sum;
    const std::int64_t rest = total - scaled;
    constexpr LONG largest = std::numeric_limits<LONG>::max();
    if (scaled < 0 || rest < 0 || scaled > largest || rest > largest) return false;
    first = static_cast<LONG>(scaled);
    second = static_cast<LONG>(rest);
    return true;
}

}  // namespace

Printer* RDReportDefinition::getPrinter() const {
    const RDReportDefinition* main = getMainReport();
    return main ? main->getPrinter() : printer_.get();
}

void RDReportDefinition::setPrinter(std::unique_ptr<Printer> printer, bool discardPrevious, bool notify) {
    if (!printer) return;
    if (fontCache_) fontCache_->setPrinter(printer.get());
    std::unique_ptr<Printer> old = std::exchange(printer_, std::move(printer));
    if (scaleMarginsToPrinter && old) setMargins(convertMargins(*old, *printer_));
    updateAllSections();
    setModified();
    if (notify) broadcastChange(ReportChange::printer);
    if (discardPrevious) {
        previousPrinter_.reset();
    } else if (!previousPrinter_) {
        previousPrinter_ = std::move(old);
    }
}

RECT RDReportDefinition::convertMargins(Printer& from, Printer& to) const {
    const SIZE oldSize = from.getPaperSize();
    const SIZE newSize = to.getPaperSize();
    RECT printers{};
    if (!to.getMargins(printers)) printers = {};
    RECT margins = margins_;
    if (!scaleMargins(margins.left, margins.right, oldSize.cx, newSize.cx)) {
        margins.left = printers.left;
        margins.right = printers.right;
    }
    if (!scaleMargins(margins.top, margins.bottom, oldSize.cy, newSize.cy)) {
        margins.top = printers.top;
        margins.bottom = printers.bottom;
    }
    return margins;
}

void RDReportDefinition::reloadPrinter() {
    if (getMainReport() || !printer_ || !printer_->isDefaultPrinter()) return;
    const std::optional<DEVMODEW>& settings = printer_->settings();
    setPrinter(createPrinterFromSettings(settings ? &*settings : nullptr), true, true);
}

void RDReportDefinition::updateAllSections() {
    forEachObject([](RDReportObject& object) { object.adaptToPrinter(); });
    alignObjectsOnGuidelines().ignore();
}

void RDReportDefinition::setMargins(const RECT& margins) {
    margins_ = margins;
    changed(ReportChange::margins);
}

bool RDReportDefinition::getPrinterMargins(RECT& margins) const {
    Printer* printer = getPrinter();
    margins = {};
    const bool told = printer && printer->getMargins(margins);
    for (LONG* side : {&margins.left, &margins.right, &margins.top, &margins.bottom}) {
        if (!told || *side == 0) *side = usualMargin;
    }
    return told;
}

bool RDReportDefinition::getMargins(RECT& margins) const {
    static constexpr LONG RECT::*sides[] = {&RECT::left, &RECT::right, &RECT::top, &RECT::bottom};
    const bool allSet =
        std::ranges::none_of(sides, [&](auto side) { return margins_.*side == marginNotSet; });
    const bool told = allSet || getPrinterMargins(margins);
    for (const auto side : sides) {
        if (margins_.*side != marginNotSet) margins.*side = margins_.*side;
    }
    return told;
}

SIZE RDReportDefinition::getPrintablePageSize() const {
    Printer* printer = getPrinter();
    SIZE size = printer ? printer->getPaperSize() : SIZE{};
    if (pagesAcross < 2 || pagesAcross > mostPagesAcross) return size;
    RECT margins{};
    getMargins(margins);
    const std::int64_t sides = std::int64_t{margins.left} + margins.right;
    const std::int64_t width = (size.cx - sides) * pagesAcross + sides;
    size.cx = static_cast<LONG>(std::clamp<std::int64_t>(width, 0, longestLength));
    return size;
}

}  // namespace varnock
