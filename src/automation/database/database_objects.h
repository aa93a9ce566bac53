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
// Returns all fields of the table, or only those in `names`. `maker` becomes the parent of the collection; if
// it is null, a new object for the table does.
CountedPtr<CZCollection> createDatabaseFields(const OfTable& table,
                                              std::optional<std::vector<CString>> names = {},
                                              CCmdTarget* maker = nullptr);
// Returns the properties of the table's connection, even if the table gets another one later.
CountedPtr<CZCollection> createConnectionProperties(const OfTable& table);

}  // namespace varnock
