// The printer for which a report is laid out, the margins, and the room on a page. A subreport has its own
// margins, but the main report's printer and fonts.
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
    // The value of a margin that follows the printer's margin.
    static constexpr LONG marginNotSet = std::numeric_limits<LONG>::min();

    // `tellChange` is called after a change of the margins, `adaptObjects` after a change of the printer.
    ReportPage(ReportInterface& report, std::function<void(ReportChange)> tellChange,
               std::function<void()> adaptObjects)
        : report_(report), tellChange_(std::move(tellChange)), adaptObjects_(std::move(adaptObjects)) {}

    // Sets the printer with which a new or loaded report starts: the default printer if `printer` is null.
    void setInitialPrinter(std::unique_ptr<Printer> printer, std::unique_ptr<FontManager> fonts = nullptr);
    Printer* printer() const;
    // Null in a subreport.
    FontManager* ownFonts() const noexcept { return fonts_.get(); }
    // Replaces the printer. With `discardPrevious`, files store the new printer. Otherwise they still store
    // the previous one, which other computers may have.
    void setPrinter(std::unique_ptr<Printer> printer, bool discardPrevious, bool notify);
    // Reloads the default printer if the report uses it, because the user may have chosen another one.
    void reloadPrinter();
    // Replaces a printer that no longer exists by a similar one.
    void replaceLostPrinter();
    const Printer* printerToSave() const {
        return previousPrinter_ ? previousPrinter_.get() : printer_.get();
    }

    void setMargins(const RECT& margins);
    // Returns false if a margin follows the printer's, but the printer doesn't report its margins. The usual
    // margin is used instead.
    bool getMargins(RECT& margins) const;
    bool getPrinterMargins(RECT& margins) const;
    const RECT& storedMargins() const noexcept { return margins_; }
    SIZE getPrintableSize() const;

    bool scaleMarginsToPrinter = false;
    // The number of sheets side by side that make up one page. Use `sheetsAcross`, which returns 1 for a
    // number that isn't allowed.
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
