// Fonts for device contexts: a description in logical units, and the installed face that is used for it.
#pragma once

#include "platform/memory/handle_table.h"
#include "platform/text/string.h"

namespace varnock {

// The two parts of `lfPitchAndFamily`: the pitch in the low four bits, the family in the high four.
namespace fontFamily {
inline constexpr BYTE unknown = 0x00;
inline constexpr BYTE roman = 0x10;
inline constexpr BYTE swiss = 0x20;
inline constexpr BYTE modern = 0x30;
inline constexpr BYTE script = 0x40;
inline constexpr BYTE decorative = 0x50;
}  // namespace fontFamily
namespace fontPitch {
inline constexpr BYTE unknown = 0;
inline constexpr BYTE fixed = 1;
inline constexpr BYTE variable = 2;
}  // namespace fontPitch
namespace fontCharSet {
inline constexpr BYTE ansi = 0;
inline constexpr BYTE standard = 1;
inline constexpr BYTE symbol = 2;
}  // namespace fontCharSet

inline constexpr LONG normalWeight = 400;
inline constexpr LONG boldWeight = 700;

// The description of a font. Modules receive its bytes in `ExportFontRecord::font`, so its layout is fixed.
struct LOGFONTW {
    static constexpr std::size_t faceSize = 32;

    LONG lfHeight = 0;  // below 0: em height, above 0: cell height, 0: the default size
    LONG lfWidth = 0;
    LONG lfEscapement = 0;  // tenths of a degree, counter-clockwise
    LONG lfOrientation = 0;
    LONG lfWeight = 0;
    BYTE lfItalic = 0;
    BYTE lfUnderline = 0;
    BYTE lfStrikeOut = 0;
    BYTE lfCharSet = fontCharSet::standard;
    BYTE lfOutPrecision = 0;
    BYTE lfClipPrecision = 0;
    BYTE lfQuality = 0;
    BYTE lfPitchAndFamily = 0;
    char16_t lfFaceName[faceSize] = {};

    // Returns the name without its terminator. `setFaceName` shortens a name that is too long.
    TextView faceName() const noexcept;
    void setFaceName(TextView name) noexcept;

    friend bool operator==(const LOGFONTW& a, const LOGFONTW& b) noexcept;
};
static_assert(sizeof(LOGFONTW) == 92);

// The measures of a font: in logical units from `DeviceContext::textMetrics`, in device units from
// `metricsOf`.
struct TextMetrics {
    LONG height = 0;
    LONG ascent = 0;
    LONG descent = 0;
    LONG internalLeading = 0;
    LONG externalLeading = 0;
    LONG averageWidth = 0;
    LONG maximumWidth = 0;
    LONG weight = 0;
    bool italic = false;
    bool underlined = false;
    bool struckOut = false;
    BYTE pitchAndFamily = 0;
    BYTE charSet = 0;
};

class FontFace;

// The installed face that is used for a description, and how it is adapted.
struct FontMatch {
    const FontFace* face = nullptr;  // null if no font is installed
    CString family;                  // the family that is really used
    LONG weight = normalWeight;      // the weight that is drawn: bold if `embolden` is set
    BYTE pitchAndFamily = 0;
    bool embolden = false;  // the family has no bold face: thicken the strokes
    bool slant = false;     // the family has no italic face: slant the upright one
    double stretch = 1;     // below 1 to narrow digits that are wider than the wanted family's
};

// An immutable font object; contexts share it.
class DeviceFont final : public HandleObject {
public:
    static constexpr HandleKind kind = HandleKind::font;

    static CountedPtr<DeviceFont> create(const LOGFONTW& description);
    const LOGFONTW& description() const noexcept { return description_; }
    const FontMatch& match() const noexcept { return match_; }

private:
    explicit DeviceFont(const LOGFONTW& description);

    const LOGFONTW description_;
    const FontMatch match_;
};

using DeviceFontPtr = CountedPtr<DeviceFont>;

// The fonts that every device has. Metafiles refer to them by these numbers.
enum class StockFont : int { system = 13, deviceDefault = 14, userInterface = 17 };
DeviceFontPtr stockFont(StockFont which);

}  // namespace varnock
