// A query whose rows a server hands out in parts, so that only one part is held in memory.
#pragma once

#include "query_engine/drivers/odbc_calls.h"

namespace varnock::engine {

// A driver that makes such a cursor by itself asks for the next part while its rows are being read, and
// PostgreSQL's then crashes when the session is cut off. Here each part is the answer to a statement of its
// own, which has arrived before its first row is read. A connection has one at a time.
class OdbcServerCursor {
public:
    // Runs nothing yet. The statement must outlive it.
    OdbcServerCursor(const OdbcHandle& statement, const Request& request);
    ~OdbcServerCursor();
    OdbcServerCursor(const OdbcServerCursor&) = delete;
    OdbcServerCursor& operator=(const OdbcServerCursor&) = delete;

    // Opens it for the query and gives the first part.
    std::u16string opening(TextView query) const;
    // Fewer come only in the last part.
    std::size_t rowsInPart() const noexcept { return rowsInPart_; }
    // `longBytes` is what the long values of a row of the last part have taken, on average.
    std::u16string nextPart(std::size_t longBytes);
    // Keeps what functions in the query have written; of a report that failed or was cancelled, no half
    // stays.
    void markReadToEnd() noexcept { wasReadToEnd_ = true; }

private:
    void setAutocommit(SQLULEN value) const;
    CString fetching() const;

    const OdbcHandle& statement_;
    const std::size_t mostRows_;
    std::size_t rowsInPart_;
    bool wasReadToEnd_ = false;
};

}  // namespace varnock::engine
