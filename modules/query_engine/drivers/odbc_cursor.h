// Functions that run a statement through ODBC and read its rows in blocks of limited size.
#pragma once

#include "query_engine/drivers/odbc_server_cursor.h"

namespace varnock::engine {

// Runs the statement without preparing it, which would ask the server twice for each run of a subreport. A
// prepared statement couldn't be reused either, because some drivers would read its rows with the columns
// that the tables had before.
void executeOdbc(const OdbcHandle& statement, const std::u16string& text, const std::vector<QEValue>& values);

struct OdbcColumn {
    CString name;
    SQLSMALLINT sqlType = 0;
    SQLULEN size = 0;  // characters or bytes; 0 where the driver can't tell
};
[[noreturn]] void failWithoutRows();
// Returns the columns of the first result that has any. Skips results without columns, such as a procedure's
// row counts.
std::vector<OdbcColumn> describeOdbcResult(const OdbcHandle& statement);

class OdbcRowReader {
public:
    // `canReadAgain` says whether the driver can return the rest of a long value from a block of rows.
    // `cursor` is the server cursor that the statement has opened, or null.
    OdbcRowReader(const OdbcHandle& statement, const Request& request, bool canReadAgain,
                  OdbcServerCursor* cursor = nullptr);
    ~OdbcRowReader();
    OdbcRowReader(const OdbcRowReader&) = delete;
    OdbcRowReader& operator=(const OdbcRowReader&) = delete;

    bool fetch(std::span<QEValue> row);

private:
    struct Column {
        SQLUSMALLINT number;
        std::size_t target;  // index in the row of `fetch`
        SQLSMALLINT sqlType;
        SQLSMALLINT cType = SQL_C_WCHAR;
        std::size_t width = 0;  // bytes for the value of one row
        bool isBounded = true;
        bool isUtf8 = false;  // a text that is read as bytes
        BYTE* values = nullptr;
        SQLLEN* lengths = nullptr;
    };

    void chooseForm(const OdbcColumn& described, Column& column) const;
    static void takeBeginning(const Column& column, std::span<const BYTE> bytes, QEValue& value);
    static void takeValue(const Column& column, std::span<const BYTE> bytes, QEValue& value);
    // Prepares reading by blocks. Returns false if the driver doesn't support that.
    bool bindBlock();
    // Moves to the next block or, without blocks, to the next row. Returns false at the end.
    bool advance();
    void readAgain(Column column, SQLULEN index, SQLSMALLINT cType, QEValue& value);
    void readWhole(const Column& column, QEValue& value);

    const OdbcHandle& statement_;
    std::vector<Column> columns_;
    bool canReadAgain_;
    const bool guessesMoments_;
    OdbcServerCursor* cursor_;
    std::size_t rowsOfPart_ = 0;
    std::size_t longBytesOfPart_ = 0;
    bool usesBlocks_ = false;
    std::unique_ptr<BYTE[]> block_;
    std::vector<SQLUSMALLINT> statuses_;
    SQLULEN rowsInBlock_ = 0;
    SQLULEN nextRow_ = 0;
    std::chrono::sys_days today_;  // when the block was read
    std::vector<BYTE> longValue_;
};

}  // namespace varnock::engine
