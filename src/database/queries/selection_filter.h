// Converts the conditions of a record selection, and the report's rules for comparing texts, for the query
// engine.
#pragma once

#include "database/engine/engine_query.h"
#include "foundation/errors/error_number.h"

namespace varnock {

class DBDatabaseDefinition;
class SelectionConditionTree;

ErrorNumber toQueryEngineFilter(const SelectionConditionTree& selection, const DBDatabaseDefinition& database,
                                QEFilter& filter);
const QETextRules& reportTextRules(bool ignoreCase);

}  // namespace varnock
