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

// Returns the code, literals and names outside all parentheses, and these parentheses themselves.
std::vector<TextView> outerSqlTokens(TextView text, bool forMySql = false) {
    std::vector<TextView> tokens;
    for (std::ptrdiff_t depth = 0; !text.empty();) {
        const SqlToken token = forMySql ? firstMySqlToken(text) : firstSqlToken(text);
        text.remove_prefix(token.text.size());
        depth -= token.text == u")";
        if (depth == 0 && !isSqlFiller(token) && token.text != u";") tokens.push_back(token.text);
        depth += token.text == u"(";
    }
    return tokens;
}

// Returns the conditions that AND joins, or the whole clause if it contains an OR.
std::vector<TextView> conditionsOf(const SQLClauses& clauses) {
    const TextView where = clauses.where;
    const std::vector<TextView> tokens = outerSqlTokens(where, clauses.areForMySql);
    const auto isWord = [](TextView word) {
        return [word](TextView token) { return isSameEngineName(token, word); };
    };
    if (std::ranges::any_of(tokens, isWord(u"OR"))) return {where};
    std::vector<TextView> conditions;
    for (auto first = tokens.begin(); first != tokens.end();) {
        const auto end = std::find_if(first, tokens.end(), isWord(u"AND"));
        if (end != first) conditions.emplace_back(first->data(), end[-1].data() + end[-1].size());
        first = end == tokens.end() ? end : end + 1;
    }
    return conditions;
}

// Returns the names in a FROM clause. Adds a single table's name again as its alias, so that "FROM Orders"
// equals "FROM Orders AS Orders".
std::vector<TextView> namesOf(TextView from) {
    std::vector<TextView> names = outerSqlTokens(from);
    std::erase_if(names, [](TextView name) { return isSameEngineName(name, u"AS"); });
    for (TextView& name : names) {
        if (name.size() > 2 && firstSqlToken(name).kind == SqlToken::Kind::quoted)
            name = name.substr(1, name.size() - 2);
    }
    if (names.size() == 1 || (names.size() == 3 && names[1] == u".")) names.push_back(names.back());
    return names;
}

// Whether both clauses name the same tables. False if `given` has parentheses, because `namesOf` ignores
// their contents.
bool readsSameTables(TextView given, TextView own) {
    return given.find(u'(') == TextView::npos && namesOf(given) == namesOf(own);
}

SQLQueryChangeRecord::Entry changeOf(const CString& given, const CString& own) {
    return given == own ? SQLQueryChangeRecord::Entry() : SQLQueryChangeRecord::Entry{true, given, {}};
}

}  // namespace

SQLClauses splitClauses(TextView statement, bool forMySql) {
    SQLClauses clauses;
    clauses.areForMySql = forMySql;
    const std::vector<TextView> tokens = outerSqlTokens(statement, forMySql);
    const auto isWord = [&](std::size_t at, TextView word) {
        return at < tokens.size() && isSameEngineName(tokens[at], word);
    };
    const std::size_t limit = isWord(1, u"DISTINCT") || isWord(1, u"ALL") ? 2 : 1;
    const bool hasLimit = isWord(limit, u"TOP") && limit + 1 < tokens.size() &&
                          (isDigitChar(tokens[limit + 1][0]) || tokens[limit + 1] == u"(");
    if (!isWord(0, u"SELECT") || hasLimit) return clauses;
    const ClauseStart* current = nullptr;
    std::size_t first = 0;
    const auto endClause = [&](std::size_t end) {
        if (current && first < end)
            clauses.*current->clause =
                TextView(tokens[first].data(), tokens[end - 1].data() + tokens[end - 1].size());
    };
    for (std::size_t at = 0; at < tokens.size(); ++at) {
        // Looks only for clauses that may follow the current one, so that a second SELECT remains a part of
        // it.
        const auto* start = std::find_if(
            current ? current + 1 : clauseStarts, std::end(clauseStarts), [&](const ClauseStart& one) {
                return isWord(at, one.word) && (one.secondWord.empty() || isWord(at + 1, one.secondWord));
            });
        if (start == std::end(clauseStarts) || (at > 0 && tokens[at - 1] == u".")) continue;
        endClause(at);
        current = start;
        first = at + (start->secondWord.empty() ? 1 : 2);
    }
    endClause(tokens.size());
    return clauses;
}

// Looks for backquotes around names, which only MySQL and MariaDB use.
bool isForMySql(TextView ownStatement) {
    return splitClauses(ownStatement).from.view().starts_with(u'`');
}

bool isWrittenAnew(const SQLClauses& given, const SQLClauses& own) {
    return given.from != own.from && !given.selectList.view().ends_with(own.selectList.view());
}

SQLQueryChangeRecord compareSqlStatements(const SQLClauses& given, const SQLClauses& own,
                                          bool& replacesSelection) {
    std::vector<TextView> added = conditionsOf(given);
    replacesSelection = std::ranges::any_of(conditionsOf(own), [&](TextView condition) {
        const auto kept = std::ranges::find(added, condition);
        if (kept == added.end()) return true;
        added.erase(kept);
        return false;
    });
    if (own.where.empty() && isWrittenAnew(given, own)) replacesSelection = true;
    CString where = replacesSelection ? given.where : CString();
    if (replacesSelection) added.clear();
    for (const TextView condition : added) {
        if (!where.empty()) where += u" AND ";
        where += condition;
    }
    return {readsSameTables(given.from, own.from) ? SQLQueryChangeRecord::Entry()
                                                  : changeOf(given.from, own.from),
            changeOf(where, {}), changeOf(given.orderBy, own.orderBy)};
}

}  // namespace varnock
