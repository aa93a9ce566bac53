// The fonts, pictures and colours that hosts make and hand to reports.
#pragma once

#include <optional>

#include "platform/com/stock_objects_interfaces.h"
#include "platform/text/string.h"

namespace varnock {

extern "C" {
// 10 points, regular. Each of these answers its object with a reference.
HRESULT varnockCreateFont(const char16_t* name, IFontDisp** out) noexcept;
// From a BMP, PNG, JPEG, TIFF or metafile; E_INVALIDARG for anything else.
HRESULT varnockCreatePicture(const void* bytes, std::size_t count, IPictureDisp** out) noexcept;
// STG_E_FILENOTFOUND when the file can't be opened.
HRESULT varnockLoadPicture(const char16_t* path, IPictureDisp** out) noexcept;
}

// What a font object says of itself.
struct FontValues {
    CString name;
    CY size{100000};  // ten-thousandths of a point
    std::int16_t weight = 400;
    bool italic = false;
    bool underline = false;
    bool strikethrough = false;
};

// The part of a report whose font a font object shows.
class FontSource {
public:
    virtual bool takesChanges() noexcept = 0;
    // Asked before each use of the object; nothing when that is up to date, which it never is after it has
    // shown the font of another part (`wasOthers`).
    virtual std::optional<FontValues> takeNewValues(bool wasOthers) noexcept = 0;

protected:
    ~FontSource() = default;
};

// For objects of `varnockCreateFont`; others keep what their host has given them. Of several sources, the
// object shows the last followed one that takes changes now.
void followFontSource(IFontDisp& font, FontSource& source);
void leaveFontSource(IFontDisp& font, const FontSource& source) noexcept;

// Red, green and blue pass; 0x800000nn is a colour of the desktop. E_INVALIDARG for anything else.
HRESULT translateOleColor(COLORREF colour, COLORREF& rgb) noexcept;

}  // namespace varnock
