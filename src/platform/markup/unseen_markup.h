// What nobody sees of a text with markup, and what may be most of it: pictures, which are written as letters
// and digits, styles, scripts and comments.
#pragma once

#include <span>
#include <string>

#include "platform/text/string.h"

namespace varnock {

// Leaves them out of a rich text (RTF) and of HTML. The marks of HTML's pictures stay.
void removeUnseenMarkup(std::u16string& text);

// By the beginning of a text, in UTF-8 or UTF-16.
bool mayHaveUnseenMarkup(std::span<const BYTE> text, bool isUtf8) noexcept;

}  // namespace varnock
