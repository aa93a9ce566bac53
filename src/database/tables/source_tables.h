// Makes tables of the query engine from a host's description.
#pragma once

#include "database/connections/connection_ref.h"
#include "database/tables/source_description.h"

namespace varnock {

// Returns the described table, or all tables of a data file. The connection must be open, except for the rows
// of a host.
ErrorNumber tablesOfSource(const QEObjectRef& connection, const QESourceDescription& source,
                           std::vector<QETablePtr>& tables);
ErrorNumber createDataObjectTable(const QEObjectRef& connection, const CString& name, IUnknown& dataObject,
                                  QETablePtr& table);

}  // namespace varnock
