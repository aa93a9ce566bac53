// What a query requires of single rows in a table, such as "Customer is 'ALFKI' and Year is 2024". A linked
// subreport repeats such a query for each record, with other values.
#pragma once

#include "database/engine/engine_query.h"

namespace varnock::engine {

// Values that some columns of a table have in all rows that the query selects, as the report sees them.
struct Lookup {
    CString table;
    CString alias;
    // The types and lengths are those that the report wants.
    std::vector<QEField> columns;
    // Texts, whole numbers, and dates with or without a time.
    std::vector<QEValue> values;
};

// Returns at most one lookup for each table, and none for commands and procedures.
std::vector<Lookup> lookupsOf(const QEQuery& query);

}  // namespace varnock::engine
