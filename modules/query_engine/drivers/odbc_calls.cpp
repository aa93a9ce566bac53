#include "query_engine/drivers/odbc_calls.h"

#include "query_engine/failure.h"

namespace varnock::engine {

OdbcHandle::OdbcHandle(SQLSMALLINT type, const OdbcHandle& parent)
    : type_(type), isLost_(type == SQL_HANDLE_STMT ? parent.isLost_ : std::make_shared<std::atomic<bool>>()) {
    const SQLRETURN result = SQLAllocHandle(type, parent, &handle_);
    if (!parent.handle_ && !SQL_SUCCEEDED(result)) fail(u"The ODBC driver manager can't be started.");
    parent.check(result);
}

OdbcHandle::~OdbcHandle() {
    if (!handle_) return;
    // A driver that reads through a cursor may have left a transaction open.
    if (type_ == SQL_HANDLE_DBC && !SQL_SUCCEEDED(SQLDisconnect(handle_))) {
        SQLEndTran(type_, handle_, SQL_ROLLBACK);
        SQLDisconnect(handle_);
    }
    SQLFreeHandle(type_, handle_);
}

OdbcHandle::Diagnosis OdbcHandle::diagnosis() const {
    constexpr SQLSMALLINT mostRecords = 4;
    Diagnosis found;
    for (SQLSMALLINT record = 1; record <= mostRecords; ++record) {
        char16_t state[6] = {}, text[1024] = {};
        SQLINTEGER nativeError = 0;
        SQLSMALLINT length = 0;
        if (!SQL_SUCCEEDED(SQLGetDiagRecW(type_, handle_, record, odbcText(state), &nativeError,
                                          odbcText(text), std::size(text) - 1, &length))) {
            break;
        }
        if (record == 1) found.state = state;
        found.text += CString(u" ") + text;
    }
    for (const TextView space : {u"\r", u"\n", u"\t"}) found.text.replace(space, u" ");
    found.text.trim();
    if (found.text.view().ends_with(u'.')) found.text.truncate(found.text.length() - 1);
    if (found.text.empty()) found.text = u"The ODBC driver gives no reason for its failure";
    return found;
}

bool OdbcHandle::check(SQLRETURN result) const {
    if (SQL_SUCCEEDED(result) || result == SQL_NO_DATA) return result != SQL_NO_DATA;
    const auto [state, text] = diagnosis();
    // The standard's states, then PostgreSQL's own.
    if (state == u"42S22" || state == u"42703") failForColumn(text);
    if (state == u"42S02" || state == u"42P01")
        fail(text + u". Check the table's name and the database that the report logs on to.",
             engine_result::tableGone);
    if (state.left(2) == u"08" || state.left(3) == u"57P") {
        *isLost_ = true;
        fail(text + u". The connection to the server is lost; run the report again when it is back.");
    }
    fail(text);
}

}  // namespace varnock::engine
