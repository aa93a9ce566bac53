#include "query_engine/drivers/sqlite_query_text.h"

#include <ranges>

#include "database/engine/engine_properties.h"

namespace varnock::engine {

namespace {

TextView nameIn(const SqlToken& token) {
    const bool isQuoted = token.kind == SqlToken::Kind::quoted && token.isClosed;
    return isQuoted ? token.text.substr(1, token.text.size() - 2) : token.text;
}

}  // namespace

SqliteQueryText::SqliteQueryText(TextView statement) {
    using enum SqlToken::Kind;
    std::vector<std::size_t> open;
    while (!statement.empty()) {
        const SqlToken token = firstSqlToken(statement);
        statement.remove_prefix(token.text.size());
        if (token.kind == space || token.kind == lineComment || token.kind == blockComment) continue;
        const std::size_t at = tokens_.size();
        tokens_.push_back({token, at + 1});
        if (isAny(at, {u"(", u"CASE"})) open.push_back(at);
        if (!open.empty() && closes(at, open.back())) {
            tokens_[open.back()].next = at + 1;
            open.pop_back();
        }
    }
    // Gives up if a parenthesis or CASE is never closed.
    if (!open.empty()) tokens_.clear();
    for (std::size_t i = 1; i < tokens_.size(); ++i) {
        std::size_t query = i + 1;
        while (isAny(query, {u"NOT", u"MATERIALIZED"})) ++query;
        if (isAny(i, {u"AS"}) && isQuery(query)) named_.emplace_back(nameIn(tokens_[i - 1]), query);
    }
}

bool SqliteQueryText::calculatesNumber(TextView column) {
    const Range all{0, tokens_.size()};
    // Gives up on "CREATE VIEW name(columns) AS", which gives the columns other names than the query does.
    const std::size_t query = find(all, {u"AS"});
    if (isAny(0, {u"CREATE"}) && isAny(query - 1, {u")"})) return false;
    steps_ = 0;
    return isNumber(all, column);
}

TextView SqliteQueryText::textNamed(TextView column) const {
    for (std::size_t i = 0; i < tokens_.size(); ++i) {
        const Token& token = tokens_[i];
        if (token.kind == SqlToken::Kind::literal && token.isClosed && isNamed(skipAs(i + 1), column))
            return token.text.substr(1, token.text.size() - 2);
    }
    return {};
}

bool SqliteQueryText::isAny(std::size_t token, const Words& words) const {
    return token < tokens_.size() && std::ranges::any_of(words, [&](TextView word) {
               return isSameEngineName(tokens_[token].text, word);
           });
}

std::size_t SqliteQueryText::skipAs(std::size_t token) const {
    return isAny(token, {u"AS"}) ? token + 1 : token;
}

bool SqliteQueryText::isNamed(std::size_t token, TextView name) const {
    return token < tokens_.size() && isSameEngineName(nameIn(tokens_[token]), name);
}

std::size_t SqliteQueryText::find(Range range, const Words& words) const {
    std::size_t at = range.begin;
    while (at < range.end && !isAny(at, words)) at = tokens_[at].next;
    return std::min(at, range.end);
}

std::vector<SqliteQueryText::Range> SqliteQueryText::split(Range range, const Words& separators) const {
    std::vector<Range> pieces;
    for (std::size_t begin = range.begin; begin < range.end; begin = pieces.back().end + 1)
        pieces.push_back({begin, find({begin, range.end}, separators)});
    return pieces;
}

bool SqliteQueryText::isOperator(std::size_t token) const {
    return isAny(token, {u"+", u"-", u"*", u"/", u"%", u"&", u"|", u"<", u">", u"=", u"!", u"AND", u"OR",
                         u"NOT", u"IS", u"IN", u"LIKE", u"GLOB", u"BETWEEN"});
}

// Whether the token closes a parenthesis or CASE. `END` closes a `CASE`, unless an operand is expected there:
// then it is a column.
bool SqliteQueryText::closes(std::size_t token, std::size_t opening) const {
    if (isAny(opening, {u"("})) return isAny(token, {u")"});
    return isAny(token, {u"END"}) && !isOperator(token - 1) &&
           !isAny(token - 1, {u"CASE", u"WHEN", u"THEN", u"ELSE", u"."});
}

bool SqliteQueryText::isQuery(std::size_t opening) const {
    return isAny(opening, {u"("}) && isAny(opening + 1, {u"SELECT", u"WITH"});
}

SqliteQueryText::Column SqliteQueryText::columnIn(Range text) const {
    if (isAny(text.begin, {u"DISTINCT", u"ALL"})) ++text.begin;
    if (text.begin >= text.end) return {{}, text};
    const std::size_t last = text.end - 1;
    if (last == text.begin || isAny(last - 1, {u"."})) return {nameIn(tokens_[last]), text};
    if (isAny(last - 1, {u"AS"})) return {nameIn(tokens_[last]), {text.begin, last - 1}};
    if (isAny(last - 1, {u")", u"END"}) && !isAny(last, {u")"}))
        return {nameIn(tokens_[last]), {text.begin, last}};
    // Without an alias, SQLite names the column after its text in the query.
    const char16_t* const start = tokens_[text.begin].text.data();
    return {{start, tokens_[last].text.data() + tokens_[last].text.size()}, text};
}

const std::vector<SqliteQueryText::Part>& SqliteQueryText::partsOf(Range query) {
    const auto [found, isNew] = parts_.try_emplace(query.begin);
    if (!isNew) return found->second;
    for (const Range& part : split(query, {u"UNION", u"INTERSECT", u"EXCEPT"})) {
        const std::size_t select = find(part, {u"SELECT"});
        const std::size_t end =
            find({select, part.end}, {u"WHERE", u"GROUP", u"HAVING", u"WINDOW", u"ORDER", u"LIMIT"});
        const std::size_t from = find({select, end}, {u"FROM"});
        std::vector<Column> columns;
        for (const Range& column : split({select + 1, from}, {u","})) columns.push_back(columnIn(column));
        found->second.push_back({std::move(columns), {from + 1, end}});
    }
    return found->second;
}

bool SqliteQueryText::isNumber(Range query, std::optional<TextView> column) {
    if (++steps_ > 1000) return false;
    const std::vector<Part>& parts = partsOf(query);
    if (parts.empty()) return false;
    const std::vector<Column>& first = parts.front().columns;
    const auto isAll = [](const Column& one) { return one.name == u"*"; };
    bool isFound = false;
    for (std::size_t i = 0; i < (column ? first.size() : 1); ++i) {
        if (column && !isSameEngineName(first[i].name, *column)) continue;
        isFound = true;
        // The other parts of a UNION have the column in the same place.
        for (const Part& part : parts) {
            if (i >= part.columns.size() || (parts.size() > 1 && std::ranges::any_of(part.columns, isAll)) ||
                !isNumber(part.columns[i].expression, part.sources))
                return false;
        }
    }
    return isFound || (column && parts.size() == 1 && std::ranges::any_of(first, isAll) &&
                       isNumberOf(parts.front().sources, {}, *column));
}

bool SqliteQueryText::isNumber(Range expression, Range sources) {
    if (++steps_ > 1000) return false;
    std::optional<std::size_t> operand;
    bool isSigned = false, isJoined = false, isBehindOperator = true;
    for (std::size_t at = expression.begin; at < expression.end; at = tokens_[at].next) {
        if (isBehindOperator) {
            if (isAny(at, {u"NOT"})) return !isJoined;
            isSigned |= isAny(at, {u"-", u"~"});
            isBehindOperator = isAny(at, {u"-", u"~", u"+"});
            if (!isBehindOperator && !operand) operand = at;
        } else if ((isAny(at, {u"|"}) && isAny(at + 1, {u"|"})) ||
                   (isAny(at, {u"-"}) && isAny(at + 1, {u">"}))) {
            // The operators || and ->, which join texts and read JSON, bind more closely than all others.
            isJoined = isBehindOperator = true;
            while (isAny(at + 1, {u"|", u">"})) ++at;
        } else if (isOperator(at)) {
            return true;
        }
    }
    return operand && !isJoined && (isSigned || isOperandNumber(*operand, sources));
}

bool SqliteQueryText::isOperandNumber(std::size_t operand, Range sources) {
    const auto areNumbers = [&](auto&& expressions) {
        return !expressions.empty() &&
               std::ranges::all_of(expressions, [&](Range one) { return isNumber(one, sources); });
    };
    const Token& token = tokens_[operand];
    if (token.kind == SqlToken::Kind::literal) return false;
    if (isAsciiDigit(token.text.front())) return true;
    if (isQuery(operand)) return isNumber(inside(operand), std::nullopt);
    if (isAny(operand, {u"("})) return isNumber(inside(operand), sources);
    if (isAny(operand, {u"CASE"})) {
        std::vector<Range> results = split(inside(operand), {u"THEN", u"ELSE"});
        for (Range& result : results) result.end = find(result, {u"WHEN"});
        return areNumbers(results | std::views::drop(1));
    }
    if (isAny(operand + 1, {u"("})) {
        if (isAny(operand, {u"sum", u"total", u"avg", u"count", u"round", u"abs", u"length", u"row_number",
                            u"rank", u"exists"}))
            return true;
        const Range given = inside(operand + 1);
        if (isAny(operand, {u"CAST"}))
            return isAny(find(given, {u"AS"}) + 1,
                         {u"int", u"integer", u"real", u"float", u"double", u"numeric", u"decimal"});
        return isAny(operand, {u"coalesce", u"ifnull", u"nullif", u"max", u"min"}) &&
               areNumbers(split(given, {u","}));
    }
    const bool isQualified = isAny(operand + 1, {u"."}) && operand + 2 < tokens_.size();
    return isNumberOf(sources, isQualified ? nameIn(token) : TextView(),
                      nameIn(tokens_[isQualified ? operand + 2 : operand]));
}

// Whether a query among the sources calculates the column and gives only numbers.
bool SqliteQueryText::isNumberOf(Range sources, TextView table, TextView column) {
    return std::ranges::any_of(split(sources, {u",", u"JOIN"}), [&](Range source) {
        std::size_t query = source.begin;
        if (!isQuery(query)) {
            const auto named = std::ranges::find_if(
                named_, [&](const auto& one) { return isNamed(source.begin, one.first); });
            if (named == named_.end()) return false;
            query = named->second;
        }
        const std::size_t alias = skipAs(tokens_[source.begin].next);
        return (table.empty() || isNamed(source.begin, table) || isNamed(alias, table)) &&
               isNumber(inside(query), column);
    });
}

}  // namespace varnock::engine
