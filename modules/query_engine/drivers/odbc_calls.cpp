#include "query_engine/drivers/odbc_calls.h"

#include "platform/threads/thread_memory.h"
#include "query_engine/failure.h"

namespace varnock::engine {

NeutralLetters::NeutralLetters() {
    // Changes only LC_CTYPE. The other categories are copied from the locale that the host has at the first
    // call.
    static const locale_t neutral = newlocale(LC_CTYPE_MASK, "C.UTF-8", duplocale(uselocale(nullptr)));
    before_ = uselocale(neutral);
}

NeutralLetters::~NeutralLetters() {
    uselocale(before_);
}

// The SQLSTATE of errors that don't say what has happened.
constexpr TextView generalState = u"HY000";

bool OdbcSession::isAlive() {
    // Assumes after a cancel that the server is alive: the job may have been cancelled because the server
    // takes too long to answer.
    if (isJobCancelled()) return true;
    // For this time after a call, the server counts as alive, so that queries in quick succession don't ask
    // it each time.
    constexpr std::chrono::milliseconds maxTrustedTime{50};
    const bool isCurrent = Clock::now() - lastCall_ < maxTrustedTime;
    // Doesn't read SQL_ATTR_CONNECTION_DEAD within `maxTrustedTime` if the driver has no `probe`, because
    // such a driver may ask its server for this attribute.
    if (isCurrent && driver->probe().empty()) return true;
    SQLULEN isDead = SQL_CD_FALSE;
    SQLGetConnectAttrW(connection, SQL_ATTR_CONNECTION_DEAD, &isDead, 0, nullptr);
    return isDead == SQL_CD_FALSE && (isCurrent || answers());
}

bool OdbcSession::isLostAfter(const CString& state) {
    if (driver->faultOf(state) == OdbcDriver::Fault::link) return true;
    return state == generalState && connection && !answers();
}

bool OdbcSession::answers() {
    if (driver->probe().empty() || isJobCancelled()) return true;
    SQLHANDLE statement = nullptr;
    if (!SQL_SUCCEEDED(SQLAllocHandle(SQL_HANDLE_STMT, connection, &statement))) return false;
    const bool succeeded =
        SQL_SUCCEEDED(SQLExecDirectW(statement, odbcText(driver->probe().data()), SQL_NTS));
    noteCall();
    // A server that refuses the statement is alive, so the kind of error decides.
    char16_t state[6] = {};
    SQLINTEGER nativeError = 0;
    if (!succeeded)
        SQLGetDiagRecW(SQL_HANDLE_STMT, statement, 1, odbcText(state), &nativeError, nullptr, 0, nullptr);
    SQLFreeHandle(SQL_HANDLE_STMT, statement);
    return succeeded || (state != generalState && driver->faultOf(state) != OdbcDriver::Fault::link);
}

OdbcHandle::OdbcHandle(SQLSMALLINT type, const OdbcHandle& parent)
    : type_(type), session_(type == SQL_HANDLE_STMT ? parent.session_ : std::make_shared<OdbcSession>()) {
    const SQLRETURN result = SQLAllocHandle(type, parent, &handle_);
    if (!parent.handle_ && !SQL_SUCCEEDED(result)) fail(u"The ODBC driver manager can't be started.");
    parent.check(result);
    if (type == SQL_HANDLE_DBC) session_->connection = handle_;
}

OdbcHandle::~OdbcHandle() {
    if (!handle_) return;
    // If the driver refuses to disconnect, ends the transaction that a cursor may have left open.
    if (type_ == SQL_HANDLE_DBC && !SQL_SUCCEEDED(SQLDisconnect(handle_))) {
        SQLEndTran(type_, handle_, SQL_ROLLBACK);
        SQLDisconnect(handle_);
    }
    SQLFreeHandle(type_, handle_);
}

std::jthread OdbcHandle::startCancelling(std::timed_mutex& atWork) const noexcept {
    // Cancels repeatedly, because a cancel that reaches the server just before the statement has no effect.
    const auto cancelUntilFree = [this, &atWork] {
        reserveThreadMemory();
        using std::chrono::milliseconds;
        for (milliseconds pause{0}; !lockWithin(atWork, pause);
             pause = std::clamp(2 * pause, milliseconds(20), milliseconds(1000))) {
            if (session_->endQuery)
                session_->endQuery();
            else
                SQLCancel(handle_);
        }
        atWork.unlock();
    };
    try {
        return std::jthread(cancelUntilFree);
    } catch (const std::exception&) {
        return {};  // No other thread can be started, so the job ends only when its server answers.
    }
}

OdbcHandle::Diagnosis OdbcHandle::diagnosis() const {
    constexpr SQLSMALLINT maxRecords = 4;
    Diagnosis found;
    for (SQLSMALLINT record = 1; record <= maxRecords; ++record) {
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
    const OdbcDriver::Fault fault = session_->driver->faultOf(state);
    if (fault == OdbcDriver::Fault::column) failForColumn(text);
    if (fault == OdbcDriver::Fault::table)
        fail(text + u". Check the table's name and the database that the report logs on to.",
             engine_result::tableGone);
    if (session_->isLostAfter(state))
        fail(u"The connection to the server is lost; run the report again when it is back. " + text);
    fail(text);
}

}  // namespace varnock::engine
