// Refuses keys, such as customer numbers, that are so long that reports store several of them as the same
// number (see `standsForSeveral`).
#pragma once

#include "foundation/errors/error_number.h"

namespace varnock {

class RDFieldDefinition;

// Called if a field that groups, selects, links or counts records has such a number. Fails unless the field's
// column has a binary floating-point type, or a formula computes the field only from such columns: reports
// store their values exactly.
ErrorNumber checkLongKeys(RDFieldDefinition& field);

}  // namespace varnock
