// Checks fields that tell records apart by whole numbers so long that several count as equal (see
// `standsForSeveral`).
#pragma once

#include "foundation/errors/error_number.h"

namespace varnock {

class RDFieldDefinition;

// Fails unless the database has binary floating-point numbers in the field, or a formula computes it from
// such numbers: these are measured values, which reports store exactly.
ErrorNumber checkLongKeys(RDFieldDefinition& field);

}  // namespace varnock
