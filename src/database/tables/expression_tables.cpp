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

// Doubles the closing mark inside the name.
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

// Whether the token after a table's name is an alias.
bool isAlias(const SqlToken& token) {
    if (token.kind == SqlToken::Kind::quoted) return true;
    const char16_t first = token.text.front();
    const bool isWord = token.kind == SqlToken::Kind::code && (isAlphaOrDigitChar(first) || first == u'_');
    return isWord && !endsTables(token.text) &&
           !isAnyOf(token.text,
                    {u"join", u"inner", u"left", u"right", u"full", u"cross", u"natural", u"union", u"except",
                     u"intersect", u"limit", u"offset", u"fetch", u"for", u"window"});
}

// Returns the tokens without spaces and comments. `forMySql`: backslashes escape characters in literals.
std::vector<SqlToken> tokensOf(TextView text, bool forMySql) {
    std::vector<SqlToken> tokens;
    while (!text.empty()) {
        const SqlToken token = forMySql ? firstMySqlToken(text) : firstSqlToken(text);
        text.remove_prefix(token.text.size());
        if (token.kind == SqlToken::Kind::code || token.kind == SqlToken::Kind::quoted ||
            token.kind == SqlToken::Kind::literal) {
            tokens.push_back(token);
        }
    }
    return tokens;
}

bool isName(const SqlToken& token, TextView name) {
    return isSameEngineName(isQuotedName(token) ? withoutMarks(token.text) : CString(token.text), name);
}

std::vector<NamePlace> findQualifiers(const std::vector<SqlToken>& tokens, TextView table) {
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
        } else if (isName(tokens[i], table)) {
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

// Returns the places where a FROM clause defines or uses the alias `table`. Returns none if the definition
// has no quotation marks, because the name could then be that of another table.
std::vector<NamePlace> findAlias(const std::vector<SqlToken>& tokens, TextView table) {
    std::vector<NamePlace> names;
    bool isGiven = false;
    std::size_t depth = 0, depthOfQuery = 0;
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        const TextView text = tokens[i].text;
        if (text == u"(") ++depth;
        if (text == u")" && depth > 0 && depth-- == depthOfQuery) depthOfQuery = 0;
        if (depthOfQuery == 0 && isAnyOf(text, {u"select"})) depthOfQuery = depth;
        if (i == 0 || depthOfQuery > 0 || !isName(tokens[i], table)) continue;
        const bool isQuoted = isQuotedName(tokens[i]);
        if (i + 1 == tokens.size() || tokens[i + 1].text != u".") {
            const SqlToken& before = tokens[i - 1];
            if (!isQuoted || !(isQuotedName(before) || isAnyOf(before.text, {u"as", u")"}))) continue;
            isGiven = true;
        } else {
            std::size_t first = i;
            while (first > 0 && tokens[first - 1].text == u"(") --first;
            const bool isSchema = first == 0 || isAnyOf(tokens[first - 1].text, {u"join", u"straight_join",
                                                                                 u",", u"only", u"lateral"});
            if (isSchema || tokens[i - 1].text == u".") continue;
        }
        names.push_back({text, isQuoted});
    }
    return isGiven ? names : std::vector<NamePlace>();
}

CString withNewName(TextView text, const std::vector<NamePlace>& places, TextView newName,
                    const std::function<CString()>& quoted) {
    CString result;
    const char16_t* copied = text.data();
    for (const NamePlace& name : places) {
        result += TextView(copied, static_cast<std::size_t>(name.text.data() - copied));
        result += name.isQuoted ? inMarks(newName, name.text.front(), name.text.back()) : quoted();
        copied = name.text.data() + name.text.size();
    }
    return result + text.substr(static_cast<std::size_t>(copied - text.data()));
}

bool isForMySql(TextView text, const std::function<CString()>& quoted) {
    return text.find(u'\\') != TextView::npos && quoted().view().starts_with(u'`');
}

}  // namespace

CString renameTableInExpression(TextView expression, TextView oldName, TextView newName,
                                const std::function<CString()>& quoted) {
    const std::vector<SqlToken> tokens = tokensOf(expression, isForMySql(expression, quoted));
    return withNewName(expression, findQualifiers(tokens, oldName), newName, quoted);
}

CString renameTableInFromClause(TextView clause, TextView oldName, TextView newName,
                                const std::function<CString()>& quoted) {
    const std::vector<SqlToken> tokens = tokensOf(clause, isForMySql(clause, quoted));
    return withNewName(clause, findAlias(tokens, oldName), newName, quoted);
}

}  // namespace varnock
