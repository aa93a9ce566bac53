// The sort order of texts in the user's locale. Sorted data in files depends on it.
#pragma once

#include <vector>

#include "platform/text/string.h"

namespace varnock {

// Results of compareStringLocale.
inline constexpr int stringIsLess = 1;
inline constexpr int stringsAreEqual = 2;
inline constexpr int stringIsGreater = 3;

// The flags of compareStringLocale.
inline constexpr DWORD ignoreCase = 1;
// Makes `ignoreCase` follow the user's language: in Turkish and Azeri, the small letter of "I" is "ı". Not
// for keywords, because "IF" must match "if".
inline constexpr DWORD asInLanguage = 2;

int compareStringLocale(DWORD flags, TextView a, TextView b);
// Appends bytes that `memcmp` orders as `compareStringLocale` orders the texts. Only the last byte is 0.
void appendSortKeyLocale(DWORD flags, TextView text, std::vector<BYTE>& key);
// Return the small or capital form of a letter by the rules of the user's language. In Turkish, for example,
// the small letter of "I" is "ı".
char16_t toSmallLetterLocale(char16_t character);
char16_t toCapitalLetterLocale(char16_t character);

}  // namespace varnock
