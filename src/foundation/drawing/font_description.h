// Font settings for a text, which needn't include all of them: a mask tells which ones are set.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Bits of FontDescription::mask.
namespace fontGroup {
inline constexpr DWORD weight = 0x1;
inline constexpr DWORD italic = 0x2;
inline constexpr DWORD underline = 0x4;
inline constexpr DWORD strikeout = 0x8;
inline constexpr DWORD face = 0x20000000;
inline constexpr DWORD size = 0x80000000;
inline constexpr DWORD all = face | size | italic | underline | strikeout | weight;
}  // namespace fontGroup

struct FontDescription {
    DWORD mask = 0;  // the settings that are set, as bits of `fontGroup`
    CString faceName;
    DWORD pitchAndFamily = 0;  // low byte: family in the upper half, pitch in the lower
    DWORD faceValue = 0;       // stored with the face, and otherwise unused
    DWORD size = 0;            // twips
    DWORD effects = 0;         // the bits of italic, underline and strikeout
    DWORD weight = 0;

    friend bool operator==(const FontDescription&, const FontDescription&) = default;
};

inline bool fontDescriptionEquals(const FontDescription& a, const FontDescription& b) {
    return a == b;
}
// Copies the settings that are set in `source` to `target`, whose other settings stay unchanged.
void mergeFontDescription(FontDescription& target, const FontDescription& source);

}  // namespace varnock
