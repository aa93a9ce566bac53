// Updates of the connection text that a report stores for a cube.
#pragma once

#include "database/connections/connection_ref.h"
#include "fields/report/olap_cubes.h"
#include "foundation/errors/error_number.h"

namespace varnock {

// Moves the cube to the database of `to` if its own is that of `from`. Returns whether it has moved.
bool moveCubeAlong(RDOlapCubeInfo& cube, const QEObjectRef& from, const QEObjectRef& to);
// Resolves a relative path of the cube's database file against `folder`.
ErrorNumber completeCubePath(RDOlapCubeInfo& cube, TextView folder);

}  // namespace varnock
