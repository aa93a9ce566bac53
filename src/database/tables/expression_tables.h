// Names of tables in SQL expressions, without understanding the expression.
#pragma once

#include <functional>

#include "platform/text/string.h"

namespace varnock {

// Gives a table another name wherever columns are named by it. A name in quotes keeps its marks; `quoted`
// answers the new one for all others. What a query inside the expression reads under the old name is another
// table.
CString renameTableInExpression(TextView expression, TextView oldName, TextView newName,
                                const std::function<CString()>& quoted);
// The same for a host's FROM clause. Unchanged where that doesn't give the table its old name in marks.
CString renameTableInFromClause(TextView clause, TextView oldName, TextView newName,
                                const std::function<CString()>& quoted);

}  // namespace varnock
