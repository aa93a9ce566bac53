// The description of their database that reports had before the query engine, as far as it means anything
// today.
#pragma once

#include "database/legacy/chunk_list.h"
#include "database/legacy/legacy_model.h"
#include "database/queries/sql_clauses.h"

namespace varnock {

struct LegacyTable {
    // A place in `LegacyDescription::connections`.
    std::optional<std::size_t> connection;
    CString driverFile;
    CString alias;
    CString name;
    CString folder;
    CString location;
    CString serverName;
    CString userId;
    std::optional<CString> btrieveServer;
    bool isProcedure = false;
    CString queryText;
    // The last in the file comes first, and indexes count in this order.
    std::vector<QEField> fields;
    std::vector<QEParameter> parameters;
    // For each index the places of its fields; none for an index on an expression.
    std::vector<std::vector<WORD>> indexes;
};

struct LegacyTableLink {
    CString fromAlias;
    std::vector<CString> fromFields;
    CString toAlias;
    // Indexes of the target table: one for all fields, or one for each.
    std::vector<WORD> indexes;
    WORD joinCode = 3;
    WORD lookupKind = 0;
};

struct LegacyDescription {
    // The query file or dictionary that the report reads; then there is nothing else.
    std::optional<CString> sourcePath;

    std::vector<LegacyConnection> connections;
    std::vector<LegacyTable> tables;
    std::vector<LegacyTableLink> links;
    SQLQueryChangeRecord clauses;
    // The options, in a block of 112 bytes; some descriptions have only its start.
    LegacyChunk options;
    bool verifyOnEveryPrint = false;
    // The defaults of its procedures' parameters are the values of the last run.
    bool hasParameterValues = false;
};

// Of tables and links that break off, what was read stays.
ErrorNumber readLegacyDescription(ChunkList& chunks, LegacyDescription& description);

}  // namespace varnock
