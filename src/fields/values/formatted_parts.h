// A displayed value in up to five parts, so that numbers can be aligned in columns and currency symbols at
// the edges of the box.
#pragma once

#include <initializer_list>
#include <string>

#include "platform/text/string.h"

namespace varnock {

// The sign and symbols on one side of a number. `full` has all that any value of this format can show there,
// and determines the width. `shown` has only what this value shows.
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
    SymbolPart leadingFixed;  // fixed parts are at the edges of the box, floating ones next to the text
    SymbolPart leadingFloating;
    SymbolPart trailingFloating;
    SymbolPart trailingFixed;
    // Whether the sign is between the fixed currency symbol and the number, as in "$-5" and "5-$".
    bool leadingFixedSignInside = true;
    bool trailingFixedSignInside = true;
    CString text;

    // Keeps `text`, so that the next value can reuse its memory.
    void clearSymbols() noexcept {
        leadingFixed.clear();
        leadingFloating.clear();
        trailingFloating.clear();
        trailingFixed.clear();
        leadingFixedSignInside = trailingFixedSignInside = true;
    }
    CString joined() const;
};

// Replaces the text with the joined pieces and reuses its memory. No piece may be part of the text.
void assignJoined(CString& text, std::initializer_list<TextView> pieces);

}  // namespace varnock
