// The font manager, which creates each font of a report once and owns it.
#pragma once

#include <memory>
#include <vector>

#include "foundation/drawing/logical_font.h"

namespace varnock {

class Printer;

// A main report and all its subreports share one manager.
class FontManager : public CZObject {
    VARNOCK_RUNTIME_CLASS(FontManager)

    // The printer must outlive the manager, or be replaced before it is deleted.
    explicit FontManager(Printer* printer = nullptr);
    ~FontManager() override;
    FontManager(const FontManager&) = delete;
    FontManager& operator=(const FontManager&) = delete;

    // Returns the font with these values, which the manager creates once and owns. None if the printer can't
    // realise it.
    LogicalFont* getFont(TextView faceName, LONG family, LONG pitch, const FontStyle& style);
    // Takes `lfHeight` in twips.
    LogicalFont* getFontForLogFont(const LOGFONTW& font);
    // Returns none if the description leaves out any value.
    LogicalFont* getFontForDescription(const FontDescription& description);
    // Takes the values that the description leaves out from the base font.
    LogicalFont* getFontForFontRecord(const FontDescription& description, const LogicalFont& base);

    // Changes the printer and measures every font on it again. Pointers to the fonts remain valid.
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
