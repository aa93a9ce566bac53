// The fonts, pictures and colours that hosts create and pass to reports.
#pragma once

#include <optional>

#include "platform/com/stock_objects_interfaces.h"
#include "platform/text/string.h"

namespace varnock {

extern "C" {
// Creates a regular font of 10 points. Each of these functions returns its object with a reference.
HRESULT varnockCreateFont(const char16_t* name, IFontDisp** out) noexcept;
// Creates a picture from the bytes of a BMP, PNG, JPEG, TIFF, enhanced metafile or placeable Windows
// metafile. Returns E_INVALIDARG for anything else.
HRESULT varnockCreatePicture(const void* bytes, std::size_t count, IPictureDisp** out) noexcept;
// Returns STG_E_FILENOTFOUND if the file can't be opened.
HRESULT varnockLoadPicture(const char16_t* path, IPictureDisp** out) noexcept;
}

// The properties of a font object.
struct FontValues {
    CString name;
    CY size{100000};  // ten-thousandths of a point
    std::int16_t weight = 400;
    bool italic = false;
    bool underline = false;
    bool strikethrough = false;
};

// A part of a report whose font hosts see as a font object.
class FontSource {
public:
    virtual bool takesChanges() noexcept = 0;
    // Called before each use of the font object. Returns the font of this part of the report, or nothing if
    // it hasn't changed since the last call. With `wasOthers`, the font object has shown another part's font
    // in between: then returns even an unchanged font.
    virtual std::optional<FontValues> takeNewValues(bool wasOthers) noexcept = 0;

protected:
    ~FontSource() = default;
};

// Connect a font object to a part of a report, or disconnect it. A connected object always has the part's
// current font. If it is connected to several parts, it has the font of the latest one that accepts changes.
// Font objects that weren't created by `varnockCreateFont` are ignored.
void followFontSource(IFontDisp& font, FontSource& source);
void leaveFontSource(IFontDisp& font, const FontSource& source) noexcept;

// Returns red-green-blue values unchanged, and for 0x800000nn the desktop's colour with the number nn.
// Returns E_INVALIDARG for anything else.
HRESULT translateOleColor(COLORREF colour, COLORREF& rgb) noexcept;

}  // namespace varnock
