// Reads a cube from the tables of a database.
#pragma once

#include "database/connections/connection_ref.h"
#include "model/olap/cube_client.h"

namespace varnock {

// Reads the cube over an open connection, which can be closed afterwards.
ErrorNumber readFactCube(const QEObjectRef& database, const CString& cube, bool namesInBrackets,
                         std::shared_ptr<const OlapConnection>& connection);

}  // namespace varnock
