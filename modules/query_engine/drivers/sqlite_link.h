// Connections to SQLite databases: files, which are only read, and the engine's own temporary stores.
#pragma once

#include "query_engine/drivers/driver.h"

namespace varnock::engine {

// Opens the file, or fails if it doesn't exist.
LinkPtr openSqliteFile(const CString& path);
bool isFileThere(const CString& path);
bool isSqliteFile(const CString& path);
const std::shared_ptr<const Dialect>& sqliteDialect();

// A private database, which is deleted after its last use.
class TemporaryStore : public Link {
public:
    // The last column of each table, which numbers its rows. It is null only if a join finds no row. The
    // rowid can't be used, because SQLite doesn't pass it out of a join in parentheses.
    static constexpr TextView rowNumberColumn = u"{row}";

    // Adds a table with all rows of the cursor. `columns` has the types in which the values are stored, and
    // `read` those in which the report reads them: a date is stored as a date-time if the query links it with
    // one.
    virtual void addTable(const CString& name, const std::vector<QEField>& columns,
                          std::span<const QEField> read, Cursor& rows) = 0;
};
std::shared_ptr<TemporaryStore> createTemporaryStore();

}  // namespace varnock::engine
