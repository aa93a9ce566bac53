// Splits an SQL text into code, literals, quoted names and comments, in the common dialects.
#pragma once

#include <algorithm>
#include <cassert>

#include "platform/text/characters.h"

namespace varnock {

struct SqlToken {
    // `code` is a word or any other single character.
    enum class Kind { code, space, literal, quoted, lineComment, blockComment };

    Kind kind;
    TextView text;
    bool isClosed = true;
};

// Returns the text up to the closing quotation mark, which is the same character as the one at `opening`.
// Inside the text, the mark is written twice or, with `backslashes`, after a backslash.
inline SqlToken quotedSqlToken(SqlToken::Kind kind, TextView text, std::size_t opening,
                               bool backslashes) noexcept {
    const char16_t mark = text[opening];
    for (std::size_t i = opening + 1; i < text.size(); ++i) {
        const bool isMark = text[i] == mark;
        if (isMark && (i + 1 == text.size() || text[i + 1] != mark)) return {kind, text.substr(0, i + 1)};
        if (isMark || (backslashes && text[i] == u'\\')) ++i;
    }
    return {kind, text, false};
}

// Returns a comment that ends with its line.
inline SqlToken lineCommentToken(TextView text) noexcept {
    return {SqlToken::Kind::lineComment, text.substr(0, text.find_first_of(u"\r\n"))};
}

// Returns the first token of the text, which must not be empty.
inline SqlToken firstSqlToken(TextView text) noexcept {
    assert(!text.empty());
    using Kind = SqlToken::Kind;
    const auto endingWith = [&](Kind kind, TextView closing, std::size_t from) {
        const std::size_t end = text.find(closing, from);
        return end == TextView::npos ? SqlToken{kind, text, false}
                                     : SqlToken{kind, text.substr(0, end + closing.size())};
    };
    const auto isInWord = [](char16_t c) { return isAlphaOrDigitChar(c) || c == u'_'; };
    const auto endOfRun = [&](std::size_t from, auto belongs) {
        return static_cast<std::size_t>(std::find_if_not(text.begin() + from, text.end(), belongs) -
                                        text.begin());
    };

    const char16_t first = text.front();
    if (first <= u' ')
        return {Kind::space, text.substr(0, endOfRun(0, [](char16_t c) { return c <= u' '; }))};
    if (first == u'\'') return quotedSqlToken(Kind::literal, text, 0, false);
    if (first == u'"' || first == u'`') return quotedSqlToken(Kind::quoted, text, 0, false);
    if (text.starts_with(u"E'") || text.starts_with(u"e'"))
        return quotedSqlToken(Kind::quoted, text, 1, true);
    if (text.starts_with(u"--")) return lineCommentToken(text);
    if (text.starts_with(u"/*")) return endingWith(Kind::blockComment, u"*/", 2);
    if (first == u'[') {
        // Treats brackets as quotation marks of a name, unless the text in them has characters that occur in
        // PostgreSQL's arrays.
        const std::size_t end = text.find_first_of(u"[]'\"{;", 1);
        if (end != TextView::npos && text[end] == u']') return {Kind::quoted, text.substr(0, end + 1)};
    }
    if (first == u'$') {
        const std::size_t end = endOfRun(1, isInWord);
        if (end < text.size() && text[end] == u'$')
            return endingWith(Kind::quoted, text.substr(0, end + 1), end + 1);
    }
    if (!isInWord(first)) return {Kind::code, text.substr(0, 1)};
    return {Kind::code, text.substr(0, endOfRun(0, [&](char16_t c) { return isInWord(c) || c == u'$'; }))};
}

// Returns the first token of a text for MySQL or MariaDB. `backslashes`: whether a backslash escapes
// characters in literals. `quotesNames`: whether double quotes enclose names instead of literals.
inline SqlToken firstMySqlToken(TextView text, bool backslashes = true, bool quotesNames = false) noexcept {
    using Kind = SqlToken::Kind;
    const char16_t first = text.front();
    if (first == u'\'' || (first == u'"' && !quotesNames))
        return quotedSqlToken(Kind::literal, text, 0, backslashes);
    if (first == u'#') return lineCommentToken(text);
    // Treats two things as code that look like comments: two minus signs without a space after them, and
    // comments with code for certain versions.
    const bool isCode = (text.starts_with(u"--") && text.size() > 2 && text[2] > u' ') ||
                        text.starts_with(u"/*!") || text.starts_with(u"/*M!");
    return isCode ? SqlToken{Kind::code, text.substr(0, 1)} : firstSqlToken(text);
}

}  // namespace varnock
