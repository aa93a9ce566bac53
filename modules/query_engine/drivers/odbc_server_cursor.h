// A query whose rows a server hands out in parts, so that only one part is held in memory.
#pragma once

#include "query_engine/drivers/odbc_calls.h"

namespace varnock::engine {

// A driver that makes such a cursor by itself asks for the next part while its rows are being read, and
// PostgreSQL's then crashes when the session is cut off. Here each part is the answer to a statement of its
// own, which has arrived before its first row is read. A connection has one at a time.
class OdbcServerCursor {
public:
    static constexpr std::size_t rowsInPart = 10'000;

    // Runs nothing yet. The statement must outlive it.
    explicit OdbcServerCursor(const OdbcHandle& statement);
    ~OdbcServerCursor();
    OdbcServerCursor(const OdbcServerCursor&) = delete;
    OdbcServerCursor& operator=(const OdbcServerCursor&) = delete;

    // Opens it for the query and gives the first part.
    std::u16string opening(TextView query) const;
    const CString& nextPart() const noexcept { return nextPart_; }
    // Keeps what functions in the query have written; of a report that failed or was cancelled, no half
    // stays.
    void markReadToEnd() noexcept { wasReadToEnd_ = true; }

private:
    void setAutocommit(SQLULEN value) const;

    const OdbcHandle& statement_;
    const CString nextPart_;
    bool wasReadToEnd_ = false;
};

}  // namespace varnock::engine
