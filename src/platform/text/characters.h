// Classes and case of single characters, for every script. Each function works on one UTF-16 unit, so that
// positions stay the same when a text is converted.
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
// Returns the value of a hexadecimal digit in either case, or -1 for any other character.
constexpr int hexDigitValue(char16_t c) noexcept {
    if (isAsciiDigit(c)) return c - u'0';
    const char16_t lower = c | 0x20;
    return lower >= u'a' && lower <= u'f' ? lower - u'a' + 10 : -1;
}
// Whether the unit is the first (high) or second (low) half of a character beyond U+FFFF.
constexpr bool isHighSurrogate(char16_t c) noexcept {
    return (c & 0xFC00) == 0xD800;
}
constexpr bool isLowSurrogate(char16_t c) noexcept {
    return (c & 0xFC00) == 0xDC00;
}
constexpr bool isLineBreak(char16_t c) noexcept {
    return c == u'\r' || c == u'\n';
}
// Whether the character begins a new line in displayed text. Includes the line ends of word processors, old
// systems and the web.
constexpr bool beginsNewLine(char16_t c) noexcept {
    return (c >= u'\n' && c <= u'\r') || c == u'\u0085' || c == u'\u2028' || c == u'\u2029';
}

// Whether the character is a space, a tab or a blank of another script. False for line breaks.
inline bool isBlankChar(char16_t c) noexcept {
    return c < 0x80 ? c == u' ' || c == u'\t' : characters::isBlankBeyondAscii(c);
}
inline bool isAlphaChar(char16_t c) noexcept {
    return c < 0x80 ? isAsciiLetter(c) : characters::isAlphaBeyondAscii(c);
}
inline bool isDigitChar(char16_t c) noexcept {
    return c < 0x80 ? isAsciiDigit(c) : characters::isDigitBeyondAscii(c);
}
// Whether the character is an accent or another mark that belongs to the letter before it.
inline bool isCombiningMark(char16_t c) noexcept {
    return c >= 0x80 && characters::isMarkBeyondAscii(c);
}
// Whether the character can be part of a word. Includes marks, because many scripts write vowels as marks.
inline bool isAlphaOrDigitChar(char16_t c) noexcept {
    return isAlphaChar(c) || isDigitChar(c) || isCombiningMark(c);
}

// Whether a typed character can mean `written`, the locale's separator of digit groups. Accepts any blank or
// apostrophe for any other, because keyboards lack those of many locales.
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

// Returns the number of blanks at the start of the text.
std::size_t countLeadingSpaces(TextView text) noexcept;
// Removes blanks at the end, which records don't store and comparisons ignore.
TextView withoutTrailingBlanks(TextView text) noexcept;
TextView trimmed(TextView text) noexcept;
// Whether the text consists of blanks. True for an empty text.
inline bool isBlankString(TextView text) noexcept {
    return countLeadingSpaces(text) == text.size();
}

// Whether the text is read from right to left. The first letter with a direction decides this for the whole
// paragraph.
bool isReadFromRight(TextView text) noexcept;

// Whether the text is readable. If it contains control characters, halves of characters or unassigned codes,
// it is probably binary data.
bool isReadableText(TextView text) noexcept;

// Returns the length of the line end at the start of the text: 0 if there is none, 1, or 2 for a carriage
// return and a line feed in either order.
std::size_t newlineLength(TextView text) noexcept;

}  // namespace varnock
