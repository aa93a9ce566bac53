// A report object. Fields and formulas know only that it exists, and are notified when it is deleted.
#pragma once

#include "foundation/objects/observed_ptr.h"

namespace varnock {

using ReportObject = CZObjectWithDependencies;

}  // namespace varnock
