// The query engine's tables for what a host describes.
#pragma once

#include "database/connections/connection_ref.h"
#include "database/tables/source_description.h"

namespace varnock {

// One, or all tables of a data file. Only the rows of a host need no open connection.
ErrorNumber tablesOfSource(const QEObjectRef& connection, const QESourceDescription& source,
                           std::vector<QETablePtr>& tables);
ErrorNumber createDataObjectTable(const QEObjectRef& connection, const CString& name, IUnknown& dataObject,
                                  QETablePtr& table);

}  // namespace varnock
