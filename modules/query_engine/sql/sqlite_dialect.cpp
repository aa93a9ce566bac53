#include "query_engine/sql/sqlite_dialect.h"

#include "platform/text/code_page.h"
#include "query_engine/values.h"

namespace varnock::engine {

namespace {

Sql withCaseRule(TextView name, const Term& term) {
    return Sql(name) + (term.matchCase ? u"" : u"_nocase");
}

// Returns the first arguments of a text function: the value, and the length at which the report cuts it.
Sql sqliteTextArguments(const Term& term, DWORD longest = maxStringLength) {
    const DWORD length = std::min(lengthInRows(term.operand.type, term.operand.length), longest);
    return (term.isFolded() ? u"report_moment_text(" + term.sql + u")" : term.sql) + u", " +
           integerText(length);
}

// Returns the value as the report reads it, because any column may contain any kind of value.
Sql sqliteValueAsRead(const Term& term) {
    if (term.isText()) return u"report_text(" + sqliteTextArguments(term, maxColumnTextLength) + u")";
    switch (plainType(term.operand.type)) {
        case ValueType::number:
        case ValueType::currency:
            return u"report_number(" + term.sql + u")";
        case ValueType::boolean:
            return u"report_boolean(" + term.sql + u")";
        case ValueType::date:
            return u"report_date(" + term.sql + u")";
        case ValueType::time:
            return u"report_time(" + term.sql + u")";
        case ValueType::dateTime:
            return u"report_datetime(" + term.sql + u")";
        default:
            return term.sql;
    }
}

}  // namespace

CString SqliteDialect::literal(const QEValue& value) const {
    if (value.isMoment()) return textLiteral(isoText(value));
    CString text = Dialect::literal(value);
    if (text.replace(u"\n", u"' || char(10) || '") + text.replace(u"\r", u"' || char(13) || '") == 0)
        return text;
    return u"(" + text + u")";
}

Sql SqliteDialect::concatenation(const Sql& first, const Sql& second) const {
    return u"(" + first + u" || " + second + u")";
}

// Converts a text of digits to a number. SQLite wouldn't convert it next to a computed value, and a text is
// greater than every number. Codes such as "007" stay texts.
QEValue SqliteDialect::unquoted(const QEValue& value) const {
    if (value.kind != QEValue::Kind::text) return value;
    const std::string text = toUtf8(value.text);
    QEValue number;
    if (text.find_first_not_of("-.0123456789") == std::string::npos && !isCode(value.text))
        parseNumber(text, number);
    if (number.kind == QEValue::Kind::integer) return QEValue::ofInteger(number.integer);
    // Keeps whole numbers that are too long for an integer as texts, because they would be rounded.
    return number.isNull() || text.find('.') == std::string::npos ? value : QEValue::ofReal(number.real);
}

Sql SqliteDialect::selected(const Term& term) const {
    return term.isFolded() && term.isText() ? sqliteValueAsRead(term) : term.sql;
}

// Compares dates and times as the report reads them, because SQLite stores them as texts in the form of the
// program that wrote them, such as 2024-03-05T08:00:00Z. A date is compared as its first moment. Values that
// the report can't read are compared as they are.
std::optional<Sql> SqliteDialect::linked(const Term& term, const QEField& other) const {
    const ValueType type = term.operand.type;
    if (!isMomentType(type) || !isMomentType(other.type)) return {};
    Sql value = sqliteValueAsRead(term);
    if (type == ValueType::date && other.type == ValueType::dateTime)
        value = u"report_datetime(" + value + u")";
    return u"coalesce(" + value + u", " + term.sql + u")";
}

Sql SqliteDialect::nullable(const Term& term) const {
    return term.isText() && !term.isFolded() ? term.sql : sqliteValueAsRead(term);
}

std::optional<Sql> SqliteDialect::comparable(const Term& term) const {
    if (!term.isText()) return sqliteValueAsRead(term);
    return sqliteValueAsRead(term) + withCaseRule(u" COLLATE report_order", term);
}

// Calls one function that compares the stored value with the constant. If a function only converted the
// value, SQLite would have to store the resulting text for each row.
std::optional<Sql> SqliteDialect::orderAgainst(const Term& term, const QEValue& value,
                                               const ValueWriter& write) const {
    if (term.isText() && value.kind == QEValue::Kind::text)
        return withCaseRule(u"report_text_order", term) + u"(" + sqliteTextArguments(term) + u", " +
               write(value) + u")";
    const ValueType type = term.operand.type;
    if (!value.isMoment() || (type != ValueType::date && type != ValueType::dateTime)) return {};
    return (type == ValueType::date ? u"report_date_order(" : u"report_datetime_order(") + term.sql + u", " +
           write(value) + u")";
}

std::optional<Sql> SqliteDialect::rounded(const Term& term) const {
    return u"report_rounded(" + term.sql + u")";
}

std::optional<Sql> SqliteDialect::isWithin(const Term& term, std::span<const ValueCell> cells,
                                           const ValueWriter& write) const {
    const ValueType type = term.operand.type;
    const TextView kind = isNumericType(type)           ? u"number"
                          : type == ValueType::date     ? u"date"
                          : type == ValueType::dateTime ? u"datetime"
                                                        : u"";
    if (kind.empty()) return {};
    return u"report_" + Sql(kind) + u"_within(" + term.sql + u", " + write(QEValue::ofText(edgesOf(cells))) +
           u")";
}

// Uses the bare term of a column that is declared as a number, because SQLite stores a text there only if it
// is not a number.
std::optional<Sql> SqliteDialect::indexable(const Term& term) const {
    if (!isNumericType(term.operand.type) || term.operand.field().nativeType.empty()) return {};
    return term.sql;
}

// Excludes texts in a column of numbers, because they are greater than all numbers.
Sql SqliteDialect::openEnd(const Term& term) const {
    return term.sql + u" < ''";
}

// Compares dates as texts first, so that most rows don't need the slower exact test. Values in other forms
// pass too: numbers, which are less than all texts, and texts with blanks at the start, which sort before "0"
// or after "9". The "+" keeps SQLite from using an index of the file: for a long period, this takes several
// times as long as reading the whole table.
Sql SqliteDialect::roughly(const Term& term, const QEBound& low, const QEBound& high,
                           const ValueWriter& write) const {
    const ValueType type = term.operand.type;
    if ((type != ValueType::date && type != ValueType::dateTime) || term.operand.expression) return {};
    const Sql value = u"+" + term.sql + u" COLLATE BINARY";
    const auto dayOf = [](const QEBound& bound) {
        return isoText(QEValue::ofMoment(QEValue::Kind::date, bound.value.moment));
    };
    Sql test;
    if (low.value.isMoment())
        test = u"(" + value + u" >= " + write(QEValue::ofText(dayOf(low))) + u" OR " + value + u" < '0-')";
    if (high.value.isMoment()) {
        // A time or any blank may follow the date.
        const Sql last = write(QEValue::ofText(dayOf(high) + u"\uFFFF"));
        test.add(u"(" + value + u" <= " + last + u" OR " + value + u" >= ':')", u" AND ");
    }
    return test;
}

std::optional<Sql> SqliteDialect::like(const Term& term, TextView pattern, const ValueWriter& write) const {
    return withCaseRule(u"report_like", term) + u"(" + sqliteTextArguments(term) + u", " +
           write(QEValue::ofText(pattern)) + u")";
}

std::optional<Sql> SqliteDialect::startsWith(const Term& term, TextView prefix,
                                             const ValueWriter& write) const {
    return withCaseRule(u"report_starts", term) + u"(" + sqliteTextArguments(term) + u", " +
           write(QEValue::ofText(prefix)) + u")";
}

// Uses a key for texts, which is made once for each row, because a collation would be called some twenty
// times.
Sql SqliteDialect::key(const Term& term) const {
    if (isNumericType(term.operand.type)) return *rounded(term);
    if (!term.isText()) return sqliteValueAsRead(term);
    return withCaseRule(u"report_key", term) + u"(" + sqliteTextArguments(term, maxColumnTextLength) + u")";
}

Sql SqliteDialect::summary(const Term& term, QESummary operation) const {
    // Uses the report's sums and variances: SQLite's own sums lose cents over many rows, and it has no
    // variances.
    const bool isOwn = operation >= QESummary::maximum && operation <= QESummary::distinctCount;
    return (isOwn ? u"" : u"report_") + Dialect::summary(term, operation);
}

}  // namespace varnock::engine
