// Replacements for fonts that show symbols in place of letters, on machines without these fonts. Forms, for
// instance, tick their boxes with a "þ" in Wingdings.
#pragma once

#include "platform/text/string.h"

namespace varnock {

struct SymbolLetters {
    TextView family;  // in lower case
    TextView letters;
    TextView symbols;

    // Returns the symbol that the font shows for this character, or the character itself if the font shows no
    // known symbol.
    char32_t symbolFor(char32_t character) const;
    // Returns null if the family isn't such a font. Ignores case.
    static const SymbolLetters* of(TextView family) noexcept;
};

}  // namespace varnock
