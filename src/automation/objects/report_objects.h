// The objects of a section, as a collection for hosts.
#pragma once

#include "foundation/automation/collection.h"

namespace varnock {

class RDReportObject;
class RDSection;

CountedPtr<CZCollection> createReportObjects(RDSection& section);
// The first of that name, in any letter case; none without one.
RDReportObject* findObjectByName(const RDSection& section, TextView name);

}  // namespace varnock
