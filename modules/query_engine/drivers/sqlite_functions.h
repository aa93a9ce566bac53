// What a statement needs to see SQLite's values as a report does (see sql/sqlite_dialect.cpp).
#pragma once

#include <sqlite3.h>

#include "database/engine/engine_query.h"

namespace varnock::engine {

// report_text, report_number, report_date, ..., and the summaries. They answer SQLite's result.
int registerValueFunctions(sqlite3* database);
// The collation report_order, and report_key, report_like and report_starts; each with "_nocase" for rules
// that ignore case. `isUtf8` is how the database holds its texts.
int registerTextRules(sqlite3* database, const QETextRules& rules, bool isUtf8);

void readSqliteValue(sqlite3_value* source, QEValue& value);
// Dates and times as ISO texts.
int bindSqliteValue(sqlite3_stmt* statement, int position, const QEValue& value);

}  // namespace varnock::engine
