// An object of the report. Fields and formulas know only that it is there, and when it ends.
#pragma once

#include "foundation/objects/observed_ptr.h"

namespace varnock {

using ReportObject = CZObjectWithDependencies;

}  // namespace varnock
