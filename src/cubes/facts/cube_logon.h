// What a report remembers of the way to a cube.
#pragma once

#include "database/connections/connection_ref.h"
#include "fields/report/olap_cubes.h"
#include "foundation/errors/error_number.h"

namespace varnock {

// Where the cube's database is that of `from`, it goes to that of `to`. Answers whether it does.
bool moveCubeAlong(RDOlapCubeInfo& cube, const QEObjectRef& from, const QEObjectRef& to);
// Where the cube's database is a file with a relative path, that is completed with the folder.
ErrorNumber completeCubePath(RDOlapCubeInfo& cube, TextView folder);

}  // namespace varnock
