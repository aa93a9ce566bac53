// Running a statement through ODBC, and reading its rows in blocks of bounded size.
#pragma once

#include "query_engine/drivers/odbc_server_cursor.h"

namespace varnock::engine {

// Without preparing the statement first, which would ask the server twice for each run of a subreport. Nor is
// it kept for the next run: some drivers read it by the columns that the tables had then.
void executeOdbc(const OdbcHandle& statement, const std::u16string& text, const std::vector<QEValue>& values);

struct OdbcColumn {
    CString name;
    SQLSMALLINT sqlType = 0;
    SQLULEN size = 0;  // characters or bytes; 0 where the driver can't tell
};
[[noreturn]] void failWithoutRows();
// Of a statement that has run. Results without columns, such as a procedure's counts of rows, are passed
// over.
std::vector<OdbcColumn> describeOdbcResult(const OdbcHandle& statement);

class OdbcRowReader {
public:
    // `canReadAgain`: the driver gives the rest of a long value out of a block of rows. `cursor`: where the
    // statement has opened one.
    OdbcRowReader(const OdbcHandle& statement, const Request& request, bool canReadAgain,
                  OdbcServerCursor* cursor = nullptr);
    ~OdbcRowReader();
    OdbcRowReader(const OdbcRowReader&) = delete;
    OdbcRowReader& operator=(const OdbcRowReader&) = delete;

    bool fetch(std::span<QEValue> row);

private:
    struct Column {
        SQLUSMALLINT number;
        std::size_t target;  // in the row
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
    // False for a driver that knows no blocks.
    bool bindBlock();
    // To the next block of rows, or the next row.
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
    std::chrono::sys_days today_;  // when the block came
    std::vector<BYTE> longValue_;
};

}  // namespace varnock::engine
