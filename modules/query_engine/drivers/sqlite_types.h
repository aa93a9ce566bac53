// The types of SQLite's columns. Any column may contain any value, and the columns of a query have no types.
#pragma once

#include <optional>

#include "database/engine/engine_tables.h"

namespace varnock::engine {

// Returns the field for a declared type, or none if the declaration is unknown.
std::optional<QEField> fieldDeclaredAs(const CString& declared);
ValueType typeOfSqliteValue(int storageClass);

// Returns a GLOB pattern for texts that are written like this one, or an empty text if there is none. Such
// texts never mean the same moment to a report unless they are equal, because they differ only in their
// digits, not in a fraction or a time zone.
std::u16string formOfMoment(TextView text, ValueType type);

}  // namespace varnock::engine
