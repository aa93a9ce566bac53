// Functions that find out what the columns of a SQLite database contain, which may differ from their
// declarations.
#pragma once

#include "database/engine/engine_query.h"
#include "query_engine/drivers/sqlite_database.h"

namespace varnock::engine {

// See Link::describe.
std::vector<QEField> describeSqliteColumns(SqliteDatabase& database, const Sql& statement,
                                           const QETable* known);

// See Link::ignoresCase.
bool sqliteIgnoresCase(SqliteDatabase& database, const Sql& statement, TextView column);

// See Link::collationFor.
CString sqliteCollationFor(const SqliteDatabase& database, const QELink& link);

class SqliteMoments {
public:
    // Whether both columns store dates or times in the same form (see Link::writesAlike).
    bool areWrittenAlike(SqliteDatabase& database, const QELink& link);

private:
    // Cached results for this state of the file, because a subreport asks again for each group.
    std::unordered_map<std::u16string, bool> known_;
    int state_ = 0;
};

}  // namespace varnock::engine
