// Which installed face stands for a font description.
#pragma once

#include <string>
#include <vector>

#include "platform/fonts/device_font.h"
#include "platform/fonts/font_face.h"

namespace varnock {

class FontCatalogue {
public:
    // Looks only at these folders from now on; with none, at all installed fonts. Fonts that exist keep
    // their faces.
    static void useFolders(const std::vector<std::string>& folders);

    // The family itself, one of the same widths, or one of the same kind.
    static FontMatch match(const LOGFONTW& font);

    // Whether the family itself or one of the same widths is installed.
    static bool has(TextView family);

    // A face for a character that the chosen one lacks, by the number that glyphs carry in their top byte;
    // 0 when no installed font has it.
    static BYTE fallbackFor(char32_t character);
    static const FontFace& fallback(BYTE number);
};

}  // namespace varnock
