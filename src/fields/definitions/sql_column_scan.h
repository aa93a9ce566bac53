// Finds the columns that an SQL expression names, without understanding the expression.
#pragma once

#include <vector>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

struct CatalogueColumn {
    CString table;
    CString column;
};

// Answers "table.column" in the order of the text, with the catalogue's table names. Words that name no
// column are passed over; a qualifier that names no table ends the search with an error, keeping what was
// found.
ErrorNumber findReferencedColumns(TextView expression, const std::vector<CatalogueColumn>& catalogue,
                                  std::vector<CString>& references);

}  // namespace varnock
