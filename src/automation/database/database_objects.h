// The database of a report as hosts see it. Each call makes a new object; places count from 0.
#pragma once

#include <optional>
#include <vector>

#include "automation/frame/arguments.h"

namespace varnock {

class CZCollection;
class DBDatabaseDefinition;
class RDReportDocument;

CountedPtr<CZCollection> createDatabaseTables(RDReportDocument& document);
// It stands for whatever table has that place when it is called.
CountedPtr<CCmdTarget> createDatabaseTable(RDReportDocument& document, LONG tableIndex);
// All fields of the table, or those at the given places. `table` is the object that was asked for them.
CountedPtr<CZCollection> createDatabaseFields(RDReportDocument& document, LONG tableIndex,
                                              std::optional<std::vector<LONG>> positions = {},
                                              CCmdTarget* table = nullptr);
// Of whatever connection the table has when they are used.
CountedPtr<CZCollection> createConnectionProperties(RDReportDocument& document, LONG tableIndex);

}  // namespace varnock
