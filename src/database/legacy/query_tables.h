// A query file as a report's table: one command, on a connection that names both the file and its database.
#pragma once

#include "database/legacy/query_file.h"

namespace varnock {

// Returns nothing if the file can't be opened.
std::optional<ChunkList> readChunksOfFile(const CString& path);
ErrorNumber makeQueryTable(const ChunkList& chunks, const CString& path, const DBDatabaseDefinition& database,
                           QETablePtr& table);
// Makes a table of a query file. Fails if the file is missing.
ErrorNumber convertQueryFile(const CString& path, const DBDatabaseDefinition& database, QETablePtr& table);

bool isQueryFileTable(const QETable& table);
// Updates a table of a just loaded report from the query file of which it was made. Leaves the table
// unchanged if the file is missing.
ErrorNumber refreshQueryTable(QETable& table, const DBDatabaseDefinition& database);

}  // namespace varnock
