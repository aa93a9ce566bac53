// Finds the columns that an SQL expression names, without understanding the expression.
#pragma once

#include <vector>

#include "platform/text/string.h"

namespace varnock {

struct CatalogueColumn {
    CString table;
    CString column;
};

// Returns names such as "table.column" in the order of the text, with table names as in the catalogue. Skips
// words that aren't columns, and columns of tables outside the catalogue, which a subquery may use.
std::vector<CString> findReferencedColumns(TextView expression,
                                           const std::vector<CatalogueColumn>& catalogue);

}  // namespace varnock
