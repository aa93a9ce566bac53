#include "query_engine/drivers/odbc_server_cursor.h"

#include "query_engine/values.h"

namespace varnock::engine {

OdbcServerCursor::OdbcServerCursor(const OdbcHandle& statement)
    : statement_(statement), nextPart_(u"FETCH FORWARD " + integerText(rowsInPart) + u" FROM report_rows") {
    // The server's cursors live within a transaction, which the next statement then begins.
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
    // A server takes for granted that a tenth of a cursor's rows will do, and would choose its plan for that.
    return std::u16string((u"SET LOCAL cursor_tuple_fraction = 1; DECLARE report_rows NO SCROLL CURSOR FOR " +
                           CString(query) + u"; " + nextPart_)
                              .view());
}

}  // namespace varnock::engine
