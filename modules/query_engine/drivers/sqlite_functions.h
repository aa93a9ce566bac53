// SQL functions that let SQLite see values as a report does (see sql/sqlite_dialect.cpp).
#pragma once

#include <sqlite3.h>

#include "database/engine/engine_query.h"

namespace varnock::engine {

// Registers report_text, report_number, report_date and the like, and the summaries. Returns SQLite's result
// code.
int registerValueFunctions(sqlite3* database);
// Registers the collation report_order, and functions such as report_key, report_like and report_starts. For
// rules that ignore case, the names end in "_nocase". `isUtf8` says whether the database stores texts in
// UTF-8.
int registerTextRules(sqlite3* database, const QETextRules& rules, bool isUtf8);

void readSqliteValue(sqlite3_value* source, QEValue& value);
// Binds the value, with dates and times as ISO texts.
int bindSqliteValue(sqlite3_stmt* statement, int position, const QEValue& value);

}  // namespace varnock::engine
