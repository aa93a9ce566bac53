// Removal of invisible markup, which may be most of a text: pictures (written as letters and digits), styles,
// scripts and comments.
#pragma once

#include <span>
#include <string>

#include "platform/text/string.h"

namespace varnock {

// Removes invisible markup from a rich text (RTF) or HTML. Keeps the tags of HTML's pictures without their
// data.
void removeUnseenMarkup(std::u16string& text);

// Whether a text in UTF-8 or UTF-16 may have invisible markup. `text` can be just its beginning.
bool mayHaveUnseenMarkup(std::span<const BYTE> text, bool isUtf8) noexcept;

}  // namespace varnock
