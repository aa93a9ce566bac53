// SQL that comes as text: commands, expressions and a host's clauses. It is put on one line, and may not be
// more than one statement.
#pragma once

#include "query_engine/sql/dialect.h"

namespace varnock::engine {

// The names in its "{?Name}" marks, each once.
std::vector<CString> declaredParameters(TextView command, const Dialect& dialect);
// Each mark is replaced by the values of its parameter.
Sql expandCommand(const QETable& command, const QEArguments& arguments, const Dialect& dialect,
                  const ValueWriter& write);
// For a text that has no parameters.
Sql checkedText(TextView text, const Dialect& dialect);

// A null for a parameter without values.
const std::vector<QEValue>& argumentValues(const QEArguments& arguments, const QETable& table,
                                           TextView parameter);

}  // namespace varnock::engine
