#include "platform/text/characters.h"

#include <unicode/ubidi.h>
#include <unicode/uchar.h>
#include <unicode/utf16.h>

#include <algorithm>

namespace varnock {

namespace {

// Returns `mapped`, or `original` if `mapped` takes two units.
char16_t oneUnit(UChar32 mapped, char16_t original) noexcept {
    return mapped <= 0xFFFF ? static_cast<char16_t>(mapped) : original;
}

}  // namespace

namespace characters {

bool isBlankBeyondAscii(char16_t character) noexcept {
    return u_isblank(character);
}
bool isAlphaBeyondAscii(char16_t character) noexcept {
    return u_isalpha(character);
}
bool isDigitBeyondAscii(char16_t character) noexcept {
    return u_isdigit(character);
}
bool isMarkBeyondAscii(char16_t character) noexcept {
    // Counts joiners as marks: these invisible characters are parts of words, for instance in Persian, and
    // only choose the forms of adjacent letters.
    return (U_GET_GC_MASK(character) & U_GC_M_MASK) != 0 ||
           u_hasBinaryProperty(character, UCHAR_JOIN_CONTROL);
}
char16_t toUpperBeyondAscii(char16_t character) noexcept {
    return oneUnit(u_toupper(character), character);
}
char16_t toLowerBeyondAscii(char16_t character) noexcept {
    return oneUnit(u_tolower(character), character);
}

}  // namespace characters

std::size_t countLeadingSpaces(TextView text) noexcept {
    std::size_t count = 0;
    while (count < text.size() && isBlankChar(text[count])) ++count;
    return count;
}

TextView withoutTrailingBlanks(TextView text) noexcept {
    while (!text.empty() && isBlankChar(text.back())) text.remove_suffix(1);
    return text;
}

TextView trimmed(TextView text) noexcept {
    text.remove_prefix(countLeadingSpaces(text));
    return withoutTrailingBlanks(text);
}

bool isReadFromRight(TextView text) noexcept {
    // Returns early for most values, which begin with a Latin letter or have no letters.
    const auto first = std::ranges::find_if(text, [](char16_t c) { return c >= 0x80 || isAsciiLetter(c); });
    if (first == text.end() || *first < 0x80) return false;
    return ubidi_getBaseDirection(&*first, static_cast<int32_t>(text.end() - first)) == UBIDI_RTL;
}

bool isReadableText(TextView text) noexcept {
    constexpr std::uint32_t unreadable = U_GC_CC_MASK | U_GC_CN_MASK | U_GC_CO_MASK | U_GC_CS_MASK;
    constexpr UChar32 replacement = 0xFFFD;  // replaces invalid bytes when narrow text is converted
    for (std::size_t at = 0; at < text.size();) {
        UChar32 character = 0;
        U16_NEXT(text.data(), at, text.size(), character);
        if (U_GET_GC_MASK(character) & unreadable || character == replacement) return false;
    }
    return true;
}

std::size_t newlineLength(TextView text) noexcept {
    if (text.empty() || !isLineBreak(text[0])) return 0;
    return text.size() > 1 && isLineBreak(text[1]) && text[1] != text[0] ? 2 : 1;
}

}  // namespace varnock
