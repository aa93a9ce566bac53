// Fields that tell records apart by whole numbers of which several count as one (`standsForSeveral`).
#pragma once

#include "foundation/errors/error_number.h"

namespace varnock {

class RDFieldDefinition;

// An error, unless the database has binary numbers there: those are measures, which a report knows exactly.
// So is what formulas make of them.
ErrorNumber checkLongKeys(RDFieldDefinition& field);

}  // namespace varnock
