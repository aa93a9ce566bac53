// The font object that hosts have of something in a report. What they change of it reaches the report.
#pragma once

#include "platform/com/stock_objects.h"

namespace varnock {

class CZCOMObject;
class FontManager;
class LogicalFont;

// None when the printer has no such font.
LogicalFont* getFontForOleFont(FontManager& fonts, IFontDisp& font);
CountedPtr<IFontDisp> createOleFont(const LogicalFont& font);

HRESULT advisePropertyNotifySink(IUnknown& source, IPropertyNotifySink& sink, DWORD& cookie);
HRESULT unadvisePropertyNotifySink(IUnknown& source, DWORD cookie);

// A base of the automation object. The font object doesn't keep that alive.
class FontLink {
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

    // Both refuse when what has the font is gone.
    virtual LogicalFont* shownFont() = 0;
    virtual void showFont(LogicalFont& font) = 0;
    void disconnectFont() noexcept;

private:
    class Sink;

    void connect(IFontDisp& font);
    LogicalFont& reportsFontFor(IFontDisp& font) const;

    CZCOMObject& owner_;
    CountedPtr<IFontDisp> font_;
    CountedPtr<Sink> sink_;
    DWORD cookie_ = 0;
};

}  // namespace varnock
