// The clauses of a host's own SQL statement that replace the report's.
#pragma once

#include <array>

#include "platform/text/string.h"

namespace varnock {

// The text of each clause without its keywords.
struct SQLClauses {
    CString selectList;
    CString from;
    CString where;
    CString groupBy;
    CString orderBy;
    // Whether the statement is for MySQL or MariaDB.
    bool areForMySql = false;
};

// Splits a SELECT statement. Ignores keywords inside parentheses, literals, quoted names and comments.
// Returns no clauses if the statement has other parts that affect the rows, as in "WITH ... SELECT" and
// "SELECT TOP 10".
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

// Whether the host has written a new statement instead of changing the report's own, which names each column
// and gives each table an alias.
bool isWrittenAnew(const SQLClauses& given, const SQLClauses& own);
// Returns what a host's statement changes in the report's own statement. Conditions that the host has added
// apply together with the record selection. If the report's conditions are changed or missing, or if it has
// none and the host has written a new statement, sets `replacesSelection`: the host's conditions then replace
// the record selection.
SQLQueryChangeRecord compareSqlStatements(const SQLClauses& given, const SQLClauses& own,
                                          bool& replacesSelection);

}  // namespace varnock
