// A query file as a report's table: one command, on a connection that names both the file and its database.
#pragma once

#include "database/legacy/query_file.h"

namespace varnock {

// None when the file can't be opened.
std::optional<ChunkList> readChunksOfFile(const CString& path);
ErrorNumber makeQueryTable(const ChunkList& chunks, const CString& path, const DBDatabaseDefinition& database,
                           QETablePtr& table);
// From a file that must be there.
ErrorNumber convertQueryFile(const CString& path, const DBDatabaseDefinition& database, QETablePtr& table);

bool isQueryFileTable(const QETable& table);
// The table of a report that was just read takes what its query file says now. One whose file has gone stays.
ErrorNumber refreshQueryTable(QETable& table, const DBDatabaseDefinition& database);

}  // namespace varnock
