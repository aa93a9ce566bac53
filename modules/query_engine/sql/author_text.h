// SQL that is given as text: commands, expressions and a host's clauses. It is put on one line and must be a
// single statement.
#pragma once

#include "query_engine/sql/dialect.h"

namespace varnock::engine {

// Returns the names in the command's "{?Name}" marks, each once.
std::vector<CString> declaredParameters(TextView command, const Dialect& dialect);
// Returns the command's text, in which the values of the parameters replace their marks.
Sql expandCommand(const QETable& command, const QEArguments& arguments, const Dialect& dialect,
                  const ValueWriter& write);
// Returns the text on one line. Fails if it has parameters, several statements, or quotes or parentheses that
// aren't closed.
Sql checkedText(TextView text, const Dialect& dialect);

// Returns the values of a parameter, or a single null if it has none.
const std::vector<QEValue>& argumentValues(const QEArguments& arguments, const QETable& table,
                                           TextView parameter);

}  // namespace varnock::engine
