#include "query_engine/drivers/odbc_server_cursor.h"

#include "query_engine/values.h"

namespace varnock::engine {

// Begins with small parts, because nobody knows how long the next rows are: after a thousand rows without a
// picture, each may have megabytes.
OdbcServerCursor::OdbcServerCursor(const OdbcHandle& statement, const Request& request)
    : statement_(statement),
      maxRows_(std::ranges::count(request.columns, ValueType::blob, &QEField::type) > 0 ? 100 : 10'000),
      rowsInPart_(std::min<std::size_t>(maxRows_ / 10, 100)) {
    // Turns autocommit off, because a cursor needs a transaction, which the next statement then begins.
    setAutocommit(SQL_AUTOCOMMIT_OFF);
}

OdbcServerCursor::~OdbcServerCursor() {
    OdbcSession& session = statement_.session();
    SQLFreeStmt(statement_, SQL_CLOSE);
    if (!wasReadToEnd_) SQLEndTran(SQL_HANDLE_DBC, session.connection, SQL_ROLLBACK);
    setAutocommit(SQL_AUTOCOMMIT_ON);
    session.noteCall();
}

void OdbcServerCursor::setAutocommit(SQLULEN value) const {
    SQLSetConnectAttrW(statement_.session().connection, SQL_ATTR_AUTOCOMMIT, odbcNumber(value), 0);
}

std::u16string OdbcServerCursor::opening(TextView query) const {
    // Tells the server that all rows will be read. Otherwise it would choose a plan for reading only a tenth
    // of them.
    return std::u16string((u"SET LOCAL cursor_tuple_fraction = 1; DECLARE report_rows NO SCROLL CURSOR FOR " +
                           CString(query) + u"; " + fetching())
                              .view());
}

std::u16string OdbcServerCursor::nextPart(std::size_t longBytes) {
    constexpr std::size_t maxBytes = 16 << 20;
    rowsInPart_ = std::clamp<std::size_t>(maxBytes / (longBytes + 1), 1, maxRows_);
    return std::u16string(fetching().view());
}

CString OdbcServerCursor::fetching() const {
    return u"FETCH FORWARD " + integerText(static_cast<std::int64_t>(rowsInPart_)) + u" FROM report_rows";
}

}  // namespace varnock::engine
