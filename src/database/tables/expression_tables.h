// Renames tables in SQL expressions without fully parsing them.
#pragma once

#include <functional>

#include "platform/text/string.h"

namespace varnock {

// Renames a table wherever it qualifies the name of a column. A name in quotation marks keeps its kind of
// marks; a name without them is replaced by the result of `quoted`. Ignores queries inside the expression
// that read another table with the old name.
CString renameTableInExpression(TextView expression, TextView oldName, TextView newName,
                                const std::function<CString()>& quoted);
// Renames a table in a host's FROM clause. Returns the clause unchanged if it doesn't define the old name in
// quotation marks.
CString renameTableInFromClause(TextView clause, TextView oldName, TextView newName,
                                const std::function<CString()>& quoted);

}  // namespace varnock
