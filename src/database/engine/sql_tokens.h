// Tells the code of an SQL text from its literals, quoted names and comments, in the common dialects.
#pragma once

#include <algorithm>

#include "platform/text/characters.h"

namespace varnock {

struct SqlToken {
    // A word, or any other single character, is code.
    enum class Kind { code, space, literal, quoted, lineComment, blockComment };

    Kind kind;
    TextView text;
    bool isClosed = true;
};

// A quoted text, up to its closing mark. The mark at `opening` may stand twice for itself, or behind a
// backslash.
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

// A comment that ends with its line.
inline SqlToken lineCommentToken(TextView text) noexcept {
    return {SqlToken::Kind::lineComment, text.substr(0, text.find_first_of(u"\r\n"))};
}

// The token that the text, which isn't empty, begins with.
inline SqlToken firstSqlToken(TextView text) noexcept {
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
        // A name, unless it is what PostgreSQL writes between brackets.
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

// The same for MySQL and MariaDB. `backslashes`: they escape in literals; `quotesNames`: double quotes do.
inline SqlToken firstMySqlToken(TextView text, bool backslashes = true, bool quotesNames = false) noexcept {
    using Kind = SqlToken::Kind;
    const char16_t first = text.front();
    if (first == u'\'' || (first == u'"' && !quotesNames))
        return quotedSqlToken(Kind::literal, text, 0, backslashes);
    if (first == u'#') return lineCommentToken(text);
    // Two minus signs need a blank behind them, and some comments hold code for certain versions.
    const bool isCode = (text.starts_with(u"--") && text.size() > 2 && text[2] > u' ') ||
                        text.starts_with(u"/*!") || text.starts_with(u"/*M!");
    return isCode ? SqlToken{Kind::code, text.substr(0, 1)} : firstSqlToken(text);
}

}  // namespace varnock
