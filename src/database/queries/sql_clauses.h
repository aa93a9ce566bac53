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
};

// Key words count outside parentheses, literals, quoted names and comments only.
SQLClauses splitClauses(TextView statement);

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

// Notes the clauses in which the host's statement differs from the report's, and its WHERE in any case: the
// report's own selection ends when a host sets a statement. Nothing happens when the new text is empty. The
// current one is while the report uses no column.
void compareSqlStatements(TextView newText, TextView currentText, SQLQueryChangeRecord& changes);

}  // namespace varnock
