#include "query_engine/drivers/odbc_server_cursor.h"

#include "query_engine/values.h"

namespace varnock::engine {

OdbcServerCursor::OdbcServerCursor(const OdbcHandle& statement)
    : statement_(statement),
      name_(u"rows_" + integerText(statement.session().beginCursor())),
      nextPart_(u"FETCH FORWARD " + integerText(rowsInPart) + u" FROM " + name_) {}

OdbcServerCursor::~OdbcServerCursor() {
    SQLFreeStmt(statement_, SQL_CLOSE);
    if (statement_.session().endCursor(wasReadToEnd_)) return;
    const OdbcSession::Call underWay(statement_.session());
    SQLExecDirectW(statement_, odbcText((u"CLOSE " + name_).c_str()), SQL_NTS);
}

std::u16string OdbcServerCursor::opening(TextView query) const {
    // A server takes for granted that a tenth of a cursor's rows will do, and would choose its plan for that.
    return std::u16string((u"SET LOCAL cursor_tuple_fraction = 1; DECLARE " + name_ +
                           u" NO SCROLL CURSOR FOR " + query + u"; " + nextPart_)
                              .view());
}

}  // namespace varnock::engine
