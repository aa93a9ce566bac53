// Refuses keys, such as customer numbers, that are so long that reports store several of them as the same
// number (see `standsForSeveral`).
#pragma once

#include "foundation/errors/error_number.h"

namespace varnock {

class RDFieldDefinition;

// Called if a field that groups, selects, links or counts records contains a number so long that different
// keys may have become equal. Fails unless the field's values come only from floating-point columns, whose
// numbers reports store exactly.
ErrorNumber checkLongKeys(RDFieldDefinition& field);

}  // namespace varnock
