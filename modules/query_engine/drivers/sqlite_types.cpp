#include "query_engine/drivers/sqlite_types.h"

#include <sqlite3.h>

#include <limits>

#include "database/engine/sql_tokens.h"
#include "query_engine/drivers/driver.h"

namespace varnock::engine {

namespace {

TextView nameIn(const SqlToken& token) {
    const bool isQuoted = token.kind == SqlToken::Kind::quoted && token.isClosed;
    return isQuoted ? token.text.substr(1, token.text.size() - 2) : token.text;
}

bool isOneOf(std::span<const TextView> names, TextView name) {
    return std::ranges::any_of(names, [&](TextView one) { return isSameEngineName(one, name); });
}

bool givesNumber(TextView function) {
    constexpr TextView functions[] = {u"sum", u"total", u"avg", u"count", u"round", u"abs", u"length"};
    return isOneOf(functions, function);
}

// Whether what ends so may be a text although numbers went in: a call of that function, or CASE.
bool mayGiveText(TextView function) {
    // They answer what they are given, or name a subquery.
    constexpr TextView passing[] = {u"coalesce", u"ifnull", u"nullif", u"max", u"min",
                                    u"cast",     u"over",   u"from",   u"join"};
    return !function.empty() && isAsciiLetter(function.front()) && !givesNumber(function) &&
           !isOneOf(passing, function);
}

}  // namespace

std::optional<QEField> fieldDeclaredAs(const CString& declared) {
    // The first one that the declaration contains counts.
    constexpr std::pair<TextView, ValueType> types[] = {
        {u"bool", ValueType::boolean},       {u"datetime", ValueType::dateTime},
        {u"timestamp", ValueType::dateTime}, {u"date", ValueType::date},
        {u"time", ValueType::time},          {u"money", ValueType::currency},
        {u"currency", ValueType::currency},  {u"clob", ValueType::persistentMemo},
        {u"blob", ValueType::blob},          {u"char", ValueType::string},
        {u"text", ValueType::string},        {u"int", ValueType::number},
        {u"real", ValueType::number},        {u"floa", ValueType::number},
        {u"doub", ValueType::number},        {u"dec", ValueType::number},
        {u"num", ValueType::number},
    };
    const auto* found =
        std::ranges::find_if(types, [&](const auto& type) { return declared.find(type.first) >= 0; });
    if (found == std::end(types)) return {};
    QEField field = fieldOfType(found->second);
    field.nativeType = declared;
    return field;
}

ValueType typeOfSqliteValue(int storageClass) {
    if (storageClass == SQLITE_TEXT) return ValueType::string;
    return storageClass == SQLITE_BLOB ? ValueType::blob : ValueType::number;
}

std::u16string formOfMoment(TextView text, ValueType type) {
    const TextView moment = type == ValueType::date   ? u"0000-00-00"
                            : type == ValueType::time ? u"00:00:00"
                                                      : u"0000-00-00 00:00:00";
    if (text.size() < moment.size() || text.find_first_of(u"*?[") != TextView::npos) return {};
    std::u16string form;
    for (std::size_t i = 0; i < moment.size(); ++i) {
        const bool isDigit = moment[i] == u'0';
        const bool isAlike =
            isDigit ? isAsciiDigit(text[i]) : text[i] == moment[i] || (text[i] == u'T' && moment[i] == u' ');
        if (!isAlike) return {};
        form += isDigit ? TextView(u"[0-9]") : text.substr(i, 1);
    }
    return form.append(text.substr(moment.size()));
}

TextView textNamed(TextView statement, TextView column) {
    TextView literal;
    while (!statement.empty()) {
        const SqlToken token = firstSqlToken(statement);
        statement.remove_prefix(token.text.size());
        if (token.kind == SqlToken::Kind::space || isSameEngineName(token.text, u"AS")) continue;
        if (!literal.empty() && isSameEngineName(nameIn(token), column))
            return literal.substr(1, literal.size() - 2);
        literal = token.kind == SqlToken::Kind::literal && token.isClosed ? token.text : TextView();
    }
    return {};
}

bool namesComputedNumber(TextView statement, TextView column) {
    // An open parenthesis, and whether "||" makes a text of the column in it.
    struct Level {
        TextView wordBefore;
        bool isJoined = false;
    };
    std::vector<Level> levels(1);
    TextView previous, ended;
    bool isBehindAs = false, isNumber = false;
    // A statement may make a text of a subquery's sum, and give it the same name: the outer one counts.
    std::size_t depth = std::numeric_limits<std::size_t>::max();
    while (!statement.empty()) {
        const SqlToken token = firstSqlToken(statement);
        statement.remove_prefix(token.text.size());
        if (token.kind == SqlToken::Kind::space) continue;
        if (isSameEngineName(token.text, u"AS")) {
            isBehindAs = true;
            continue;
        }
        const bool isNamed = std::exchange(isBehindAs, false);
        if (isSameEngineName(nameIn(token), column)) {
            const bool isJoined = levels.back().isJoined;
            const bool isCounted = !isJoined && givesNumber(ended);
            const bool isOther =
                isNamed && (isJoined || isSameEngineName(previous, u"END") || mayGiveText(ended));
            if ((isCounted || isOther) && levels.size() < depth) {
                depth = levels.size();
                isNumber = isCounted;
            }
        }
        const TextView inner = std::exchange(ended, {});
        if (token.text == u"(") levels.push_back({previous});
        if (token.text == u")" && levels.size() > 1) {
            const Level call = levels.back();
            levels.pop_back();
            const bool isAroundColumn = call.wordBefore == u"(" || call.wordBefore == u"," ||
                                        isSameEngineName(call.wordBefore, u"SELECT");
            ended = !isAroundColumn ? call.wordBefore : call.isJoined ? TextView() : inner;
        }
        if (token.text == u"," || isSameEngineName(token.text, u"SELECT")) levels.back().isJoined = false;
        if (token.text == u"|" && previous == u"|") levels.back().isJoined = true;
        previous = token.text;
    }
    return isNumber;
}

bool calculatesNumber(TextView statement, TextView column) {
    constexpr TextView operators = u"+-*/%";
    // An open parenthesis or CASE, and whether the column in it is a calculation so far.
    struct Level {
        TextView wordBefore;
        TextView function = wordBefore;
        bool calculates = false;
        bool isJoined = false;
    };
    std::vector<Level> levels(1);
    TextView previous, call;
    bool endsCalculation = false;
    while (!statement.empty()) {
        const SqlToken token = firstSqlToken(statement);
        statement.remove_prefix(token.text.size());
        const auto is = [&token](TextView word) { return isSameEngineName(token.text, word); };
        if (token.kind == SqlToken::Kind::space) continue;
        if (std::exchange(endsCalculation, false) && (is(u"AS") || is(u")"))) levels.back().calculates = true;
        if (!isSameEngineName(levels.back().wordBefore, u"CAST") && isSameEngineName(previous, u"AS") &&
            isSameEngineName(nameIn(token), column)) {
            if (levels.back().calculates) return true;
            // A subquery may calculate another column of that name.
            if (levels.back().isJoined || mayGiveText(call)) return false;
        }
        if (!is(u"AS")) call = {};
        if (is(u"(") || is(u"CASE")) {
            levels.push_back({previous});
        } else if (is(u")") || is(u"END")) {
            const Level ended = levels.back();
            call = is(u"END") ? token.text : ended.function;
            endsCalculation =
                is(u")") && ended.calculates && (ended.wordBefore.empty() || ended.wordBefore == u"(");
            if (levels.size() > 1) levels.pop_back();
        } else if (is(u",") || is(u"SELECT") || is(u"DISTINCT") || is(u"FROM")) {
            levels.back() = {token.text, levels.back().function};
            previous = {};
            continue;
        } else if (token.text.size() == 1 && operators.find(token.text[0]) != TextView::npos) {
            // A sign binds more closely than "||", and "->" takes a text out of JSON.
            const bool isSign =
                previous.empty() || TextView(u"|(=<>+-*/%").find(previous.back()) != TextView::npos;
            if (!isSign && !statement.starts_with(u'>')) levels.back().calculates = true;
        }
        if (token.text == u"|" && previous == u"|") levels.back().isJoined = true;
        previous = token.text;
    }
    return false;
}

}  // namespace varnock::engine
