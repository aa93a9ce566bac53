// The clauses of a host's own SQL statement that take the place of the report's.
#pragma once

#include <array>

#include "platform/text/string.h"

namespace varnock {

// The texts behind their key words.
struct SQLClauses {
    CString selectList;
    CString from;
    CString where;
    CString groupBy;
    CString orderBy;
    // Whether MySQL or MariaDB reads them.
    bool areForMySql = false;
};

// Key words count outside parentheses, literals, quoted names and comments only. None is there where
// more decides about the rows, as in "WITH ... SELECT" and "SELECT TOP 10".
SQLClauses splitClauses(TextView statement, bool forMySql = false);
// Whether a report's own statement is for MySQL or MariaDB.
bool isForMySql(TextView ownStatement);

struct SQLQueryChangeRecord {
    struct Entry {
        bool changed = false;
        CString text;
        // Unused, but kept in the report's file.
        CString reserved;
    };

    Entry from;
    Entry where;
    Entry orderBy;
};

// Whether a host has written the statement himself, and not changed the report's own, which names each column
// and gives each table an alias.
bool isWrittenAnew(const SQLClauses& given, const SQLClauses& own);
// What a host's statement changes of the report's own query. Conditions that it adds to the report's stand
// beside the record selection; with others, `replacesSelection` is set, and they take its place.
SQLQueryChangeRecord compareSqlStatements(const SQLClauses& given, const SQLClauses& own,
                                          bool& replacesSelection);

}  // namespace varnock
