// Comparison and search of texts under the user's locale.
#pragma once

#include "platform/locale/compare_strings.h"

namespace varnock {

// -1, 0 or 1.
int compareStrings(TextView a, TextView b);
int compareStringsNoCase(TextView a, TextView b);

// Returns the flags for comparing values. Without `matchCase`, ignores case by the rules of the user's
// language.
constexpr DWORD flagsOfValues(bool matchCase) noexcept {
    return matchCase ? 0 : ignoreCase | asInLanguage;
}
// -1, 0 or 1.
int compareTextValues(TextView a, TextView b, bool matchCase);

bool startsWith(TextView text, TextView prefix, DWORD flags = 0);
bool endsWith(TextView text, TextView suffix, bool matchCase = true);

// "*" matches any number of characters, "?" any one; a backslash makes the next character an ordinary one.
bool matchWildcard(TextView text, TextView pattern, DWORD flags);

// Returns the first position of the word, or -1. A whole word has no letter on either side, but may have
// digits there.
LONG findWholeWord(TextView text, TextView word, bool matchCase, bool wholeWordsOnly);

}  // namespace varnock
