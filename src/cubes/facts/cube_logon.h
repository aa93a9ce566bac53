// Updates of the connection text that a report stores for a cube.
#pragma once

#include "database/connections/connection_ref.h"
#include "fields/report/olap_cubes.h"
#include "foundation/errors/error_number.h"

namespace varnock {

// If the cube uses the database `from`, moves it to the database `to` and returns true.
bool moveCubeAlong(RDOlapCubeInfo& cube, const QEObjectRef& from, const QEObjectRef& to);
// Resolves a relative path of the cube's database file against `folder`.
ErrorNumber completeCubePath(RDOlapCubeInfo& cube, TextView folder);

}  // namespace varnock
