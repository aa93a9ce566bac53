// The handles of ODBC, and its failures as the engine's.
#pragma once

#include <chrono>
#include <clocale>
#include <mutex>
#include <thread>

// Ours first: ODBC's headers have their own idea of some basic names.
#include "query_engine/drivers/odbc_driver.h"
// clang-format off
#include <sql.h>
#include <sqlext.h>
// clang-format on

namespace varnock::engine {

static_assert(sizeof(SQLWCHAR) == sizeof(char16_t));

// The driver manager and drivers compare words such as "UID" and "Infinity" without case by the C locale of
// the host, and in Turkish "I" isn't the capital of "i". So logons and queries have other letters, whatever
// another thread sets meanwhile.
class UsualLetters {
public:
    UsualLetters();
    ~UsualLetters();
    UsualLetters(const UsualLetters&) = delete;
    UsualLetters& operator=(const UsualLetters&) = delete;

private:
    locale_t before_;
};

// What the handles of one connection share. It has one user at a time (see spare_links.h).
class OdbcSession {
public:
    // Asks a server that hasn't been asked for a while.
    bool isAlive();
    // Whether the failure means that the server is gone.
    bool isLostAfter(const CString& state);
    // The server has just been asked something.
    void noteCall() noexcept { lastCall_ = Clock::now(); }

    SQLHANDLE connection = nullptr;
    const OdbcDriver* driver = &odbcDriverNamed({});
    // In place of SQLCancel, for drivers that can't have it meet a thread in their statement.
    std::function<void()> endQuery;

private:
    using Clock = std::chrono::steady_clock;

    bool answers();

    Clock::time_point lastCall_ = Clock::now();
};

class OdbcHandle {
public:
    OdbcHandle() = default;
    // An environment has no parent.
    OdbcHandle(SQLSMALLINT type, const OdbcHandle& parent);
    OdbcHandle(OdbcHandle&& other) noexcept { *this = std::move(other); }
    OdbcHandle& operator=(OdbcHandle&& other) noexcept {
        std::swap(type_, other.type_);
        std::swap(handle_, other.handle_);
        std::swap(session_, other.session_);
        return *this;
    }
    // Disconnects a connection.
    ~OdbcHandle();

    operator SQLHANDLE() const noexcept { return handle_; }

    struct Diagnosis {
        CString state;
        CString text;  // on one line
    };
    Diagnosis diagnosis() const;
    // Answers false for "no data".
    bool check(SQLRETURN result) const;
    // Like `check`, for a statement's call that may wait for the server. A cancel of the job ends it.
    template <class Call>
    bool ask(Call&& call) const {
        SQLRETURN result = SQL_ERROR;
        std::timed_mutex atWork;
        {
            std::jthread cancelling;
            const std::stop_callback cancelled(jobStopToken(), [&] { cancelling = startCancelling(atWork); });
            const std::lock_guard working(atWork);
            if (!isJobCancelled()) {
                const UsualLetters letters;
                result = call();
                session_->noteCall();
            }
        }
        // A cancelled statement may look as if it had no more rows.
        if (isJobCancelled()) failAsCancelled();
        return check(result);
    }
    OdbcSession& session() const noexcept { return *session_; }

private:
    // On a thread of its own, since a cancel may wait for the server, too, and whoever asks for it must not.
    // `atWork` is held while a call runs.
    std::jthread startCancelling(std::timed_mutex& atWork) const noexcept;

    SQLSMALLINT type_ = 0;
    SQLHANDLE handle_ = nullptr;
    std::shared_ptr<OdbcSession> session_;
};

// ODBC changes none of the texts that it is given.
inline SQLWCHAR* odbcText(const char16_t* text) noexcept {
    return reinterpret_cast<SQLWCHAR*>(const_cast<char16_t*>(text));
}
inline SQLPOINTER odbcNumber(SQLULEN number) noexcept {
    return reinterpret_cast<SQLPOINTER>(number);
}

// Answers the text that `call` writes into a buffer, whose size it gets in bytes.
template <class Call>
CString answeredText(const OdbcHandle& handle, Call&& call) {
    char16_t text[1024] = {};
    handle.check(call(text, static_cast<SQLSMALLINT>(sizeof text - sizeof(char16_t))));
    return text;
}

}  // namespace varnock::engine
