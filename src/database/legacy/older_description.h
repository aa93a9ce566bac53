// The database description that reports had before the query engine, as far as it is still of use.
#pragma once

#include "database/legacy/chunk_list.h"
#include "database/legacy/legacy_model.h"
#include "database/queries/sql_clauses.h"

namespace varnock {

struct LegacyTable {
    // An index in `LegacyDescription::connections`.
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
    // In the reverse order of the file. `indexes` has positions in this list.
    std::vector<QEField> fields;
    std::vector<QEParameter> parameters;
    // For each index of the table, the positions of its fields. Empty for an index on an expression.
    std::vector<std::vector<WORD>> indexes;
};

struct LegacyTableLink {
    CString fromAlias;
    std::vector<CString> fromFields;
    CString toAlias;
    // The numbers of indexes of the target table: one for all fields, or one for each field.
    std::vector<WORD> indexes;
    WORD joinCode = 3;
    WORD lookupKind = 0;
};

struct LegacyDescription {
    // The query file or dictionary that the report reads. If it is set, there are no connections, tables or
    // links.
    std::optional<CString> sourcePath;

    std::vector<LegacyConnection> connections;
    std::vector<LegacyTable> tables;
    std::vector<LegacyTableLink> links;
    SQLQueryChangeRecord clauses;
    // The report's database options, in a block of 112 bytes. Some descriptions have only its start.
    LegacyChunk options;
    bool verifyOnEveryPrint = false;
    // Whether the default values of procedures' parameters are the values of the last run.
    bool hasParameterValues = false;
};

// Keeps the tables and links read so far if the description breaks off.
ErrorNumber readLegacyDescription(ChunkList& chunks, LegacyDescription& description);

}  // namespace varnock
