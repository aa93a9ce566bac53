// What SQLite's columns hold: any of them may hold anything, and those of a query have no types.
#pragma once

#include <optional>

#include "database/engine/engine_tables.h"

namespace varnock::engine {

// None for a declaration that doesn't tell.
std::optional<QEField> fieldDeclaredAs(const CString& declared);
ValueType typeOfSqliteValue(int storageClass);

// The GLOB pattern of texts that are written like this one and never mean the same moment to a report: they
// differ in its digits alone, not in a fraction or a time zone. Empty where there is none.
std::u16string formOfMoment(TextView text, ValueType type);

// The text to which the statement gives that name: "Total" for "'Total' AS name". Empty for anything else.
TextView textNamed(TextView statement, TextView column);
// Whether the statement gives that name to a sum, a count or the like: "sum(...) AS name".
bool namesComputedNumber(TextView statement, TextView column);
// Whether it calculates a column of that name, as in "price * 2 AS name" or with parentheses around it. That
// gives numbers only.
bool calculatesNumber(TextView statement, TextView column);

}  // namespace varnock::engine
