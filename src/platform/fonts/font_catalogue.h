// The catalogue of installed fonts, which finds a face for a font description.
#pragma once

#include <string>
#include <vector>

#include "platform/fonts/device_font.h"
#include "platform/fonts/font_face.h"

namespace varnock {

// What to tell hosts if texts can't be measured or drawn.
inline constexpr TextView noFontAdvice =
    u"No font can be read here. Install some, such as Debian's fonts-liberation, unless too many files are "
    u"open.";

class FontCatalogue {
public:
    // From now on, uses only fonts in these folders, or all installed fonts if `folders` is empty. Existing
    // fonts keep their faces.
    static void useFolders(const std::vector<std::string>& folders);

    // Returns a face of the wanted family, or else of a family with the same widths or at least of the same
    // kind.
    static FontMatch match(const LOGFONTW& font);

    // Whether the family, or one that may replace it, is installed.
    static bool has(TextView family);

    // Returns the number of a face for a character that the chosen font lacks, or 0 if no installed font has
    // it. Glyphs contain this number in their top byte.
    static BYTE fallbackFor(char32_t character);
    static const FontFace& fallback(BYTE number);
};

}  // namespace varnock
