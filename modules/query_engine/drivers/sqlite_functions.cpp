#include "query_engine/drivers/sqlite_functions.h"

#include <cmath>

#include "platform/base/decimal_sum.h"
#include "platform/base/exact_number.h"
#include "platform/text/code_page.h"
#include "query_engine/values.h"

namespace varnock::engine {

namespace {

// SQLITE_DIRECTONLY keeps views and triggers in a database file from calling the functions.
constexpr int sqliteFunctionFlags = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_DIRECTONLY;

using SqliteFunction = void(sqlite3_context*, sqlite3_value**);

// Calls the function and catches its exceptions, because none may pass through SQLite.
template <SqliteFunction* function>
void calledBySqlite(sqlite3_context* context, int, sqlite3_value** arguments) noexcept {
    try {
        function(context, arguments);
    } catch (...) {
        sqlite3_result_error_nomem(context);
    }
}

// Returns the argument as a report reads it. The value is valid until the thread's next call.
QEValue& argumentAsRead(sqlite3_value* argument, ValueType type, DWORD length = 0) {
    thread_local QEValue value;
    readSqliteValue(argument, value);
    convertValue(value, type, length);
    return value;
}

// Returns the text as a report reads it. The arguments are the value and the length at which the report cuts
// it.
const QEValue& textArgumentAsRead(sqlite3_value** arguments) {
    return argumentAsRead(arguments[0], ValueType::string,
                          static_cast<DWORD>(sqlite3_value_int(arguments[1])));
}

void answerSqlite(sqlite3_context* context, const QEValue& value) {
    if (value.kind == QEValue::Kind::integer || value.kind == QEValue::Kind::boolean) {
        sqlite3_result_int64(context, value.integer);
    } else if (value.kind == QEValue::Kind::real) {
        sqlite3_result_double(context, value.real);
    } else if (!value.isNull()) {
        const std::string text = toUtf8(value.isMoment() ? isoText(value).view() : value.text);
        sqlite3_result_text64(context, text.data(), text.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
    }
}

// Whether the text is a date or date-time in exactly the form that `isoText` returns. False for the last days
// of months, which would need a calendar.
bool isPlainMoment(std::string_view text, std::string_view greatest) {
    if (text.size() != greatest.size()) return false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const bool isDigit = isAsciiDigit(static_cast<BYTE>(text[i]));
        if (isAsciiDigit(static_cast<BYTE>(greatest[i])) ? !isDigit : text[i] != greatest[i]) return false;
    }
    const auto isWithin = [&](std::size_t at, std::string_view least) {
        const std::string_view part = text.substr(at, least.size());
        return part >= least && part <= greatest.substr(at, least.size());
    };
    if (!isWithin(0, "0001") || !isWithin(5, "01") || !isWithin(8, "01")) return false;
    return text.size() == 10 || (isWithin(11, "00") && isWithin(14, "00") && isWithin(17, "00"));
}

std::string_view bytesOf(sqlite3_value* text) {
    const auto* bytes = reinterpret_cast<const char*>(sqlite3_value_text(text));
    return {bytes ? bytes : "", static_cast<std::size_t>(sqlite3_value_bytes(text))};
}

template <ValueType type>
bool isPlain(sqlite3_value* value) {
    constexpr std::string_view greatest = "9999-12-28 23:59:59";
    return sqlite3_value_type(value) == SQLITE_TEXT &&
           isPlainMoment(bytesOf(value), greatest.substr(0, type == ValueType::date ? 10 : 19));
}

template <ValueType type>
void reportValue(sqlite3_context* context, sqlite3_value** arguments) {
    if constexpr (type == ValueType::date || type == ValueType::dateTime) {
        if (isPlain<type>(arguments[0])) return sqlite3_result_value(context, arguments[0]);
    }
    answerSqlite(context, argumentAsRead(arguments[0], type));
}

// Compares a value with a moment, which are the two arguments.
template <ValueType type>
void reportMomentOrder(sqlite3_context* context, sqlite3_value** arguments) {
    const std::string_view other = bytesOf(arguments[1]);
    if (isPlain<type>(arguments[0])) return sqlite3_result_int(context, bytesOf(arguments[0]).compare(other));
    const QEValue& value = argumentAsRead(arguments[0], type);
    if (!value.isNull()) sqlite3_result_int(context, toUtf8(isoText(value).view()).compare(other));
}

void reportText(sqlite3_context* context, sqlite3_value** arguments) {
    answerSqlite(context, textArgumentAsRead(arguments));
}

void reportMomentText(sqlite3_context* context, sqlite3_value** arguments) {
    QEValue& value = argumentAsRead(arguments[0], ValueType::dateTime);
    convertValue(value, ValueType::string, maxStringLength);
    answerSqlite(context, value);
}

// Returns a number as the report compares it.
void reportRounded(sqlite3_context* context, sqlite3_value** arguments) {
    QEValue& number = argumentAsRead(arguments[0], ValueType::number);
    if (number.kind == QEValue::Kind::real) number.real = comparedNumber(number.real);
    answerSqlite(context, number);
}

// Returns a number that sorts in the same order as the value.
double placeOf(const QEValue& value) {
    if (!value.isMoment()) return value.number();
    const QEMoment& at = value.moment;
    return ((at.year * 12.0 + at.month) * 31 + at.day) * 86400 + at.seconds;
}

// Whether the first argument, a value, is in one of several ranges. The second argument has the edges of
// these ranges, sorted and separated by commas.
template <ValueType type>
void reportWithin(sqlite3_context* context, sqlite3_value** arguments) {
    using Places = std::vector<double>;
    // Parses the edges only for the first row. SQLite then stores them for the other rows of the statement.
    std::unique_ptr<Places> made;
    auto* edges = static_cast<Places*>(sqlite3_get_auxdata(context, 1));
    if (!edges) {
        edges = (made = std::make_unique<Places>()).get();
        for (std::string_view rest = bytesOf(arguments[1]); !rest.empty();) {
            const std::size_t size = std::min(rest.find(','), rest.size());
            QEValue edge = QEValue::ofText(fromUtf8(rest.substr(0, size)));
            convertValue(edge, type, 0);
            edges->push_back(placeOf(edge));
            rest.remove_prefix(std::min(size + 1, rest.size()));
        }
    }
    const QEValue& value = argumentAsRead(arguments[0], type);
    if (!value.isNull())
        sqlite3_result_int(context, (std::ranges::upper_bound(*edges, placeOf(value)) - edges->begin()) % 2);
    if (made)
        sqlite3_set_auxdata(context, 1, made.release(), [](void* old) { delete static_cast<Places*>(old); });
}

// The state of a summary while its rows are read. SQLite allocates it filled with zeros.
struct RunningSummary {
    double count;
    DecimalSum total;  // the sum of the values times 100, as reports store numbers
    double mean;
    double squares;  // the sum of the squared distances from the mean
};

void addToSummary(sqlite3_context* context, sqlite3_value** arguments) {
    if (sqlite3_value_type(arguments[0]) == SQLITE_NULL) return;
    auto* state = static_cast<RunningSummary*>(sqlite3_aggregate_context(context, sizeof(RunningSummary)));
    if (!state) return sqlite3_result_error_nomem(context);
    const double value = sqlite3_value_double(arguments[0]);
    state->total.add(value * 100);
    const double distance = value - state->mean;
    state->mean += distance / ++state->count;
    state->squares += distance * (value - state->mean);
}

template <QESummary operation>
void finishSummary(sqlite3_context* context) noexcept {
    using enum QESummary;
    const auto* state = static_cast<RunningSummary*>(sqlite3_aggregate_context(context, 0));
    if (!state) return;
    if (operation == sum || operation == average) {
        const double total = roundToExactDigits(state->total.value() / 100);
        return sqlite3_result_double(context, operation == sum ? total : total / state->count);
    }
    const bool isSample = operation == sampleVariance || operation == sampleStandardDeviation;
    const double divisor = isSample ? state->count - 1 : state->count;
    if (divisor == 0) return;
    const bool isVariance = operation == sampleVariance || operation == populationVariance;
    sqlite3_result_double(context,
                          isVariance ? state->squares / divisor : std::sqrt(state->squares / divisor));
}

const QETextRules& textRulesOf(sqlite3_context* context) {
    return *static_cast<const QETextRules*>(sqlite3_user_data(context));
}

int compareByRules(void* rules, int firstSize, const void* first, int secondSize,
                   const void* second) noexcept {
    thread_local std::u16string a, b;
    assignUtf8(a, {static_cast<const char*>(first), static_cast<std::size_t>(firstSize)});
    assignUtf8(b, {static_cast<const char*>(second), static_cast<std::size_t>(secondSize)});
    return static_cast<const QETextRules*>(rules)->compare(a, b);
}

// Compares two texts as the report does. The arguments are the value, the length at which the report cuts it,
// and the other text.
void reportTextOrder(sqlite3_context* context, sqlite3_value** arguments) {
    thread_local std::u16string other;
    const QEValue& text = textArgumentAsRead(arguments);
    if (text.isNull()) return;
    assignUtf8(other, bytesOf(arguments[2]));
    sqlite3_result_int(context, textRulesOf(context).compare(text.text, other));
}

template <bool (*QETextRules::*test)(TextView, TextView)>
void reportMatch(sqlite3_context* context, sqlite3_value** arguments) {
    thread_local QEValue pattern;
    readSqliteValue(arguments[2], pattern);
    const QEValue& text = textArgumentAsRead(arguments);
    if (text.isNull() || pattern.kind != QEValue::Kind::text) return;
    sqlite3_result_int(context, (textRulesOf(context).*test)(text.text, pattern.text));
}

// Returns the sort key of a text. With `asText`, the key is a text, because SQLite sorts texts faster than
// blobs. Only databases in UTF-8 keep its bytes unchanged.
template <bool asText>
void reportKey(sqlite3_context* context, sqlite3_value** arguments) {
    struct Keys {
        QETextRules::SortKeyMaker append;
        std::vector<BYTE> last;
    };
    const QEValue& text = textArgumentAsRead(arguments);
    if (text.isNull()) return;
    // Creates the `Keys` only once for each statement: SQLite stores them with the function's second
    // argument, which is constant.
    std::unique_ptr<Keys> made;
    auto* keys = static_cast<Keys*>(sqlite3_get_auxdata(context, 1));
    if (!keys) keys = (made = std::make_unique<Keys>(textRulesOf(context).createSortKeyMaker())).get();
    keys->last.clear();
    keys->append(text.text, keys->last);
    const auto* bytes = reinterpret_cast<const char*>(keys->last.data());
    if constexpr (asText) {
        sqlite3_result_text64(context, bytes, keys->last.size() - 1, SQLITE_TRANSIENT, SQLITE_UTF8);
    } else {
        sqlite3_result_blob64(context, bytes, keys->last.size(), SQLITE_TRANSIENT);
    }
    if (made)
        sqlite3_set_auxdata(context, 1, made.release(), [](void* old) { delete static_cast<Keys*>(old); });
}

struct ScalarFunction {
    const char* name;
    int arguments;
    void (*call)(sqlite3_context*, int, sqlite3_value**);
};

int registerScalars(sqlite3* database, std::initializer_list<ScalarFunction> functions,
                    const std::string& ending, void* data) {
    for (const ScalarFunction& function : functions) {
        const int result =
            sqlite3_create_function(database, (function.name + ending).c_str(), function.arguments,
                                    sqliteFunctionFlags, data, function.call, nullptr, nullptr);
        if (result != SQLITE_OK) return result;
    }
    return SQLITE_OK;
}

}  // namespace

int registerValueFunctions(sqlite3* database) {
    const std::pair<const char*, void (*)(sqlite3_context*)> summaries[] = {
        {"report_sum", finishSummary<QESummary::sum>},
        {"report_avg", finishSummary<QESummary::average>},
        {"report_stddev_samp", finishSummary<QESummary::sampleStandardDeviation>},
        {"report_stddev_pop", finishSummary<QESummary::populationStandardDeviation>},
        {"report_var_samp", finishSummary<QESummary::sampleVariance>},
        {"report_var_pop", finishSummary<QESummary::populationVariance>},
    };
    for (const auto& [name, finish] : summaries) {
        const int result = sqlite3_create_function(database, name, 1, sqliteFunctionFlags, nullptr, nullptr,
                                                   calledBySqlite<addToSummary>, finish);
        if (result != SQLITE_OK) return result;
    }
    return registerScalars(
        database,
        {{"report_number", 1, calledBySqlite<reportValue<ValueType::number>>},
         {"report_boolean", 1, calledBySqlite<reportValue<ValueType::boolean>>},
         {"report_date", 1, calledBySqlite<reportValue<ValueType::date>>},
         {"report_time", 1, calledBySqlite<reportValue<ValueType::time>>},
         {"report_datetime", 1, calledBySqlite<reportValue<ValueType::dateTime>>},
         {"report_date_order", 2, calledBySqlite<reportMomentOrder<ValueType::date>>},
         {"report_datetime_order", 2, calledBySqlite<reportMomentOrder<ValueType::dateTime>>},
         {"report_rounded", 1, calledBySqlite<reportRounded>},
         {"report_number_within", 2, calledBySqlite<reportWithin<ValueType::number>>},
         {"report_date_within", 2, calledBySqlite<reportWithin<ValueType::date>>},
         {"report_datetime_within", 2, calledBySqlite<reportWithin<ValueType::dateTime>>},
         {"report_moment_text", 1, calledBySqlite<reportMomentText>},
         {"report_text", 2, calledBySqlite<reportText>}},
        {}, nullptr);
}

int registerTextRules(sqlite3* database, const QETextRules& rules, bool isUtf8) {
    const std::string ending = rules.matchCase ? "" : "_nocase";
    void* data = const_cast<QETextRules*>(&rules);
    const int result = sqlite3_create_collation(database, ("report_order" + ending).c_str(), SQLITE_UTF8,
                                                data, compareByRules);
    if (result != SQLITE_OK) return result;
    return registerScalars(
        database,
        {{"report_key", 2, isUtf8 ? calledBySqlite<reportKey<true>> : calledBySqlite<reportKey<false>>},
         {"report_text_order", 3, calledBySqlite<reportTextOrder>},
         {"report_like", 3, calledBySqlite<reportMatch<&QETextRules::isLike>>},
         {"report_starts", 3, calledBySqlite<reportMatch<&QETextRules::startsWith>>}},
        ending, data);
}

void readSqliteValue(sqlite3_value* source, QEValue& value) {
    switch (sqlite3_value_type(source)) {
        case SQLITE_INTEGER:
            value.kind = QEValue::Kind::integer;
            value.integer = sqlite3_value_int64(source);
            return;
        case SQLITE_FLOAT:
            value.kind = QEValue::Kind::real;
            value.real = sqlite3_value_double(source);
            return;
        case SQLITE_TEXT: {
            const auto* text = reinterpret_cast<const char*>(sqlite3_value_text(source));
            if (!text) throw std::bad_alloc();
            value.kind = QEValue::Kind::text;
            return assignUtf8(value.text, {text, static_cast<std::size_t>(sqlite3_value_bytes(source))});
        }
        case SQLITE_BLOB: {
            const auto* bytes = static_cast<const BYTE*>(sqlite3_value_blob(source));
            value.kind = QEValue::Kind::bytes;
            return value.bytes.assign(bytes, bytes + (bytes ? sqlite3_value_bytes(source) : 0));
        }
        default:
            value.kind = QEValue::Kind::null;
    }
}

int bindSqliteValue(sqlite3_stmt* statement, int position, const QEValue& value) {
    switch (value.kind) {
        case QEValue::Kind::null:
            return sqlite3_bind_null(statement, position);
        case QEValue::Kind::integer:
        case QEValue::Kind::boolean:
            return sqlite3_bind_int64(statement, position, value.integer);
        case QEValue::Kind::real:
            return sqlite3_bind_double(statement, position, value.real);
        case QEValue::Kind::bytes:
            if (value.bytes.empty()) return sqlite3_bind_zeroblob(statement, position, 0);
            return sqlite3_bind_blob64(statement, position, value.bytes.data(), value.bytes.size(),
                                       SQLITE_TRANSIENT);
        default: {
            const std::string text = toUtf8(value.isMoment() ? isoText(value, true).view() : value.text);
            return sqlite3_bind_text64(statement, position, text.data(), text.size(), SQLITE_TRANSIENT,
                                       SQLITE_UTF8);
        }
    }
}

}  // namespace varnock::engine
