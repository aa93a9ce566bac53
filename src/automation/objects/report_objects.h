// The objects of a section, as a collection for hosts.
#pragma once

#include "foundation/automation/collection.h"

namespace varnock {

class RDReportObject;
class RDSection;

CountedPtr<CZCollection> createReportObjects(RDSection& section);
// Returns the first object with this name, ignoring case, or null.
RDReportObject* findObjectByName(const RDSection& section, TextView name);

}  // namespace varnock
