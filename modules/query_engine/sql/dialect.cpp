#include "query_engine/sql/dialect.h"

#include "query_engine/failure.h"
#include "query_engine/values.h"

namespace varnock::engine {

CString Dialect::quoted(TextView name) const {
    const auto isPlain = [](char16_t c) { return isAlphaOrDigitChar(c) || c == u'_'; };
    if (name.find(u'\0') != TextView::npos || (quote_ == u' ' && !std::ranges::all_of(name, isPlain)))
        fail(u"The database doesn't accept the name " + inQuotes(name) +
             u". Use letters, digits and \"_\" only.");
    if (quote_ == u' ') return name;
    CString text(name);
    text.replace(CString(1, quote_), CString(2, quote_));
    return CString(1, quote_) + text + quote_;
}

CString Dialect::textLiteral(TextView text) {
    CString doubled(text);
    doubled.replace(u"'", u"''");
    return u"'" + doubled + u"'";
}

CString Dialect::literal(const QEValue& value) const {
    switch (value.kind) {
        case QEValue::Kind::integer:
        case QEValue::Kind::boolean:
            return integerText(value.integer);
        case QEValue::Kind::real:
            return realText(value.real);
        case QEValue::Kind::date:
            return u"{d '" + isoText(value) + u"'}";
        case QEValue::Kind::time:
            return u"{t '" + isoText(value) + u"'}";
        case QEValue::Kind::dateTime:
            return u"{ts '" + isoText(value) + u"'}";
        case QEValue::Kind::text:
            return textLiteral(value.text);
        default:
            return u"NULL";
    }
}

Sql Dialect::concatenation(const Sql& first, const Sql& second) const {
    return u"{fn CONCAT(" + first + u", " + second + u")}";
}

std::optional<Sql> Dialect::indexable(const Term& term) const {
    const ValueType type = term.operand.type;
    const CString& native = term.operand.field().nativeType;
    // Whether the column may store 32-bit floats, which aren't equal to the decimals that the driver returns.
    const bool mayBeShort =
        native == u"real" || native == u"float" || native == u"float4" || native == u"single";
    if (isNumericType(type) ? mayBeShort : type != ValueType::date && type != ValueType::dateTime) return {};
    return term.sql;
}

// Writes the edges of the cells into the SQL text, because many servers accept only some thousand bound
// values.
std::optional<Sql> Dialect::isWithin(const Term& term, std::span<const ValueCell> cells,
                                     const ValueWriter&) const {
    const std::optional<Sql> subject = indexable(term);
    if (!subject) return {};
    if (const CString numbers = wholeNumbersOf(term.operand.field(), cells); !numbers.empty())
        return *subject + u" IN (" + numbers + u")";
    const std::function<Sql(std::span<const ValueCell>)> choose = [&](std::span<const ValueCell> some) {
        const std::size_t half = some.size() / 2;
        if (half > 0)
            return u"CASE WHEN " + *subject + u" < " + literal(some[half].first) + u" THEN " +
                   choose(some.first(half)) + u" ELSE " + choose(some.subspan(half)) + u" END";
        const auto& [first, next] = some.front();
        const Sql below = next.isNull() ? Sql() : u" AND " + *subject + u" < " + literal(next);
        return u"CASE WHEN " + *subject + u" >= " + literal(first) + below + u" THEN 1 ELSE 0 END";
    };
    return choose(cells) + u" = 1";
}

Sql Dialect::callOf(QESummary operation, const Sql& argument) {
    constexpr TextView calls[] = {u"(",
                                  u"SUM(",
                                  u"AVG(",
                                  u"MAX(",
                                  u"MIN(",
                                  u"COUNT(",
                                  u"COUNT(DISTINCT ",
                                  u"STDDEV_SAMP(",
                                  u"STDDEV_POP(",
                                  u"VAR_SAMP(",
                                  u"VAR_POP("};
    return calls[static_cast<std::size_t>(operation)] + argument + u")";
}

Sql Dialect::summary(const Term& term, QESummary operation) const {
    return callOf(operation, operation == QESummary::distinctCount ? key(term)
                             : operation == QESummary::count       ? nullable(term)
                                                                   : comparable(term).value_or(term.sql));
}

}  // namespace varnock::engine
