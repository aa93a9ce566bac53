// The fonts, pictures and colours that hosts make and hand to reports.
#pragma once

#include "platform/com/stock_objects_interfaces.h"

namespace varnock {

extern "C" {
// 10 points, regular. Each of these answers its object with a reference.
HRESULT varnockCreateFont(const char16_t* name, IFontDisp** out) noexcept;
// From a BMP, PNG, JPEG, TIFF or metafile; E_INVALIDARG for anything else.
HRESULT varnockCreatePicture(const void* bytes, std::size_t count, IPictureDisp** out) noexcept;
// STG_E_FILENOTFOUND when the file can't be opened.
HRESULT varnockLoadPicture(const char16_t* path, IPictureDisp** out) noexcept;
}

// Red, green and blue pass; 0x800000nn is a colour of the desktop. E_INVALIDARG for anything else.
HRESULT translateOleColor(COLORREF colour, COLORREF& rgb) noexcept;

}  // namespace varnock
