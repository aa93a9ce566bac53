// The files of the earlier query designer, as far as they say what is read from the database.
#pragma once

#include <map>

#include "database/legacy/chunk_list.h"
#include "database/legacy/legacy_model.h"

namespace varnock {

// Its parts refer to each other by numbers.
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
        // Each field with the index that it is looked up in.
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
    // The first field of each index that has one.
    std::map<DWORD, DWORD> indexes;

    // Either this, or the five below.
    CString sqlText;
    std::vector<DWORD> usedTables;
    std::vector<Item> results;
    std::vector<Link> links;
    std::vector<Sort> sorts;
    std::vector<Condition> conditions;

    // What the database gave when the query last ran; the first is no column.
    std::vector<QEField> columns;
    CString columnNames;  // one a line
    std::vector<QEParameter> prompts;
};

bool isQueryFile(const ChunkList& chunks);
// None for a file that is damaged or of an unknown version.
std::optional<LegacyQuery> readQueryFile(ChunkList chunks);

}  // namespace varnock
