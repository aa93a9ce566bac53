// Classes and case of single characters, for every script. Each works on one UTF-16 unit, so that positions
// in a mapped text are positions in the text itself.
#pragma once

#include "platform/text/string.h"

namespace varnock {

namespace characters {
bool isBlankBeyondAscii(char16_t character) noexcept;
bool isAlphaBeyondAscii(char16_t character) noexcept;
bool isDigitBeyondAscii(char16_t character) noexcept;
bool isMarkBeyondAscii(char16_t character) noexcept;
char16_t toUpperBeyondAscii(char16_t character) noexcept;
char16_t toLowerBeyondAscii(char16_t character) noexcept;
}  // namespace characters

constexpr bool isAsciiDigit(char16_t c) noexcept {
    return c >= u'0' && c <= u'9';
}
constexpr bool isAsciiLetter(char16_t c) noexcept {
    return (c | 0x20) >= u'a' && (c | 0x20) <= u'z';
}
// Of a hexadecimal digit in either case; -1 for any other character.
constexpr int hexDigitValue(char16_t c) noexcept {
    if (isAsciiDigit(c)) return c - u'0';
    const char16_t lower = c | 0x20;
    return lower >= u'a' && lower <= u'f' ? lower - u'a' + 10 : -1;
}
// The two halves of a character beyond the first 65536.
constexpr bool isHighSurrogate(char16_t c) noexcept {
    return (c & 0xFC00) == 0xD800;
}
constexpr bool isLowSurrogate(char16_t c) noexcept {
    return (c & 0xFC00) == 0xDC00;
}
constexpr bool isLineBreak(char16_t c) noexcept {
    return c == u'\r' || c == u'\n';
}
// In texts that are shown, as word processors, old systems and the web write them.
constexpr bool beginsNewLine(char16_t c) noexcept {
    return (c >= u'\n' && c <= u'\r') || c == u'\u0085' || c == u'\u2028' || c == u'\u2029';
}

// Space, tab and the blanks of other scripts; no line breaks.
inline bool isBlankChar(char16_t c) noexcept {
    return c < 0x80 ? c == u' ' || c == u'\t' : characters::isBlankBeyondAscii(c);
}
inline bool isAlphaChar(char16_t c) noexcept {
    return c < 0x80 ? isAsciiLetter(c) : characters::isAlphaBeyondAscii(c);
}
inline bool isDigitChar(char16_t c) noexcept {
    return c < 0x80 ? isAsciiDigit(c) : characters::isDigitBeyondAscii(c);
}
// An accent or the like that belongs to the letter before it.
inline bool isCombiningMark(char16_t c) noexcept {
    return c >= 0x80 && characters::isMarkBeyondAscii(c);
}
// What words are made of: marks, too, since many scripts write vowels as such.
inline bool isAlphaOrDigitChar(char16_t c) noexcept {
    return isAlphaChar(c) || isDigitChar(c) || isCombiningMark(c);
}

// Whether a character stands for the one that a locale writes between groups of digits. Keyboards have only
// the common blank and the straight apostrophe, and the locales of one country change between blanks and
// apostrophes.
inline bool isTypedFor(char16_t typed, char16_t written) noexcept {
    const auto isMark = [](char16_t c) { return c == u'\'' || c == u'\u2019' || isBlankChar(c); };
    return typed == written || (isMark(typed) && isMark(written));
}

inline char16_t toUpperChar(char16_t c) noexcept {
    if (c < 0x80) return c >= u'a' && c <= u'z' ? static_cast<char16_t>(c - 0x20) : c;
    return characters::toUpperBeyondAscii(c);
}
inline char16_t toLowerChar(char16_t c) noexcept {
    if (c < 0x80) return c >= u'A' && c <= u'Z' ? static_cast<char16_t>(c + 0x20) : c;
    return characters::toLowerBeyondAscii(c);
}

// How many blanks the text begins with.
std::size_t countLeadingSpaces(TextView text) noexcept;
// What a record keeps of a database's text, and what comparisons see of any.
TextView withoutTrailingBlanks(TextView text) noexcept;
TextView trimmed(TextView text) noexcept;
// True for an empty text as well.
inline bool isBlankString(TextView text) noexcept {
    return countLeadingSpaces(text) == text.size();
}

// Whether the first letter that has a direction is read from the right, and with it the whole paragraph.
bool isReadFromRight(TextView text) noexcept;

// False when the text holds control characters, halves of characters, or codes that stand for none: bytes
// that were taken for text.
bool isReadableText(TextView text) noexcept;

// The length of the line end that the text begins with: 0, 1, or 2 for a carriage return and a line feed in
// either order.
std::size_t newlineLength(TextView text) noexcept;

}  // namespace varnock
