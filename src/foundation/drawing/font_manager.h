// Makes and keeps the fonts of a report, each of them once.
#pragma once

#include <memory>
#include <vector>

#include "foundation/drawing/logical_font.h"

namespace varnock {

class Printer;

// One manager serves a main report and all its subreports.
class FontManager : public CZObject {
    VARNOCK_RUNTIME_CLASS(FontManager)

    // The printer outlives the manager or is replaced before it goes.
    explicit FontManager(Printer* printer = nullptr);
    ~FontManager() override;
    FontManager(const FontManager&) = delete;
    FontManager& operator=(const FontManager&) = delete;

    // The one font for these values. The manager keeps it alive; none when the printer can't realise it.
    LogicalFont* getFont(TextView faceName, LONG family, LONG pitch, const FontStyle& style);
    // Height in twips.
    LogicalFont* getFontForLogFont(const LOGFONTW& font);
    // None unless the description is complete.
    LogicalFont* getFontForDescription(const FontDescription& description);
    // What the description leaves open comes from the base font.
    LogicalFont* getFontForFontRecord(const FontDescription& description, const LogicalFont& base);

    // Measures every font again on another printer; the font objects stay.
    void setPrinter(Printer* printer);
    Printer* printer() const noexcept { return printer_; }
    bool realizeAll();

    ErrorNumber readFontRecord(TslvStream& stream, LogicalFontPtr& out);
    static ErrorNumber writeFontRecord(TslvStream& stream, const LogicalFont& font);

    ErrorNumber loadArchive(CArchive& archive) override;

private:
    Printer* printer_;
    std::vector<std::unique_ptr<TypeFace>> faces_;
};

}  // namespace varnock
