// The types of SQLite's columns. Any column may contain any value, and the columns of a query have no types.
#pragma once

#include <optional>

#include "database/engine/engine_tables.h"

namespace varnock::engine {

// Returns the field for a declared type, or none if the declaration is unknown.
std::optional<QEField> fieldDeclaredAs(const CString& declared);
ValueType typeOfSqliteValue(int storageClass);

// Returns a GLOB pattern for dates or times in the same form as this text, with the same fraction and time
// zone. Two different texts that match it never mean the same moment to a report. Returns an empty text if
// there is no such pattern.
std::u16string formOfMoment(TextView text, ValueType type);

}  // namespace varnock::engine
