// A query whose rows a server returns in parts, so that only one part is in memory.
#pragma once

#include "query_engine/drivers/odbc_calls.h"

namespace varnock::engine {

// A cursor on the server. If the driver itself creates such a cursor, it asks for the next part while rows
// are being read, and PostgreSQL's driver then crashes if the session is cut off. Here each part is the
// result of a separate statement, and arrives before its first row is read. A connection can have only one
// such cursor at a time.
class OdbcServerCursor {
public:
    // Doesn't run anything yet. The statement must outlive the cursor.
    OdbcServerCursor(const OdbcHandle& statement, const Request& request);
    ~OdbcServerCursor();
    OdbcServerCursor(const OdbcServerCursor&) = delete;
    OdbcServerCursor& operator=(const OdbcServerCursor&) = delete;

    // Returns the SQL that opens the cursor for the query and fetches the first part.
    std::u16string opening(TextView query) const;
    // Returns the number of rows in the current part. Only the last part may have fewer.
    std::size_t rowsInPart() const noexcept { return rowsInPart_; }
    // Returns the SQL that fetches the next part. `longBytes` is the average size of a row's long values in
    // the last part.
    std::u16string nextPart(std::size_t longBytes);
    // Keeps what functions in the query have written to the database. Without this call, their changes are
    // undone, so that a failed or cancelled report leaves nothing half done.
    void markReadToEnd() noexcept { wasReadToEnd_ = true; }

private:
    void setAutocommit(SQLULEN value) const;
    CString fetching() const;

    const OdbcHandle& statement_;
    const std::size_t maxRows_;
    std::size_t rowsInPart_;
    bool wasReadToEnd_ = false;
};

}  // namespace varnock::engine
