#include "database/tables/expression_tables.h"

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
    bool readsTables = false;
    bool hasOwnTable = false;
};

bool isQuotedName(const SqlToken& token) {
    return token.kind == SqlToken::Kind::quoted && token.text.size() > 2 &&
           TextView(u"\"`[").find(token.text[0]) != TextView::npos;
}

std::vector<NamePlace> findQualifiers(TextView expression, TextView table) {
    std::vector<SqlToken> tokens;
    while (!expression.empty()) {
        const SqlToken token = firstSqlToken(expression);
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
        } else if (isSameEngineName(text, u"from")) {
            open.back().readsTables = true;
        } else if (isSameEngineName(isQuoted ? text.substr(1, text.size() - 2) : text, table)) {
            if (!isPoint(i + 1)) {
                open.back().hasOwnTable |= open.back().readsTables;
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
    for (const NamePlace& name : findQualifiers(expression, oldName)) {
        result += TextView(copied, static_cast<std::size_t>(name.text.data() - copied));
        result += name.isQuoted ? CString(name.text.substr(0, 1)) + newName + name.text.back() : quoted();
        copied = name.text.data() + name.text.size();
    }
    return result + expression.substr(static_cast<std::size_t>(copied - expression.data()));
}

}  // namespace varnock
