// ODBC's handles, and the conversion of its errors to the engine's failures.
#pragma once

#include <chrono>
#include <clocale>
#include <mutex>
#include <thread>

// Must come first, because ODBC's headers define some basic names differently.
#include "query_engine/drivers/odbc_driver.h"
// clang-format off
#include <sql.h>
#include <sqlext.h>
// clang-format on

namespace varnock::engine {

static_assert(sizeof(SQLWCHAR) == sizeof(char16_t));

// A scope in which the thread has a neutral character locale (LC_CTYPE), even if another thread changes the
// host's. The driver manager and drivers use this locale to compare words such as "UID" without case, which
// would fail in Turkish, where "I" isn't the capital of "i".
class NeutralLetters {
public:
    NeutralLetters();
    ~NeutralLetters();
    NeutralLetters(const NeutralLetters&) = delete;
    NeutralLetters& operator=(const NeutralLetters&) = delete;

private:
    locale_t before_;
};

// The state that the handles of one connection share. Only one statement uses it at a time (see
// spare_links.h).
class OdbcSession {
public:
    // Whether the server is there. Asks it only if the last call was some time ago.
    bool isAlive();
    // Whether the failure means that the server is gone.
    bool isLostAfter(const CString& state);
    // Notes that the server has just been called.
    void noteCall() noexcept { lastCall_ = Clock::now(); }

    SQLHANDLE connection = nullptr;
    const OdbcDriver* driver = &odbcDriverNamed({});
    // Ends the running query in place of SQLCancel, for drivers in which that call isn't safe while a thread
    // uses the statement.
    std::function<void()> endQuery;

private:
    using Clock = std::chrono::steady_clock;

    bool answers();

    Clock::time_point lastCall_ = Clock::now();
};

class OdbcHandle {
public:
    OdbcHandle() = default;
    // `parent` is an empty handle for an environment.
    OdbcHandle(SQLSMALLINT type, const OdbcHandle& parent);
    OdbcHandle(OdbcHandle&& other) noexcept { *this = std::move(other); }
    OdbcHandle& operator=(OdbcHandle&& other) noexcept {
        std::swap(type_, other.type_);
        std::swap(handle_, other.handle_);
        std::swap(session_, other.session_);
        return *this;
    }
    // Frees the handle. A connection is disconnected first.
    ~OdbcHandle();

    operator SQLHANDLE() const noexcept { return handle_; }

    struct Diagnosis {
        CString state;
        CString text;  // on one line
    };
    Diagnosis diagnosis() const;
    // Throws if the call has failed. Returns false for "no data".
    bool check(SQLRETURN result) const;
    // Makes a call that may wait for the server, and checks its result. A cancel of the job ends the call.
    template <class Call>
    bool ask(Call&& call) const {
        SQLRETURN result = SQL_ERROR;
        std::timed_mutex atWork;
        {
            std::jthread cancelling;
            const std::stop_callback cancelled(jobStopToken(), [&] { cancelling = startCancelling(atWork); });
            const std::lock_guard working(atWork);
            if (!isJobCancelled()) {
                const NeutralLetters letters;
                result = call();
                session_->noteCall();
            }
        }
        // Checks the job first, because a cancelled statement may look as if it had no more rows.
        if (isJobCancelled()) failAsCancelled();
        return check(result);
    }
    OdbcSession& session() const noexcept { return *session_; }

private:
    // Starts a thread that cancels the statement, because a cancel may wait for the server, and its caller
    // must not wait. `atWork` is locked while a call runs.
    std::jthread startCancelling(std::timed_mutex& atWork) const noexcept;

    SQLSMALLINT type_ = 0;
    SQLHANDLE handle_ = nullptr;
    std::shared_ptr<OdbcSession> session_;
};

// Casts away const, because ODBC doesn't change its input texts.
inline SQLWCHAR* odbcText(const char16_t* text) noexcept {
    return reinterpret_cast<SQLWCHAR*>(const_cast<char16_t*>(text));
}
inline SQLPOINTER odbcNumber(SQLULEN number) noexcept {
    return reinterpret_cast<SQLPOINTER>(number);
}

// Returns the text that `call` writes into a buffer. `call` gets the buffer and its size in bytes.
template <class Call>
CString answeredText(const OdbcHandle& handle, Call&& call) {
    char16_t text[1024] = {};
    handle.check(call(text, static_cast<SQLSMALLINT>(sizeof text - sizeof(char16_t))));
    return text;
}

}  // namespace varnock::engine
