// The links that pass values of a report to a subreport, as hosts see them.
#pragma once

#include "foundation/automation/collection.h"

namespace varnock {

class RDSubreportObject;

CountedPtr<CZCollection> createSubreportLinks(RDSubreportObject& object);

}  // namespace varnock
