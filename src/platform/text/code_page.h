// Narrow text: that of old files, modules and drivers, in the code page that is set for them, and UTF-8.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/string.h"

namespace varnock {

using CodePage = WORD;

inline constexpr CodePage utf16CodePage = 1200;
inline constexpr CodePage utf8CodePage = 65001;

// 1252 until it is set. False, and no change, for a code page that can't be converted.
CodePage ansiCodePage() noexcept;
bool setAnsiCodePage(CodePage codePage);

// Of texts in fonts of that character set; 0 for those that have no code page of their own.
CodePage codePageOfCharSet(LONG charSet) noexcept;

// A character that can't be converted becomes "?" in narrow and U+FFFD in wide text.
std::string toMultiByte(TextView text, CodePage codePage = ansiCodePage());
CString toWideString(std::string_view text, CodePage codePage = ansiCodePage());

// True for a byte that only makes a character together with the next one.
bool isLeadByte(BYTE byte, CodePage codePage = ansiCodePage()) noexcept;

std::string toUtf8(TextView text);
// Bytes that are no UTF-8 become U+FFFD.
CString fromUtf8(std::string_view text);
bool isUtf8(std::string_view text) noexcept;

}  // namespace varnock
