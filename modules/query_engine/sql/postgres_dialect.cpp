#include "query_engine/sql/postgres_dialect.h"

#include "platform/locale/compare_strings.h"
#include "query_engine/values.h"

namespace varnock::engine {

namespace {

// Returns all characters that `isBlankChar` knows, as a literal that doesn't depend on how the server is set
// to read backslashes.
const Sql& postgresBlanks() {
    static const Sql blanks = [] {
        std::u16string text = u"E'";
        for (char16_t c = 1; c != 0; ++c) {
            if (!isBlankChar(c)) continue;
            text += u"\\u";
            for (int shift = 12; shift >= 0; shift -= 4) text += u"0123456789ABCDEF"[c >> shift & 15];
        }
        return Sql(text + u"'");
    }();
    return blanks;
}

// Returns the value as the text that the server itself shows. A cast would add "/32" to the address of one
// machine.
Sql postgresText(const Term& term) {
    const bool isAddress = term.operand.field().nativeType == u"inet";
    return isAddress ? u"abbrev(" + term.sql + u")" : u"CAST(" + term.sql + u" AS text)";
}

Sql postgresTextAsRead(const Term& term) {
    // Writes infinite moments out, because the server has no text for them.
    if (term.isFolded()) {
        return u"CASE " + term.sql +
               u" WHEN 'infinity' THEN '9999/12/31 23:59:59.00' WHEN '-infinity' THEN "
               u"'0001/01/01 00:00:00.00' ELSE to_char(" +
               term.sql + u", 'YYYY/MM/DD HH24:MI:SS.FF2') END";
    }
    return u"rtrim(" + postgresText(term) + u", " + postgresBlanks() + u")";
}

bool isBinary(const Term& term) {
    const CString& native = term.operand.field().nativeType;
    return native == u"float4" || native == u"float8";
}

// Returns the column as a number. Unlike `postgresNumberAsRead`, keeps NaN, which the server sorts after all
// numbers, because converting it would prevent the use of an index.
Sql postgresNumber(const Term& term) {
    const CString& native = term.operand.field().nativeType;
    if (native == u"float4") return u"CAST(CAST(" + term.sql + u" AS text) AS float8)";
    return native == u"money" ? u"CAST(" + term.sql + u" AS numeric)" : term.sql;
}

Sql postgresNumberAsRead(const Term& term) {
    const Sql number = postgresNumber(term);
    return isBinary(term) ? u"NULLIF(" + number + u", 'NaN')" : number;
}

bool holdsDays(const Term& term) {
    const ValueType type = term.operand.field().type;
    return type == ValueType::date || type == ValueType::dateTime;
}

bool hasZone(const Term& term) {
    const CString& native = term.operand.field().nativeType;
    return native == u"timestamptz" || native.find(u"timestamp with time zone") >= 0;
}

// Converts a moment with a time zone to the session's local time, as the report reads it. The bare term can't
// be compared with a constant: when clocks change, a local time may come twice, and the server would take the
// constant for only one of the two moments.
Sql postgresMoment(const Term& term) {
    return hasZone(term) ? u"CAST(" + term.sql + u" AS timestamp)" : term.sql;
}

// Whether the text is written like the server's UUIDs, in upper or lower case.
bool isUuid(TextView text) {
    constexpr TextView form = u"00000000-0000-0000-0000-000000000000", digits = u"0123456789abcdefABCDEF";
    return std::ranges::equal(text, form, [&](char16_t letter, char16_t place) {
        return place == u'-' ? letter == place : digits.find(letter) != TextView::npos;
    });
}

// Tests for days after the year 9999, which the report doesn't have. Infinite days are the first and the last
// day for the report.
Sql isBehindCalendar(const Term& term) {
    return u"(" + term.sql + u" >= '10000-01-01' AND " + term.sql + u" < 'infinity')";
}

// Returns the time as the report reads it. A day may end at 24:00, which becomes its last second.
Sql postgresTimeAsRead(const Term& term) {
    const Sql time = u"CAST(" + term.sql + u" AS time)";
    return u"CASE " + time + u" WHEN '24:00' THEN time '23:59:59' ELSE CAST(date_trunc('second', CAST(" +
           time + u" AS interval)) AS time) END";
}

// Replaces letters whose case differs in the user's language, such as Turkish, because the server's lower and
// upper case follow no language.
Sql withLanguagesLetters(const Sql& text, TextView given, TextView wanted) {
    if (toSmallLetterLocale(u'I') == u'i') return text;
    return u"translate(" + text + u", '" + given + u"', '" + wanted + u"')";
}

// Returns the pattern for LIKE, with "!" as the escape character. The report's "?" stands for one UTF-16
// unit, so `doublePairs` writes characters of two units twice.
std::u16string postgresPattern(TextView pattern, bool matchCase, bool doublePairs) {
    std::u16string text;
    for (std::size_t i = 0; i < pattern.size(); ++i) {
        if (pattern[i] == u'*' || pattern[i] == u'?') {
            text += pattern[i] == u'*' ? u'%' : u'_';
            continue;
        }
        if (pattern[i] == u'\\' && i + 1 < pattern.size()) ++i;
        const char16_t c = pattern[i];
        if (c == u'%' || c == u'_' || c == u'!') text += u'!';
        text += matchCase ? c : toCapitalLetterLocale(c);
        if (doublePairs && i > 0 && isLowSurrogate(c)) text += pattern.substr(i - 1, 2);
    }
    return text;
}

}  // namespace

PostgresDialect::PostgresDialect(TextView order, TextView letters) {
    if (order.empty()) return;
    order_ = u" COLLATE " + quoted(order);
    letters_ = u" COLLATE " + quoted(letters);
}

CString PostgresDialect::literal(const QEValue& value) const {
    CString text = Dialect::literal(value);
    // Uses E'...', which means the same however the server is set to read backslashes.
    const LONG escapes = text.replace(u"\\", u"\\\\");
    return escapes + text.replace(u"\n", u"\\n") + text.replace(u"\r", u"\\r") > 0 ? u"E" + text : text;
}

Sql PostgresDialect::concatenation(const Sql& first, const Sql& second) const {
    return u"(CAST(" + first + u" AS text) || CAST(" + second + u" AS text))";
}

// Casts the value, because the server finds functions by the exact types of their arguments.
Sql PostgresDialect::argument(const QEParameter& parameter, Sql value) const {
    if (plainType(parameter.type) == ValueType::string || parameter.nativeType.empty()) return value;
    return u"CAST(" + value + u" AS " + quoted(parameter.nativeType) + u")";
}

Sql PostgresDialect::columnsByCatalogue(const QETable&, TextView source) const {
    Sql question =
        u"SELECT 'SELECT ' || string_agg('CAST(NULL AS ' || format_type(atttypid, atttypmod) || ') AS ' || "
        u"quote_ident(attname), ', ' ORDER BY attnum) || ' LIMIT 0' FROM pg_attribute WHERE attrelid = "
        u"to_regclass(?) AND attnum > 0 AND NOT attisdropped AND NOT has_table_privilege(attrelid, 'SELECT') "
        u"AND has_any_column_privilege(attrelid, 'SELECT')";
    question.values.push_back(QEValue::ofText(source));
    return question;
}

Sql PostgresDialect::selected(const Term& term) const {
    const CString& native = term.operand.field().nativeType;
    if (native == u"money") return postgresNumber(term);
    // Casts dates, because the driver reads an infinite date as today, but an infinite timestamp as the end
    // of the calendar.
    if (native == u"date") return u"CAST(" + term.sql + u" AS timestamp)";
    // Converts other types to text, because some of them can't be compared, which DISTINCT does.
    const bool isOtherType = term.isText() && !term.isFolded() && native != u"text" && native != u"varchar";
    return isOtherType ? postgresText(term) : term.sql;
}

Sql PostgresDialect::inReportOrder(const Sql& text, bool matchCase) const {
    if (matchCase) return u"normalize(" + text + u")" + order_;
    return u"normalize(lower(" + withLanguagesLetters(text, u"I\u0130", u"\u0131i") + letters_ + u"))" +
           order_;
}

Sql PostgresDialect::nullable(const Term& term) const {
    if (holdsDays(term)) return u"CASE WHEN NOT " + isBehindCalendar(term) + u" THEN 1 END";
    const bool mayBeNaN = isBinary(term) || term.operand.field().nativeType == u"numeric";
    return mayBeNaN ? u"NULLIF(" + term.sql + u", 'NaN')" : term.sql;
}

// Tests the bare term separately, so that an index can be used.
Sql PostgresDialect::isNull(const Term& term) const {
    if (!holdsDays(term)) return Dialect::isNull(term);
    return u"(" + term.sql + u" IS NULL OR " + isBehindCalendar(term) + u")";
}

Sql PostgresDialect::isNotNull(const Term& term) const {
    if (!holdsDays(term)) return Dialect::isNotNull(term);
    return u"(" + term.sql + u" IS NOT NULL AND NOT " + isBehindCalendar(term) + u")";
}

std::optional<Sql> PostgresDialect::comparable(const Term& term) const {
    if (term.isText()) {
        if (!isExact()) return {};
        return inReportOrder(postgresTextAsRead(term), term.matchCase);
    }
    switch (term.operand.type) {
        case ValueType::boolean:
            return u"CAST(" + term.sql + u" AS integer)";
        case ValueType::date:
            return term.isFolded() ? u"CAST(" + term.sql + u" AS date)" : term.sql;
        case ValueType::time:
            return postgresTimeAsRead(term);
        case ValueType::dateTime:
            return u"date_trunc('second', " + postgresMoment(term) + u")";
        default:
            return postgresNumberAsRead(term);
    }
}

std::optional<Sql> PostgresDialect::rounded(const Term& term) const {
    return u"CAST(CAST(" + postgresNumberAsRead(term) + u" AS float8) AS numeric)";
}

std::optional<Sql> PostgresDialect::isWithin(const Term& term, std::span<const ValueCell> cells,
                                             const ValueWriter& write) const {
    const QEField& field = term.operand.field();
    const auto arrayOf = [&](const CString& elements, TextView type) {
        return u"CAST(" + write(QEValue::ofText(u"{" + elements + u"}")) + u" AS " + type + u"[])";
    };
    if (const CString numbers = wholeNumbersOf(field, cells); !numbers.empty())
        return term.sql + u" = ANY(" + arrayOf(numbers, u"int8") + u")";
    // Cells are ranges of values (value_cells.h). `width_bucket` counts the edges of cells up to the value by
    // a binary search. The count is odd if the value is inside a cell.
    const bool areNumbers = isNumericType(term.operand.type);
    const TextView type = areNumbers ? u"float8" : field.type == ValueType::date ? u"date" : u"timestamp";
    const Sql value = areNumbers ? u"CAST(" + postgresNumber(term) + u" AS float8)" : postgresMoment(term);
    return u"width_bucket(" + value + u", " + arrayOf(edgesOf(cells), type) + u") % 2 = 1";
}

std::optional<Sql> PostgresDialect::indexable(const Term& term) const {
    if (isNumericType(term.operand.type)) return postgresNumber(term);
    return Dialect::indexable(term) ? std::optional(postgresMoment(term)) : std::nullopt;
}

// Returns a test that can use the index of a column of UUIDs or of moments with a time zone. Allows a day
// more on each side, because no clock changes by more than that.
Sql PostgresDialect::roughly(const Term& term, const QEBound& low, const QEBound& high,
                             const ValueWriter& write) const {
    const bool isOneUuid = term.operand.field().nativeType == u"uuid" && low.value == high.value &&
                           low.value.kind == QEValue::Kind::text && isUuid(low.value.text);
    if (isOneUuid) return term.sql + u" = CAST(" + write(low.value) + u" AS uuid)";
    if (!hasZone(term)) return {};
    constexpr int day = 86400;
    Sql test;
    const auto add = [&](const QEBound& bound, int seconds, TextView sign) {
        if (!bound.value.isMoment()) return;
        if (const std::optional<QEMoment> edge = momentAfter(bound.value.moment, seconds))
            test.add(term.sql + sign + write(QEValue::ofMoment(QEValue::Kind::dateTime, *edge)), u" AND ");
    };
    add(low, -day, u" >= ");
    add(high, 2 * day, u" <= ");
    return test;
}

Sql PostgresDialect::openEnd(const Term& term) const {
    return isBinary(term) ? postgresNumber(term) + u" < 'NaN'" : Sql();
}

// Converts columns that the server can't compare as reports do, such as a text and a UUID, a number and
// money, documents or boxes. Other columns stay as they are, so that their indexes can be used, and because a
// `char` that was converted to `text` wouldn't equal a `varchar` with blanks at its end.
std::optional<Sql> PostgresDialect::linked(const Term& term, const QEField& other) const {
    constexpr auto isPlain = [](const CString& type) {
        return type == u"bpchar" || type == u"char" || type == u"text" || type == u"varchar";
    };
    const CString& native = term.operand.field().nativeType;
    const bool isAlike = native == other.nativeType
                             ? !term.isText() || isPlain(native) || native == u"citext" ||
                                   native == u"name" || native == u"uuid"
                             : isPlain(native) && isPlain(other.nativeType);
    if (isAlike || holdsDays(term) || plainType(term.operand.type) == ValueType::time) return {};
    // Converts the text to lower case, in which the server writes UUIDs, because other programs often use
    // capitals.
    if (other.nativeType == u"uuid" && term.isText()) return u"lower(" + selected(term) + u")";
    return isNumericType(term.operand.type) ? postgresNumber(term) : selected(term);
}

// Rounds binary numbers, because those that are equal for the report may differ in their last bits.
Sql PostgresDialect::key(const Term& term) const {
    return term.operand.field().nativeType == u"float8" ? *rounded(term) : Dialect::key(term);
}

Sql PostgresDialect::comparableText(const Term& term, TextView text, const ValueWriter& write) const {
    QEValue value = QEValue::ofText(text);
    if (!term.matchCase) std::ranges::transform(value.text, value.text.begin(), toSmallLetterLocale);
    return u"normalize(CAST(" + write(value) + u" AS text))";
}

std::optional<Sql> PostgresDialect::like(const Term& term, TextView pattern, const ValueWriter& write) const {
    if (!isExact()) return {};
    Sql text = postgresTextAsRead(term);
    if (!term.matchCase) text = withLanguagesLetters(text, u"i", u"\u0130");
    text = text + letters_;
    if (!term.matchCase) text = u"upper(" + text + u")";
    const bool countsUnits = pattern.find(u'?') != TextView::npos;
    if (countsUnits) text = u"regexp_replace(" + text + uR"(, E'[\\U00010000-\\U0010FFFF]', E'\\&\\&', 'g'))";
    return text + u" LIKE " + write(QEValue::ofText(postgresPattern(pattern, term.matchCase, countsUnits))) +
           u" ESCAPE '!'";
}

std::optional<Sql> PostgresDialect::startsWith(const Term& term, TextView prefix,
                                               const ValueWriter& write) const {
    if (!isExact()) return {};
    const auto characters = std::ssize(prefix) - std::ranges::count_if(prefix, isLowSurrogate);
    const Sql start = u"left(" + postgresTextAsRead(term) + u", " + integerText(characters) + u")";
    return inReportOrder(start, term.matchCase) + u" = " + comparableText(term, prefix, write);
}

Sql PostgresDialect::summary(const Term& term, QESummary operation) const {
    if (isNumericType(term.operand.type) && operation != QESummary::distinctCount) {
        const Sql number = postgresNumber(term);
        // Writes a simple call, because a server that reads its tables from other servers can let these
        // compute only simple summaries.
        if (!isBinary(term)) return callOf(operation, number);
        // Adds binary numbers as decimals, so that 0.3 - 0.1 - 0.2 is 0.
        const bool isTotal = operation == QESummary::sum || operation == QESummary::average;
        return callOf(operation, isTotal ? u"CAST(" + number + u" AS numeric)" : number) +
               u" FILTER (WHERE " + number + u" <> 'NaN')";
    }
    if (!term.isText() || (operation != QESummary::minimum && operation != QESummary::maximum))
        return Dialect::summary(term, operation);
    // Compares the texts by their keys, but returns the text itself, because a key may be in lower case.
    const bool greatest = operation == QESummary::maximum;
    return u"(" + Sql(greatest ? u"MAX" : u"MIN") + u"(ARRAY[" + key(term) + u", " +
           postgresTextAsRead(term) + order_ + u"]) FILTER (WHERE " + term.sql + u" IS NOT NULL))[2]";
}

}  // namespace varnock::engine
