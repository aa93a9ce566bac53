#include "database/tables/expression_tables.h"

#include <algorithm>
#include <vector>

#include "database/engine/engine_properties.h"
#include "database/engine/sql_tokens.h"

namespace varnock {

namespace {

struct NamePlace {
    TextView text;
    bool isQuoted;
};

struct NestedQuery {
    std::size_t firstName;
    bool namesTables = false;
    bool hasOwnTable = false;
};

bool isAnyOf(TextView word, std::initializer_list<TextView> words) {
    return std::ranges::any_of(words, [&](TextView each) { return isSameEngineName(word, each); });
}

bool endsTables(TextView word) {
    return isAnyOf(word, {u"select", u"on", u"using", u"where", u"group", u"having", u"order"});
}

bool isQuotedName(const SqlToken& token) {
    return token.kind == SqlToken::Kind::quoted && token.text.size() > 2 &&
           TextView(u"\"`[").find(token.text[0]) != TextView::npos;
}

// The closing mark stands twice for itself.
CString inMarks(TextView name, char16_t opening, char16_t closing) {
    CString result(TextView(&opening, 1));
    for (const char16_t c : name) {
        result += c;
        if (c == closing) result += c;
    }
    return result + closing;
}

CString withoutMarks(TextView quoted) {
    CString result;
    for (std::size_t i = 1; i + 1 < quoted.size(); ++i) {
        result += quoted[i];
        if (quoted[i] == quoted.back()) ++i;
    }
    return result;
}

// Whether the token behind a table gives it another name.
bool isAlias(const SqlToken& token) {
    if (token.kind == SqlToken::Kind::quoted) return true;
    const char16_t first = token.text.front();
    const bool isWord = token.kind == SqlToken::Kind::code && (isAlphaOrDigitChar(first) || first == u'_');
    return isWord && !endsTables(token.text) &&
           !isAnyOf(token.text,
                    {u"join", u"inner", u"left", u"right", u"full", u"cross", u"natural", u"union", u"except",
                     u"intersect", u"limit", u"offset", u"fetch", u"for", u"window"});
}

std::vector<NamePlace> findQualifiers(TextView expression, TextView table, bool forMySql) {
    std::vector<SqlToken> tokens;
    while (!expression.empty()) {
        const SqlToken token = forMySql ? firstMySqlToken(expression) : firstSqlToken(expression);
        expression.remove_prefix(token.text.size());
        if (token.kind == SqlToken::Kind::code || token.kind == SqlToken::Kind::quoted ||
            token.kind == SqlToken::Kind::literal) {
            tokens.push_back(token);
        }
    }
    const auto isPoint = [&](std::size_t i) { return i < tokens.size() && tokens[i].text == u"."; };
    std::vector<NamePlace> names;
    std::vector<NestedQuery> open{{0}};
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        const TextView text = tokens[i].text;
        const bool isQuoted = isQuotedName(tokens[i]);
        if (text == u"(") {
            open.push_back({names.size()});
        } else if (text == u")" && open.size() > 1) {
            if (open.back().hasOwnTable) names.resize(open.back().firstName);
            open.pop_back();
        } else if (isAnyOf(text, {u"from", u"join"})) {
            open.back().namesTables = true;
        } else if (endsTables(text)) {
            open.back().namesTables = false;
        } else if (isSameEngineName(isQuoted ? withoutMarks(text) : CString(text), table)) {
            if (!isPoint(i + 1)) {
                const bool hasAlias = i + 1 < tokens.size() && isAlias(tokens[i + 1]);
                open.back().hasOwnTable |= open.back().namesTables && !hasAlias;
            } else if (i == 0 || !isPoint(i - 1)) {
                names.push_back({text, isQuoted});
            }
        }
    }
    return names;
}

}  // namespace

CString renameTableInExpression(TextView expression, TextView oldName, TextView newName,
                                const std::function<CString()>& quoted) {
    CString result;
    const char16_t* copied = expression.data();
    // Only there a backslash in a literal matters.
    const bool forMySql = expression.find(u'\\') != TextView::npos && quoted().view().starts_with(u'`');
    for (const NamePlace& name : findQualifiers(expression, oldName, forMySql)) {
        result += TextView(copied, static_cast<std::size_t>(name.text.data() - copied));
        result += name.isQuoted ? inMarks(newName, name.text.front(), name.text.back()) : quoted();
        copied = name.text.data() + name.text.size();
    }
    return result + expression.substr(static_cast<std::size_t>(copied - expression.data()));
}

}  // namespace varnock
