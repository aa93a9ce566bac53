// The handles of ODBC, and its failures as the engine's.
#pragma once

// Ours first: ODBC's headers have their own idea of some basic names.
#include "query_engine/drivers/driver.h"
// clang-format off
#include <sql.h>
#include <sqlext.h>
// clang-format on

namespace varnock::engine {

static_assert(sizeof(SQLWCHAR) == sizeof(char16_t));

class OdbcHandle {
public:
    OdbcHandle() = default;
    // An environment has no parent.
    OdbcHandle(SQLSMALLINT type, const OdbcHandle& parent);
    OdbcHandle(OdbcHandle&& other) noexcept { *this = std::move(other); }
    OdbcHandle& operator=(OdbcHandle&& other) noexcept {
        std::swap(type_, other.type_);
        std::swap(handle_, other.handle_);
        std::swap(isLost_, other.isLost_);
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
    // A call on the connection or one of its statements has found the server gone.
    bool isLost() const noexcept { return *isLost_; }

private:
    SQLSMALLINT type_ = 0;
    SQLHANDLE handle_ = nullptr;
    std::shared_ptr<std::atomic<bool>> isLost_;
};

// ODBC changes none of the texts that it is given.
inline SQLWCHAR* odbcText(const char16_t* text) noexcept {
    return reinterpret_cast<SQLWCHAR*>(const_cast<char16_t*>(text));
}
inline SQLPOINTER odbcNumber(SQLULEN number) noexcept {
    return reinterpret_cast<SQLPOINTER>(number);
}

// Of a call that takes a buffer and its size in bytes.
template <class Call>
CString answeredText(const OdbcHandle& handle, Call&& call) {
    char16_t text[1024] = {};
    handle.check(call(text, static_cast<SQLSMALLINT>(sizeof text - sizeof(char16_t))));
    return text;
}

}  // namespace varnock::engine
