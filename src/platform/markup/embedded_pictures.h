// Pictures inside texts. They are written as letters and digits, so a page with a small one may have
// millions.
#pragma once

#include <span>
#include <string>

#include "platform/text/string.h"

namespace varnock {

// Leaves them out of a rich text (RTF), and their contents out of HTML.
void removePictures(std::u16string& text);

// By the beginning of a text, in UTF-8 or UTF-16.
bool mayHavePictures(std::span<const BYTE> text, bool isUtf8) noexcept;

}  // namespace varnock
