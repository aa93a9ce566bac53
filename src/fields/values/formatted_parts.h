// A displayed value in up to five parts, so that numbers line up in columns and currency symbols can stand at
// the edges of the box.
#pragma once

#include <initializer_list>
#include <string>

#include "platform/text/string.h"

namespace varnock {

// Signs and symbols beside a number. The full form has everything that a value of the format can show there:
// it tells the width. The shown form has what this value shows.
struct SymbolPart {
    std::u16string full;
    std::u16string shown;

    void append(TextView text, bool isShown) {
        full += text;
        if (isShown) shown += text;
    }
    void prepend(char16_t character, bool isShown) {
        full.insert(full.begin(), character);
        if (isShown) shown.insert(shown.begin(), character);
    }
    void clear() noexcept {
        full.clear();
        shown.clear();
    }
};

struct FormattedParts {
    SymbolPart leadingFixed;  // fixed parts stand at the edges of the box, floating ones beside the text
    SymbolPart leadingFloating;
    SymbolPart trailingFloating;
    SymbolPart trailingFixed;
    // Whether a fixed symbol keeps the sign between itself and the number.
    bool leadingFixedSignInside = true;
    bool trailingFixedSignInside = true;
    CString text;

    // `text` stays: the next value is written into its memory.
    void clearSymbols() noexcept {
        leadingFixed.clear();
        leadingFloating.clear();
        trailingFloating.clear();
        trailingFixed.clear();
        leadingFixedSignInside = trailingFixedSignInside = true;
    }
    CString joined() const;
};

// In one step, into the memory that the text has. None of the pieces is part of it.
void assignJoined(CString& text, std::initializer_list<TextView> pieces);

}  // namespace varnock
