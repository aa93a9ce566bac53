// The order of texts for people, under the user's locale. Sorted data that is stored depends on it.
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
// Beside ignoreCase, for values: Turkish and Azeri have "ı" for the small letter of "I", but "IF" is "if"
// there, too.
inline constexpr DWORD asInLanguage = 2;

int compareStringLocale(DWORD flags, TextView a, TextView b);
// Bytes that order under memcmp as `compareStringLocale` orders the texts. The last one is the only 0.
void appendSortKeyLocale(DWORD flags, TextView text, std::vector<BYTE>& key);
// The letters by which asInLanguage compares.
char16_t toSmallLetterLocale(char16_t character);
char16_t toCapitalLetterLocale(char16_t character);

}  // namespace varnock
