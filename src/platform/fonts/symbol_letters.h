// Fonts that have symbols in the places of letters, for machines that lack them: forms tick their boxes with
// a "þ" in Wingdings.
#pragma once

#include "platform/text/string.h"

namespace varnock {

struct SymbolLetters {
    TextView family;  // in small letters
    TextView letters;
    TextView symbols;

    // The character itself where it stands for no other.
    char32_t symbolFor(char32_t character) const;
    // None for families of real letters. Capitals don't matter.
    static const SymbolLetters* of(TextView family) noexcept;
};

}  // namespace varnock
