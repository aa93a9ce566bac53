// Renames tables in SQL expressions without fully parsing them.
#pragma once

#include <functional>

#include "platform/text/string.h"

namespace varnock {

// Gives a table another name wherever it stands before a column's name. Keeps the quotation marks of quoted
// names; for all others, `quoted` returns the new name. Ignores queries inside the expression that read
// another table with the old name.
CString renameTableInExpression(TextView expression, TextView oldName, TextView newName,
                                const std::function<CString()>& quoted);
// Gives a table another name in a host's FROM clause. Returns the clause unchanged if it doesn't define the
// old name in quotation marks.
CString renameTableInFromClause(TextView clause, TextView oldName, TextView newName,
                                const std::function<CString()>& quoted);

}  // namespace varnock
