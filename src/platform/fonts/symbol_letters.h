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
    // Returns the replacements for a family of symbols, or null if the family isn't a known one. Ignores
    // case.
    static const SymbolLetters* of(TextView family) noexcept;
};

}  // namespace varnock
