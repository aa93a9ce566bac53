// Links the font of something in a report to the font object that hosts get for it. Changes of the font
// object change the report.
#pragma once

#include "foundation/drawing/logical_font.h"
#include "platform/com/stock_objects.h"

namespace varnock {

class CZCOMObject;
class RDSection;

// A base class for automation objects with a font. The font object doesn't keep the automation object alive.
// It always has the report's current font, even if that was changed without the font object.
class FontLink : private FontSource {
public:
    FontLink(const FontLink&) = delete;
    FontLink& operator=(const FontLink&) = delete;

    // Returns the same font object each time, until another one is set.
    IFontDisp& fontObject();
    // Sets the report's font, now and whenever the font object changes.
    void setFontObject(IFontDisp* font);

protected:
    explicit FontLink(CZCOMObject& owner) noexcept;
    ~FontLink();

    // These refuse if the object with the font has been deleted.
    virtual RDSection& owningSection() = 0;
    virtual LogicalFont* shownFont() = 0;
    virtual void showFont(LogicalFont& font) = 0;
    void disconnectFont() noexcept;

private:
    class Sink;

    void connect(IFontDisp& font);
    void change(LogicalFont& font);
    // Returns null if the object with the font has been deleted.
    LogicalFont* fontNow() noexcept;
    bool takesChanges() noexcept override;
    std::optional<FontValues> takeNewValues(bool wasOthers) noexcept override;
    LogicalFont& reportsFontFor(IFontDisp& font) const;

    CZCOMObject& owner_;
    CountedPtr<IFontDisp> font_;
    CountedPtr<Sink> sink_;
    DWORD cookie_ = 0;
    // The report's font when the font object last read it.
    LogicalFontPtr told_;
};

}  // namespace varnock
