/*
 * Keeps the printer and margins of a report and computes the room on a page from them. A margin is
 * either a length or `marginNotSet`, which `getMargins` replaces by the printer's margin or,
 * failing that, by 360. Later printer changes run through `setPrinter`, where `reloadPrinter` and
 * `replaceLostPrinter` end, too: it updates the fonts, converts the margins if wanted, adapts the
 * objects and tells the report. `setInitialPrinter` gives a subreport nothing, so `printer` finds
 * the main report's printer through the fonts.
 */
#include "model/report/report_page.h"

#include <algorithm>

#include "fields/report/report_interface.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"
#include "model/objects/lengths.h"

namespace varnock {

namespace {

constexpr LONG defaultMargin = 360;

// Scales the margins of two opposite sides for a new paper extent, keeping their proportion. Returns false if
// that isn't possible, for example if both are 0.
bool scaleMargins(LONG& first, LONG& second, LONG oldExtent, LONG newExtent) {
    if (first == ReportPage::marginNotSet || second == ReportPage::marginNotSet) return false;
    // Calculated in 64 bits, because the sum of two LONG values and the product below can exceed
    // 32 bits.
    const std::int64_t sum = std::int64_t{first} + second;
    if (sum == 0) return false;
    // The margins take up the whole difference, so the space between them keeps its width. Margins
    // 360 and 720 on paper that shrinks from 12240 to 11880 give a total of 1080 - 360 = 720, of
    // which the first gets 360 * 720 / 1080 = 240 and the second 480. Between them remain 11160 as
    // before.
    const std::int64_t total = sum + newExtent - oldExtent;
    const std::int64_t scaled = first * total / sum;
    // Taken as the remainder, so that rounding in the division can't change the total.
    const std::int64_t rest = total - scaled;
    constexpr LONG largest = std::numeric_limits<LONG>::max();
    // Happens, for example, if the paper shrinks by more than both margins together. Neither
    // margin has been changed at this point.
    if (scaled < 0 || rest < 0 || scaled > largest || rest > largest) return false;
    first = static_cast<LONG>(scaled);
    second = static_cast<LONG>(rest);
    return true;
}

}  // namespace

// --- The printer

void ReportPage::setInitialPrinter(std::unique_ptr<Printer> printer, std::unique_ptr<FontManager> fonts) {
    if (report_.getMainReport()) return;
    printer_ = printer ? std::move(printer) : createDefaultPrinter();
    if (fonts) {
        fonts_ = std::move(fonts);
        // Fonts that are handed in may still refer to another printer.
        fonts_->setPrinter(printer_.get());
    } else {
        fonts_ = std::make_unique<FontManager>(printer_.get());
    }
}

Printer* ReportPage::printer() const {
    // Asks the fonts for the printer, because a subreport uses the fonts of its main report.
    const FontManager* fonts = report_.getFontCache();
    return fonts ? fonts->printer() : nullptr;
}

void ReportPage::setPrinter(std::unique_ptr<Printer> printer, bool discardPrevious, bool notify) {
    if (!printer) return;
    // The fonts switch while the old printer still exists. Moving the pointer below doesn't move
    // the printer, so the address stays valid.
    if (fonts_) fonts_->setPrinter(printer.get());
    std::unique_ptr<Printer> old = std::exchange(printer_, std::move(printer));
    // Needs both printers for their paper sizes. The first printer of a report has no predecessor,
    // so the margins stay as they are.
    if (scaleMarginsToPrinter && old) setMargins(convertMargins(*old, *printer_));
    adaptObjects_();
    report_.setModified();
    if (notify) report_.announceChange(static_cast<DWORD>(ReportChange::printer), nullptr);
    if (discardPrevious) {
        previousPrinter_.reset();
    } else if (!previousPrinter_) {
        previousPrinter_ = std::move(old);
    }
}

void ReportPage::reloadPrinter() {
    if (report_.getMainReport() || !printer_ || !printer_->isDefaultPrinter()) return;
    const std::optional<DEVMODEW>& settings = printer_->settings();
    // The new printer is created from the settings before `setPrinter` lets go of the old one,
    // which owns them.
    setPrinter(createPrinterFromSettings(settings ? &*settings : nullptr), true, true);
}

void ReportPage::replaceLostPrinter() {
    if (report_.getMainReport() || !printer_ || printer_->hasDC()) return;
    const DEVMODEW* settings = printer_->settings() ? &*printer_->settings() : nullptr;
    // Passes false for `discardPrevious`, so files go on storing the lost printer, or one kept
    // earlier.
    setPrinter(printer_->isRealPrinter() ? createPrinterFromSettings(settings) : createUnPrinter(settings),
               false, true);
}

// --- Margins

void ReportPage::setMargins(const RECT& margins) {
    margins_ = margins;
    tellChange_(ReportChange::margins);
}

RECT ReportPage::convertMargins(Printer& from, Printer& to) const {
    const SIZE oldSize = from.getPaperSize();
    const SIZE newSize = to.getPaperSize();
    RECT printers{};
    if (!to.getMargins(printers)) printers = {};
    RECT margins = margins_;
    // Margins are converted in pairs. If one side isn't set or both add up to 0, both sides take
    // the new printer's margins, or 0 if it doesn't report them.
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

bool ReportPage::getPrinterMargins(RECT& margins) const {
    Printer* const present = printer();
    margins = {};
    const bool told = present && present->getMargins(margins);
    for (LONG* side : {&margins.left, &margins.right, &margins.top, &margins.bottom}) {
        // A reported margin of 0 is replaced, too, but the result is then still true.
        if (!told || *side == 0) *side = defaultMargin;
    }
    return told;
}

bool ReportPage::getMargins(RECT& margins) const {
    static constexpr LONG RECT::*sides[] = {&RECT::left, &RECT::right, &RECT::top, &RECT::bottom};
    const bool allSet =
        std::ranges::none_of(sides, [&](auto side) { return margins_.*side == marginNotSet; });
    // The printer is asked only if at least one side isn't set. If all are set, the loop below
    // fills the whole rectangle.
    const bool told = allSet || getPrinterMargins(margins);
    for (const auto side : sides) {
        if (margins_.*side != marginNotSet) margins.*side = margins_.*side;
    }
    return told;
}

SIZE ReportPage::getPrintableSize() const {
    Printer* const present = printer();
    SIZE size = present ? present->getPaperSize() : SIZE{};
    if (sheetsAcross() == 1) return size;
    RECT margins{};
    getMargins(margins);
    const std::int64_t sides = std::int64_t{margins.left} + margins.right;
    // The outer margins count once for the whole row of sheets. With 3 sheets of 12240 and margins
    // of 360 this is (12240 - 720) * 3 + 720 = 35280. The height stays that of one sheet.
    const std::int64_t width = (size.cx - sides) * sheetsAcross() + sides;
    size.cx = static_cast<LONG>(std::clamp<std::int64_t>(width, 0, maxLength));
    return size;
}

// --- In files

// Whether no margin is longer than `maxLength`.
bool ReportPage::hasSoundMargins() const {
    const LONG sides[] = {margins_.left, margins_.right, margins_.top, margins_.bottom};
    return std::ranges::all_of(
        sides, [](LONG side) { return side == marginNotSet || (side >= -maxLength && side <= maxLength); });
}

// The order is left, right, top, bottom, unlike in RECT, so the structure can't be transferred as
// one block.
void ReportPage::marginFields(RecordFields& record) {
    record.int32(margins_.left);
    record.int32(margins_.right);
    record.int32(margins_.top);
    record.int32(margins_.bottom);
    record.check(hasSoundMargins());
}

void ReportPage::archiveMargins(ArchiveFields& fields) {
    fields.pair(margins_.left, margins_.right);
    fields.pair(margins_.top, margins_.bottom);
    if (!hasSoundMargins()) fields.fail(errors::invalidRecord);
}

}  // namespace varnock
