// Conversion of narrow text: UTF-8, and the text of old files, modules and drivers in the code page that is
// set for it.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/string.h"

namespace varnock {

using CodePage = WORD;

inline constexpr CodePage utf16CodePage = 1200;
inline constexpr CodePage utf8CodePage = 65001;

// The code page of narrow text, at first 1252. Setting an unknown code page returns false and changes
// nothing.
CodePage ansiCodePage() noexcept;
bool setAnsiCodePage(CodePage codePage);

// Returns the code page of texts in fonts with this character set, or 0 if the set has none.
CodePage codePageOfCharSet(LONG charSet) noexcept;

// Characters that can't be converted become "?" in narrow text and U+FFFD in wide text.
std::string toMultiByte(TextView text, CodePage codePage = ansiCodePage());
CString toWideString(std::string_view text, CodePage codePage = ansiCodePage());

// Whether the byte is the first of a character with two bytes.
bool isLeadByte(BYTE byte, CodePage codePage = ansiCodePage()) noexcept;

std::string toUtf8(TextView text);
// Converts UTF-8 text. Invalid bytes become U+FFFD.
CString fromUtf8(std::string_view text);
bool isUtf8(std::string_view text) noexcept;

}  // namespace varnock
