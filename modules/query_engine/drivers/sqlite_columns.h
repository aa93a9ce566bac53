// What the columns of a SQLite database hold, which needn't be what they declare.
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
    // See Link::writesAlike.
    bool areWrittenAlike(SqliteDatabase& database, const QELink& link);

private:
    // As found in this state of the file: a subreport asks for each group.
    std::unordered_map<std::u16string, bool> known_;
    int state_ = 0;
};

}  // namespace varnock::engine
