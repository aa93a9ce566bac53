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

}  // namespace varnock::engine
