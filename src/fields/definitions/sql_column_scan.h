// Finds the columns that an SQL expression names, without understanding the expression.
#pragma once

#include <vector>

#include "platform/text/string.h"

namespace varnock {

struct CatalogueColumn {
    CString table;
    CString column;
};

// Answers "table.column" in the order of the text, with the catalogue's table names. Words that name no
// column are passed over, and so are columns of other tables, which a query inside the expression may have.
std::vector<CString> findReferencedColumns(TextView expression,
                                           const std::vector<CatalogueColumn>& catalogue);

}  // namespace varnock
