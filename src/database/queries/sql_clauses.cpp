#include "database/queries/sql_clauses.h"

#include "database/engine/engine_properties.h"
#include "database/engine/sql_tokens.h"

namespace varnock {

namespace {

struct ClauseStart {
    TextView word;
    TextView secondWord;
    CString SQLClauses::*clause;
};

constexpr ClauseStart clauseStarts[] = {
    {u"SELECT", {}, &SQLClauses::selectList}, {u"FROM", {}, &SQLClauses::from},
    {u"WHERE", {}, &SQLClauses::where},       {u"GROUP", u"BY", &SQLClauses::groupBy},
    {u"ORDER", u"BY", &SQLClauses::orderBy},
};

bool isSqlFiller(const SqlToken& token) {
    using Kind = SqlToken::Kind;
    return token.kind == Kind::space || token.kind == Kind::lineComment || token.kind == Kind::blockComment;
}

// The code, literals and names outside all parentheses, with these themselves.
std::vector<TextView> outerSqlTokens(TextView text) {
    std::vector<TextView> tokens;
    for (std::ptrdiff_t depth = 0; !text.empty();) {
        const SqlToken token = firstSqlToken(text);
        text.remove_prefix(token.text.size());
        depth -= token.text == u")";
        if (depth == 0 && !isSqlFiller(token) && token.text != u";") tokens.push_back(token.text);
        depth += token.text == u"(";
    }
    return tokens;
}

void noteClause(const CString& given, const CString& current, SQLQueryChangeRecord::Entry& entry) {
    if (given == current) return;
    entry.changed = true;
    entry.text = given;
}

}  // namespace

SQLClauses splitClauses(TextView statement) {
    SQLClauses clauses;
    const std::vector<TextView> tokens = outerSqlTokens(statement);
    const auto isWord = [&](std::size_t at, TextView word) {
        return at < tokens.size() && isSameEngineName(tokens[at], word);
    };
    const ClauseStart* current = nullptr;
    std::size_t first = 0;
    const auto endClause = [&](std::size_t end) {
        if (current && first < end)
            clauses.*current->clause =
                TextView(tokens[first].data(), tokens[end - 1].data() + tokens[end - 1].size());
    };
    for (std::size_t at = 0; at < tokens.size(); ++at) {
        // Each clause comes once and in its order, so that a second SELECT stays a part of the clause before
        // it.
        const auto* start = std::find_if(
            current ? current + 1 : clauseStarts, std::end(clauseStarts), [&](const ClauseStart& one) {
                return isWord(at, one.word) && (one.secondWord.empty() || isWord(at + 1, one.secondWord));
            });
        if (start == std::end(clauseStarts) || (at == 0 && start != clauseStarts) ||
            (at > 0 && tokens[at - 1] == u"."))
            continue;
        endClause(at);
        current = start;
        first = at + (start->secondWord.empty() ? 1 : 2);
    }
    endClause(tokens.size());
    return clauses;
}

void compareSqlStatements(TextView newText, TextView currentText, SQLQueryChangeRecord& changes) {
    if (newText.empty()) return;
    const SQLClauses given = splitClauses(newText);
    const SQLClauses current = splitClauses(currentText);
    noteClause(given.from, current.from, changes.from);
    noteClause(given.orderBy, current.orderBy, changes.orderBy);
    changes.where.changed = !given.where.empty();
    changes.where.text = given.where;
}

}  // namespace varnock
