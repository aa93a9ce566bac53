// Refuses keys, such as customer numbers, that are so long that reports store several of them as the same
// number (see `standsForSeveral`).
#pragma once

#include "foundation/errors/error_number.h"

namespace varnock {

class RDFieldDefinition;

// Called if a field that groups, selects, links or counts records has a number that may be several keys in
// the database. Fails, except for columns with a binary floating-point type and formulas that use only these:
// reports store such numbers exactly.
ErrorNumber checkLongKeys(RDFieldDefinition& field);

}  // namespace varnock
