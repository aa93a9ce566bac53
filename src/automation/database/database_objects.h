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
// All fields of the table, or those of the given names. `maker` is the object that was asked for them.
CountedPtr<CZCollection> createDatabaseFields(const OfTable& table,
                                              std::optional<std::vector<CString>> names = {},
                                              CCmdTarget* maker = nullptr);
// Of whatever connection the table has when they are used.
CountedPtr<CZCollection> createConnectionProperties(const OfTable& table);

}  // namespace varnock
