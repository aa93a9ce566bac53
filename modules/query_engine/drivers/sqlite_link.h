// SQLite, linked in: database files, which are only ever read, and the engine's own temporary stores.
#pragma once

#include "query_engine/drivers/driver.h"

namespace varnock::engine {

// Never makes the file.
LinkPtr openSqliteFile(const CString& path);
bool isFileThere(const CString& path);
bool isSqliteFile(const CString& path);
const std::shared_ptr<const Dialect>& sqliteDialect();

// A private database that goes with its last use.
class TemporaryStore : public Link {
public:
    // The last column of each table numbers its rows, and is null only where a join finds none. SQLite passes
    // no rowid out of a join in parentheses.
    static constexpr TextView rowNumberColumn = u"{row}";

    // Takes all rows of the cursor, in the form of the columns' types. `read` are the types that reports have
    // of them.
    virtual void addTable(const CString& name, const std::vector<QEField>& columns,
                          std::span<const QEField> read, Cursor& rows) = 0;
};
std::shared_ptr<TemporaryStore> createTemporaryStore();

}  // namespace varnock::engine
