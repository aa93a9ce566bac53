// Reads a cube from the tables of a database.
#pragma once

#include "database/connections/connection_ref.h"
#include "model/olap/cube_client.h"

namespace varnock {

// Over an open connection, which the cube doesn't need afterwards.
ErrorNumber readFactCube(const QEObjectRef& database, const CString& cube, bool namesInBrackets,
                         std::shared_ptr<const OlapConnection>& connection);

}  // namespace varnock
