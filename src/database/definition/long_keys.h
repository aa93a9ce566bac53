// Refuses keys with whole numbers so long that several of them count as equal (see `standsForSeveral`).
#pragma once

#include "foundation/errors/error_number.h"

namespace varnock {

class RDFieldDefinition;

// Called if a field that tells records apart has such a number. Fails unless the field's column has a binary
// floating-point type, or a formula computes the field only from such columns: reports store these measured
// values exactly.
ErrorNumber checkLongKeys(RDFieldDefinition& field);

}  // namespace varnock
