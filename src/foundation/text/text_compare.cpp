#include "foundation/text/text_compare.h"

#include "platform/text/characters.h"

namespace varnock {

namespace {

bool areEqual(TextView a, TextView b, DWORD flags) {
    return compareStringLocale(flags, a, b) == stringsAreEqual;
}

}  // namespace

int compareStrings(TextView a, TextView b) {
    return compareStringLocale(0, a, b) - stringsAreEqual;
}

int compareStringsNoCase(TextView a, TextView b) {
    return compareStringLocale(ignoreCase, a, b) - stringsAreEqual;
}

int compareTextValues(TextView a, TextView b, bool matchCase) {
    return compareStringLocale(flagsOfValues(matchCase), a, b) - stringsAreEqual;
}

bool startsWith(TextView text, TextView prefix, DWORD flags) {
    return prefix.size() <= text.size() && areEqual(text.substr(0, prefix.size()), prefix, flags);
}

bool endsWith(TextView text, TextView suffix, bool matchCase) {
    return suffix.size() <= text.size() &&
           areEqual(text.substr(text.size() - suffix.size()), suffix, matchCase ? 0 : ignoreCase);
}

bool matchWildcard(TextView text, TextView pattern, DWORD flags) {
    const auto capital = flags & asInLanguage ? toCapitalLetterLocale : toUpperChar;
    const auto same = [=](char16_t a, char16_t b) {
        return a == b || (flags & ignoreCase && capital(a) == capital(b));
    };
    // Retries only the last "*", because the earlier ones have already matched as little as they can.
    std::size_t at = 0, next = 0;
    std::size_t retryText = 0, retryPattern = TextView::npos;
    while (at < text.size()) {
        if (next < pattern.size() && pattern[next] == u'*') {
            retryPattern = ++next;
            retryText = at;
            continue;
        }
        if (next < pattern.size()) {
            const bool literal = pattern[next] == u'\\' && next + 1 < pattern.size();
            const std::size_t wanted = next + (literal ? 1 : 0);
            if ((!literal && pattern[wanted] == u'?') || same(text[at], pattern[wanted])) {
                ++at;
                next = wanted + 1;
                continue;
            }
        }
        if (retryPattern == TextView::npos) return false;
        at = ++retryText;
        next = retryPattern;
    }
    return pattern.find_first_not_of(u'*', next) == TextView::npos;
}

LONG findWholeWord(TextView text, TextView word, bool matchCase, bool wholeWordsOnly) {
    for (std::size_t at = 0; at + word.size() <= text.size(); ++at) {
        if (!areEqual(text.substr(at, word.size()), word, flagsOfValues(matchCase))) continue;
        const std::size_t end = at + word.size();
        const bool isWhole =
            (at == 0 || !isAlphaChar(text[at - 1])) && (end == text.size() || !isAlphaChar(text[end]));
        if (isWhole || !wholeWordsOnly) return static_cast<LONG>(at);
    }
    return -1;
}

}  // namespace varnock
