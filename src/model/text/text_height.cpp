/*
 * Replaces digits, signs and brackets by their raised or lowered characters, and leaves other
 * characters as they are.
 */
#include "model/text/text_height.h"

#include <string>

namespace varnock {

CString atHeight(TextView text, TextHeight height) {
    if (height == TextHeight::line) return text;
    // The three strings match index by index: `+` is at 10, and both `-` (11) and U+2212 (12)
    // become the same minus.
    constexpr TextView plain = u"0123456789+-\u2212=()";
    constexpr TextView raised =
        u"\u2070\u00B9\u00B2\u00B3\u2074\u2075\u2076\u2077\u2078\u2079\u207A\u207B\u207B"
        u"\u207C\u207D\u207E";
    constexpr TextView lowered =
        u"\u2080\u2081\u2082\u2083\u2084\u2085\u2086\u2087\u2088\u2089\u208A\u208B\u208B"
        u"\u208C\u208D\u208E";
    std::u16string changed(text);
    for (char16_t& c : changed) {
        const std::size_t index = plain.find(c);
        if (index != TextView::npos) c = (height == TextHeight::raised ? raised : lowered)[index];
    }
    return TextView(changed);
}

}  // namespace varnock
