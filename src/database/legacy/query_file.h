// The files of an earlier query designer, as far as they say what to read from the database.
#pragma once

#include <map>

#include "database/legacy/chunk_list.h"
#include "database/legacy/legacy_model.h"

namespace varnock {

// The contents of a query file. Its tables, fields and indexes refer to each other by numbers.
struct LegacyQuery {
    struct Table {
        CString name;
        CString alias;
        CString location;
    };
    struct Field {
        DWORD table;
        QEField shape;
    };
    // A field or a formula in the database's own SQL.
    struct Item {
        std::optional<DWORD> field;
        CString formula;
        CString heading;
        WORD summary = 0;
        bool isDistinct = false;
    };
    struct Link {
        // Each field, with the number of the index in which its values are looked up.
        std::vector<std::pair<DWORD, DWORD>> pairs;
        WORD joinCode = 3;
    };
    struct Sort {
        Item item;
        DWORD direction = 0;
    };
    struct Condition {
        std::optional<Item> item;
        WORD comparison = 0;
        std::vector<CString> values;
    };

    LegacyConnection connection;
    std::map<DWORD, Table> tables;
    std::map<DWORD, Field> fields;
    // The first field of each index, by the index's number. Indexes without fields are left out.
    std::map<DWORD, DWORD> indexes;

    // The query as SQL. If it is empty, the next five members describe the query.
    CString sqlText;
    std::vector<DWORD> usedTables;
    std::vector<Item> results;
    std::vector<Link> links;
    std::vector<Sort> sorts;
    std::vector<Condition> conditions;

    // The columns of the result when the query last ran, from the second element on.
    std::vector<QEField> columns;
    CString columnNames;  // one per line
    std::vector<QEParameter> prompts;
};

bool isQueryFile(const ChunkList& chunks);
// Returns nothing if the file is damaged or of an unknown version.
std::optional<LegacyQuery> readQueryFile(ChunkList chunks);

}  // namespace varnock
