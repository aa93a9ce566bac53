#include "fields/values/formatted_parts.h"

#include <algorithm>

namespace varnock {

void assignJoined(CString& text, std::initializer_list<TextView> pieces) {
    std::size_t length = 0;
    for (const TextView piece : pieces) length += piece.size();
    char16_t* next = text.writable(static_cast<LONG>(length));
    for (const TextView piece : pieces) next = std::copy(piece.begin(), piece.end(), next);
}

CString FormattedParts::joined() const {
    if (leadingFixed.shown.empty() && leadingFloating.shown.empty() && trailingFloating.shown.empty() &&
        trailingFixed.shown.empty()) {
        return text;
    }
    CString result;
    assignJoined(result, {leadingFixed.shown, leadingFloating.shown, text, trailingFloating.shown,
                          trailingFixed.shown});
    return result;
}

}  // namespace varnock
