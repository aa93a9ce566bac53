#include "query_engine/drivers/odbc_cursor.h"

#include <charconv>
#include <cmath>
#include <cstring>

#include "platform/markup/unseen_markup.h"
#include "platform/text/code_page.h"
#include "query_engine/failure.h"
#include "query_engine/values.h"

namespace varnock::engine {

namespace {

// One bound value in the form that the driver reads while the statement runs.
class OdbcArgument {
public:
    void bind(const OdbcHandle& statement, SQLUSMALLINT number, const QEValue& value) {
        const auto as = [&](SQLSMALLINT cType, SQLSMALLINT sqlType, std::size_t size, const void* data,
                            std::size_t bytes, SQLSMALLINT decimals = 0) {
            length_ = static_cast<SQLLEN>(bytes);
            statement.check(SQLBindParameter(statement, number, SQL_PARAM_INPUT, cType, sqlType,
                                             std::max<std::size_t>(size, 1), decimals,
                                             const_cast<void*>(data), length_, &length_));
        };
        const auto part = [](int amount) { return static_cast<SQLUSMALLINT>(amount); };
        const QEMoment& at = value.moment;
        time_ = {part(at.seconds / 3600), part(at.seconds / 60 % 60), part(at.seconds % 60)};
        date_ = {static_cast<SQLSMALLINT>(at.year), part(at.month), part(at.day)};
        moment_ = {date_.year, date_.month, date_.day, time_.hour, time_.minute, time_.second, 0};
        bit_ = value.integer != 0;
        switch (value.kind) {
            case QEValue::Kind::boolean:
                return as(SQL_C_BIT, SQL_BIT, 1, &bit_, sizeof bit_);
            case QEValue::Kind::integer:
                return as(SQL_C_SBIGINT, SQL_BIGINT, 19, &value.integer, sizeof value.integer);
            case QEValue::Kind::real: {
                // Binds the number as a decimal, which compares exactly with decimals and can use their
                // indexes.
                utf8_ = toUtf8(realText(value.real));
                if (utf8_.find_first_not_of("-.0123456789") != std::string::npos)
                    return as(SQL_C_DOUBLE, SQL_DOUBLE, 15, &value.real, sizeof value.real);
                const std::size_t point = std::min(utf8_.find('.'), utf8_.size() - 1);
                return as(SQL_C_CHAR, SQL_NUMERIC, utf8_.size(), utf8_.c_str(), utf8_.size(),
                          static_cast<SQLSMALLINT>(utf8_.size() - point - 1));
            }
            case QEValue::Kind::date:
                return as(SQL_C_TYPE_DATE, SQL_TYPE_DATE, 10, &date_, sizeof date_);
            case QEValue::Kind::time:
                return as(SQL_C_TYPE_TIME, SQL_TYPE_TIME, 8, &time_, sizeof time_);
            case QEValue::Kind::dateTime:
                return as(SQL_C_TYPE_TIMESTAMP, SQL_TYPE_TIMESTAMP, 19, &moment_, sizeof moment_);
            case QEValue::Kind::null:
                as(SQL_C_WCHAR, SQL_WVARCHAR, 0, u"", 0);
                length_ = SQL_NULL_DATA;
                return;
            default:
                if (statement.session().driver->usesUtf8()) {
                    utf8_ = toUtf8(value.text);
                    return as(SQL_C_CHAR, SQL_VARCHAR, utf8_.size(), utf8_.c_str(), utf8_.size());
                }
                return as(SQL_C_WCHAR, SQL_WVARCHAR, value.text.size(), value.text.c_str(),
                          value.text.size() * sizeof(char16_t));
        }
    }

private:
    SQLLEN length_ = 0;
    SQL_DATE_STRUCT date_{};
    SQL_TIME_STRUCT time_{};
    SQL_TIMESTAMP_STRUCT moment_{};
    SQLCHAR bit_ = 0;
    std::string utf8_;
};

// Returns the size of the terminating zero that a driver appends to a value of this type.
std::size_t closingBytesOf(SQLSMALLINT cType) {
    return cType == SQL_C_WCHAR ? sizeof(char16_t) : cType == SQL_C_CHAR ? 1 : 0;
}

bool hasOwnLength(SQLSMALLINT cType) {
    return cType == SQL_C_BINARY || closingBytesOf(cType) != 0;
}

template <class T>
T valueAt(std::span<const BYTE> bytes) {
    T value;
    std::memcpy(&value, bytes.data(), sizeof value);
    return value;
}

void takeOdbcDecimal(std::string_view digits, QEValue& value) {
    parseNumber(digits, value);
    if (!value.isNull()) return;
    // Also reads numbers that `parseNumber` rejects: some drivers write a decimal comma, and a decimal may be
    // infinite or NaN.
    std::string plain(digits);
    std::ranges::replace(plain, ',', '.');
    if (std::from_chars(plain.data(), plain.data() + plain.size(), value.real).ec == std::errc())
        value.kind = QEValue::Kind::real;
}

// Returns the decimal that a 32-bit number stands for: 19.99, not 19.9899997711182.
double decimalOfSingle(double value) {
    const auto single = static_cast<float>(value);
    // Keeps the decimal that some drivers return themselves.
    if (single != value) return value;
    char text[32];
    std::from_chars(text, std::to_chars(text, std::end(text), single).ptr, value);
    return value;
}

void takeOdbcNumber(double number, SQLSMALLINT sqlType, QEValue& value) {
    constexpr double maxExactNumber = 1e15;
    const bool isWhole = sqlType == SQL_TINYINT || sqlType == SQL_SMALLINT || sqlType == SQL_INTEGER;
    // Checks the value too, because SQLite may also store decimals in columns of whole numbers.
    if (isWhole && std::abs(number) < maxExactNumber && number == std::trunc(number)) {
        value.kind = QEValue::Kind::integer;
        value.integer = static_cast<std::int64_t>(number);
    } else {
        value.kind = QEValue::Kind::real;
        value.real = sqlType == SQL_REAL ? decimalOfSingle(number) : number;
    }
}

// Whether the moment is midnight at the beginning of a day that is today in some time zone.
bool isMidnightAbout(std::chrono::sys_days today, const QEMoment& at) {
    if (at.seconds != 0) return false;
    const std::chrono::year_month_day day{std::chrono::year(at.year),
                                          std::chrono::month(static_cast<unsigned>(at.month)),
                                          std::chrono::day(static_cast<unsigned>(at.day))};
    return std::chrono::abs(std::chrono::sys_days(day) - today) <= std::chrono::days(1);
}

// Stores the driver's moment in `value`, or a null if reports have no such date. Drivers return plus infinity
// as the end of the year 9999 and minus infinity as the year -9999.
void takeOdbcMoment(const SQL_TIMESTAMP_STRUCT& at, QEValue& value) {
    if (at.year == -9999) {
        value.kind = QEValue::Kind::dateTime;
        value.moment = firstMoment;
        return;
    }
    const std::chrono::year_month_day day{std::chrono::year(at.year), std::chrono::month(at.month),
                                          std::chrono::day(at.day)};
    const bool isKnown = at.year != 0 && at.year <= 9999 && day.ok();
    value.kind = isKnown ? QEValue::Kind::dateTime : QEValue::Kind::null;
    value.moment = {at.year, at.month, at.day, (at.hour * 60 + at.minute) * 60 + at.second,
                    static_cast<int>(at.fraction / 1'000'000)};
}

}  // namespace

void executeOdbc(const OdbcHandle& statement, const std::u16string& text,
                 const std::vector<QEValue>& values) {
    std::vector<OdbcArgument> arguments(values.size());
    for (std::size_t i = 0; i < values.size(); ++i)
        arguments[i].bind(statement, static_cast<SQLUSMALLINT>(i + 1), values[i]);
    statement.ask([&] { return SQLExecDirectW(statement, odbcText(text.c_str()), SQL_NTS); });
    SQLFreeStmt(statement, SQL_RESET_PARAMS);
}

void failWithoutRows() {
    fail(u"The statement returns no rows. A report needs a query, or a procedure that returns rows.");
}

std::vector<OdbcColumn> describeOdbcResult(const OdbcHandle& statement) {
    SQLSMALLINT count = 0;
    do {
        statement.check(SQLNumResultCols(statement, &count));
    } while (count == 0 && statement.check(SQLMoreResults(statement)));
    if (count <= 0) failWithoutRows();
    std::vector<OdbcColumn> columns(static_cast<std::size_t>(count));
    SQLUSMALLINT number = 0;
    for (OdbcColumn& column : columns) {
        column.name = answeredText(statement, [&](char16_t* name, SQLSMALLINT bytes) {
            SQLSMALLINT length = 0, decimals = 0, nullable = 0;
            return SQLDescribeColW(statement, ++number, odbcText(name), bytes / 2, &length, &column.sqlType,
                                   &column.size, &decimals, &nullable);
        });
    }
    std::vector<CString*> names;
    for (OdbcColumn& column : columns) names.push_back(&column.name);
    nameApart(names);
    return columns;
}

OdbcRowReader::OdbcRowReader(const OdbcHandle& statement, const Request& request, bool canReadAgain,
                             OdbcServerCursor* cursor)
    : statement_(statement),
      canReadAgain_(canReadAgain),
      guessesMoments_(canReadAgain && statement.session().driver->guessesMoments()),
      cursor_(cursor) {
    const std::vector<OdbcColumn> described = describeOdbcResult(statement);
    for (std::size_t target = 0; target < request.columns.size(); ++target) {
        const CString& name = request.columns[target].name;
        const auto place = request.byName
                               ? std::ranges::find(described, name, &OdbcColumn::name) - described.begin()
                               : static_cast<std::ptrdiff_t>(target);
        if (place >= std::ssize(described)) failForColumn(u"The result has no column " + inQuotes(name));
        const OdbcColumn& found = described[static_cast<std::size_t>(place)];
        columns_.push_back({static_cast<SQLUSMALLINT>(place + 1), target, found.sqlType});
        chooseForm(found, columns_.back());
    }
    // Sorts the columns, because some drivers return values only from left to right.
    std::ranges::sort(columns_, {}, &Column::number);
    usesBlocks_ = canReadAgain || std::ranges::all_of(columns_, &Column::isBounded);
}

OdbcRowReader::~OdbcRowReader() {
    SQLFreeStmt(statement_, SQL_CLOSE);
    SQLFreeStmt(statement_, SQL_UNBIND);
    SQLSetStmtAttrW(statement_, SQL_ATTR_ROW_ARRAY_SIZE, odbcNumber(1), 0);
    SQLSetStmtAttrW(statement_, SQL_ATTR_ROW_STATUS_PTR, nullptr, 0);
    SQLSetStmtAttrW(statement_, SQL_ATTR_ROWS_FETCHED_PTR, nullptr, 0);
}

void OdbcRowReader::chooseForm(const OdbcColumn& described, Column& column) const {
    constexpr std::size_t maxBoundedLength = 1000;
    constexpr std::size_t defaultWidth = 1024;
    constexpr std::size_t maxTimeLength = 32;
    const auto choose = [&](SQLSMALLINT cType, std::size_t width) {
        column.cType = cType;
        column.width = width;
    };
    switch (described.sqlType) {
        case SQL_BIT:
            return choose(SQL_C_BIT, 1);
        case SQL_TINYINT:
        case SQL_SMALLINT:
        case SQL_INTEGER:
            // Doesn't read 32-bit integers, because some drivers cut larger values without an error.
            return choose(statement_.session().driver->hasWideIntegers() ? SQL_C_SBIGINT : SQL_C_DOUBLE,
                          sizeof(std::int64_t));
        case SQL_REAL:
        case SQL_FLOAT:
        case SQL_DOUBLE:
            return choose(SQL_C_DOUBLE, sizeof(double));
        // Reads 64-bit integers and decimals as texts, because no numeric C type can represent all their
        // values.
        case SQL_BIGINT:
        case SQL_NUMERIC:
        case SQL_DECIMAL:
            return choose(SQL_C_CHAR, 136);
        case SQL_TYPE_TIME:
            if (statement_.session().driver->keepsDurations())
                return choose(SQL_C_WCHAR, maxTimeLength * sizeof(char16_t));
            return choose(SQL_C_TYPE_TIME, sizeof(SQL_TIME_STRUCT));
        case SQL_TYPE_DATE:
        case SQL_TYPE_TIMESTAMP:
            return choose(SQL_C_TYPE_TIMESTAMP, sizeof(SQL_TIMESTAMP_STRUCT));
        case SQL_BINARY:
        case SQL_VARBINARY:
        case SQL_LONGVARBINARY:
            column.isBounded = false;
            return choose(SQL_C_BINARY, defaultWidth);
        default:
            const bool isShortType = described.sqlType == SQL_CHAR || described.sqlType == SQL_VARCHAR ||
                                     described.sqlType == SQL_WCHAR || described.sqlType == SQL_WVARCHAR;
            column.isBounded = isShortType && described.size > 0 && described.size <= maxBoundedLength;
            column.isUtf8 = statement_.session().driver->usesUtf8();
            if (column.isUtf8)
                return choose(SQL_C_BINARY, column.isBounded ? 4 * described.size : defaultWidth);
            // A character may take two UTF-16 units.
            return choose(SQL_C_WCHAR,
                          column.isBounded ? (2 * described.size + 1) * sizeof(char16_t) : defaultWidth);
    }
}

bool OdbcRowReader::bindBlock() {
    constexpr std::size_t blockBytes = 256 * 1024;
    std::size_t rowBytes = 0;
    for (const Column& column : columns_) rowBytes += column.width + sizeof(SQLLEN);
    // A multiple of 8, so that each array starts aligned.
    const std::size_t rows = std::clamp<std::size_t>(blockBytes / rowBytes, 8, 1000) / 8 * 8;
    block_ = std::make_unique_for_overwrite<BYTE[]>(rows * rowBytes);
    statuses_.resize(rows);
    const auto accepts = [&](SQLINTEGER attribute, SQLPOINTER value) {
        return SQL_SUCCEEDED(SQLSetStmtAttrW(statement_, attribute, value, 0));
    };
    if (!accepts(SQL_ATTR_ROW_STATUS_PTR, statuses_.data()) ||
        !accepts(SQL_ATTR_ROWS_FETCHED_PTR, &rowsInBlock_) ||
        !accepts(SQL_ATTR_ROW_ARRAY_SIZE, odbcNumber(rows))) {
        return false;
    }
    BYTE* destination = block_.get();
    for (Column& column : columns_) {
        column.lengths = reinterpret_cast<SQLLEN*>(destination);
        column.values = destination + rows * sizeof(SQLLEN);
        destination = column.values + rows * column.width;
        statement_.check(SQLBindCol(statement_, column.number, column.cType, column.values,
                                    static_cast<SQLLEN>(column.width), column.lengths));
    }
    return true;
}

bool OdbcRowReader::advance() {
    // Clears the lengths, because some drivers write none for a value of fixed size, and a null of an earlier
    // row would remain.
    if (usesBlocks_) {
        for (const Column& column : columns_) std::fill_n(column.lengths, statuses_.size(), 0);
    }
    const auto next = [this] { return SQLFetch(statement_); };
    while (!statement_.ask(next)) {
        if (!cursor_ || rowsOfPart_ < cursor_->rowsInPart()) return false;
        const std::u16string nextPart = cursor_->nextPart(longBytesOfPart_ / rowsOfPart_);
        rowsOfPart_ = longBytesOfPart_ = 0;
        SQLFreeStmt(statement_, SQL_CLOSE);
        statement_.ask([&] { return SQLExecDirectW(statement_, odbcText(nextPart.c_str()), SQL_NTS); });
    }
    rowsOfPart_ += usesBlocks_ ? rowsInBlock_ : 1;
    return true;
}

bool OdbcRowReader::fetch(std::span<QEValue> row) {
    if (usesBlocks_ && !block_) usesBlocks_ = bindBlock();
    if (!usesBlocks_) {
        if (!advance()) return false;
        for (const Column& column : columns_) readWhole(column, row[column.target]);
        return true;
    }
    if (nextRow_ >= rowsInBlock_) {
        nextRow_ = 0;
        if (!advance()) return false;
        if (rowsInBlock_ == 0) fail(u"The ODBC driver doesn't report how many rows it returns.");
        today_ = std::chrono::floor<std::chrono::days>(std::chrono::system_clock::now());
        if (std::ranges::count(std::span(statuses_).first(rowsInBlock_), SQL_ROW_ERROR) > 0)
            statement_.check(SQL_ERROR);
    }
    const std::size_t index = nextRow_++;
    for (const Column& column : columns_) {
        QEValue& value = row[column.target];
        const SQLLEN length = column.lengths[index];
        const BYTE* const destination = column.values + index * column.width;
        const std::size_t size = hasOwnLength(column.cType) ? static_cast<std::size_t>(length) : column.width;
        if (length == SQL_NULL_DATA) {
            value.kind = QEValue::Kind::null;
        } else if (size <= column.width - closingBytesOf(column.cType)) {
            takeValue(column, {destination, size}, value);
            if (guessesMoments_ && value.kind == QEValue::Kind::dateTime &&
                isMidnightAbout(today_, value.moment))
                readAgain(column, index, SQL_C_WCHAR, value);
        } else if (!canReadAgain_) {
            takeBeginning(column, {destination, column.width}, value);
        } else {
            if (length > 0) longBytesOfPart_ += size;
            readAgain(column, index, column.cType, value);
        }
    }
    return true;
}

void OdbcRowReader::readAgain(Column column, SQLULEN index, SQLSMALLINT cType, QEValue& value) {
    statement_.check(SQLSetPos(statement_, index + 1, SQL_POSITION, SQL_LOCK_NO_CHANGE));
    column.cType = cType;
    readWhole(column, value);
}

void OdbcRowReader::readWhole(const Column& column, QEValue& value) {
    const NeutralLetters letters;
    constexpr std::size_t partBytes = 32 * 1024;
    const std::size_t closing = closingBytesOf(column.cType);
    std::size_t size = 0;
    for (bool hasMore = true; hasMore;) {
        if (longValue_.size() < size + partBytes + closing) longValue_.resize(size + partBytes + closing);
        SQLLEN left = 0;
        if (!statement_.check(SQLGetData(statement_, column.number, column.cType, &longValue_[size],
                                         static_cast<SQLLEN>(partBytes + closing), &left))) {
            if (size == 0) fail(u"The ODBC driver doesn't return a value of the row.");
            break;
        }
        if (left == SQL_NULL_DATA) {
            value.kind = QEValue::Kind::null;
            return;
        }
        const std::size_t announced =
            hasOwnLength(column.cType) ? static_cast<std::size_t>(left) : column.width;
        size += std::min(announced, partBytes);
        // Reports use no more bytes of a text than this: UTF-8 may need 1.5 times as many as UTF-16. Texts
        // with markup that is removed later, such as pictures, are read to the end.
        constexpr std::size_t maxBytesRead = maxColumnTextLength * 3 / 2;
        const bool isText = column.cType == SQL_C_WCHAR || column.isUtf8;
        hasMore = announced > partBytes &&
                  (!isText || size < maxBytesRead ||
                   mayHaveUnseenMarkup(std::span(longValue_).first(maxBytesRead), column.isUtf8));
    }
    takeValue(column, {longValue_.data(), size}, value);
}

// Takes the beginning of a text that is longer than declared. Any other value that is too long becomes null.
void OdbcRowReader::takeBeginning(const Column& column, std::span<const BYTE> bytes, QEValue& value) {
    value.kind = QEValue::Kind::null;
    if (column.isUtf8) {
        std::size_t size = bytes.size() - 1;
        while (size > 0 && (bytes[size] & 0xC0) == 0x80) --size;
        return takeValue(column, bytes.first(size), value);
    }
    if (column.cType != SQL_C_WCHAR) return;
    takeValue(column, bytes.first(bytes.size() - sizeof(char16_t)), value);
    value.text.resize(std::min(value.text.find(u'\0'), value.text.size()));
}

void OdbcRowReader::takeValue(const Column& column, std::span<const BYTE> bytes, QEValue& value) {
    switch (column.cType) {
        case SQL_C_BIT:
            value.kind = QEValue::Kind::boolean;
            value.integer = bytes[0] != 0;
            return;
        case SQL_C_SBIGINT:
            value.kind = QEValue::Kind::integer;
            value.integer = valueAt<std::int64_t>(bytes);
            return;
        case SQL_C_DOUBLE:
            return takeOdbcNumber(valueAt<double>(bytes), column.sqlType, value);
        case SQL_C_CHAR:
            return takeOdbcDecimal({reinterpret_cast<const char*>(bytes.data()), bytes.size()}, value);
        case SQL_C_TYPE_TIME: {
            const auto time = valueAt<SQL_TIME_STRUCT>(bytes);
            value.kind = QEValue::Kind::time;
            // Reads 24:00, at which a day may end, as its last second.
            value.moment = {.seconds = std::min((time.hour * 60 + time.minute) * 60 + time.second, 86399)};
            return;
        }
        case SQL_C_TYPE_TIMESTAMP:
            return takeOdbcMoment(valueAt<SQL_TIMESTAMP_STRUCT>(bytes), value);
        case SQL_C_BINARY:
            if (column.isUtf8) {
                value.kind = QEValue::Kind::text;
                return assignUtf8(value.text, {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
            }
            value.kind = QEValue::Kind::bytes;
            return value.bytes.assign(bytes.begin(), bytes.end());
        default:
            value.kind = QEValue::Kind::text;
            value.text.resize(bytes.size() / sizeof(char16_t));
            std::memcpy(value.text.data(), bytes.data(), value.text.size() * sizeof(char16_t));
    }
}

}  // namespace varnock::engine
