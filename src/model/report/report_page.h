// The printer that a report is laid out for, and what the margins leave of a page. A subreport has margins of
// its own, but the main report's printer and fonts.
#pragma once

#include <functional>
#include <limits>
#include <memory>

#include "foundation/drawing/font_manager.h"
#include "foundation/printing/printer.h"
#include "model/report/report_change.h"

namespace varnock {

class ArchiveFields;
class RecordFields;
class ReportInterface;

class ReportPage {
public:
    // A side that follows the printer.
    static constexpr LONG marginNotSet = std::numeric_limits<LONG>::min();

    // `tellChange` ends a change of the report; `adaptObjects` runs when the printer has changed.
    ReportPage(ReportInterface& report, std::function<void(ReportChange)> tellChange,
               std::function<void()> adaptObjects)
        : report_(report), tellChange_(std::move(tellChange)), adaptObjects_(std::move(adaptObjects)) {}

    // The first printer of a new or loaded report: the default one in place of none.
    void takePrinter(std::unique_ptr<Printer> printer, std::unique_ptr<FontManager> fonts = nullptr);
    Printer* printer() const;
    // None in a subreport.
    FontManager* ownFonts() const noexcept { return fonts_.get(); }
    // `discardPrevious` off: the report is saved with the printer that it had before.
    void setPrinter(std::unique_ptr<Printer> printer, bool discardPrevious, bool notify);
    // The user may have made another one the default printer.
    void reloadPrinter();
    // A printer that isn't there any more is replaced by a similar one.
    void replaceLostPrinter();
    const Printer* printerToSave() const {
        return previousPrinter_ ? previousPrinter_.get() : printer_.get();
    }

    void setMargins(const RECT& margins);
    // False when the printer doesn't tell.
    bool getMargins(RECT& margins) const;
    bool getPrinterMargins(RECT& margins) const;
    const RECT& storedMargins() const noexcept { return margins_; }
    SIZE getPrintableSize() const;

    bool scaleMarginsToPrinter = false;
    // As stored. A page is as wide as `sheetsAcross` sheets within their margins.
    WORD pagesAcross = 1;
    LONG sheetsAcross() const noexcept { return pagesAcross >= 2 && pagesAcross <= 9 ? pagesAcross : 1; }

    void marginFields(RecordFields& record);
    void archiveMargins(ArchiveFields& fields);

private:
    RECT convertMargins(Printer& from, Printer& to) const;
    bool hasSoundMargins() const;

    ReportInterface& report_;
    std::function<void(ReportChange)> tellChange_;
    std::function<void()> adaptObjects_;
    std::unique_ptr<Printer> printer_;
    std::unique_ptr<Printer> previousPrinter_;
    std::unique_ptr<FontManager> fonts_;
    RECT margins_{marginNotSet, marginNotSet, marginNotSet, marginNotSet};
};

}  // namespace varnock
