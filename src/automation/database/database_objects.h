// The database of a report as hosts see it. Each call makes a new object.
#pragma once

#include <optional>
#include <vector>

#include "automation/frame/arguments.h"

namespace varnock {

class CZCollection;
class OfTable;
class RDReportDocument;

CountedPtr<CZCollection> createDatabaseTables(RDReportDocument& document);
CountedPtr<CCmdTarget> createDatabaseTable(const OfTable& table);
// Returns all fields of the table, or only those in `names`. `maker` is the object that hosts get as the
// collection's Parent; by default, that is a new object for the table.
CountedPtr<CZCollection> createDatabaseFields(const OfTable& table,
                                              std::optional<std::vector<CString>> names = {},
                                              CCmdTarget* maker = nullptr);
// Returns the properties of the table's connection. If the table gets another connection, the collection
// shows the properties of the new one.
CountedPtr<CZCollection> createConnectionProperties(const OfTable& table);

}  // namespace varnock
