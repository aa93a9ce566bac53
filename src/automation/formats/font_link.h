// The font object that hosts have of something in a report. What they change of it reaches the report.
#pragma once

#include "foundation/drawing/logical_font.h"
#include "platform/com/stock_objects.h"

namespace varnock {

class CZCOMObject;
class RDSection;

// A base of the automation object. The font object doesn't keep that alive, and always tells the font that
// the report has by now, whoever has changed it.
class FontLink : private FontSource {
public:
    FontLink(const FontLink&) = delete;
    FontLink& operator=(const FontLink&) = delete;

    // The same one each time, until another is set.
    IFontDisp& fontObject();
    // The report takes its font, now and whenever it changes.
    void setFontObject(IFontDisp* font);

protected:
    explicit FontLink(CZCOMObject& owner) noexcept;
    ~FontLink();

    // These refuse when what has the font is gone.
    virtual RDSection& owningSection() = 0;
    virtual LogicalFont* shownFont() = 0;
    virtual void showFont(LogicalFont& font) = 0;
    void disconnectFont() noexcept;

private:
    class Sink;

    void connect(IFontDisp& font);
    void change(LogicalFont& font);
    // None when what has the font is gone.
    LogicalFont* fontNow() noexcept;
    bool takesChanges() noexcept override;
    std::optional<FontValues> takeNewValues(bool wasOthers) noexcept override;
    LogicalFont& reportsFontFor(IFontDisp& font) const;

    CZCOMObject& owner_;
    CountedPtr<IFontDisp> font_;
    CountedPtr<Sink> sink_;
    DWORD cookie_ = 0;
    // The report's font as the font object last had it.
    LogicalFontPtr told_;
};

}  // namespace varnock
