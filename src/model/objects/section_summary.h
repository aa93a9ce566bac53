// A summary belongs to the area pair in which the object that shows it stands.
#pragma once

#include "foundation/errors/error_number.h"

namespace varnock {

class RDFieldDefinition;
class RDSection;

// The same summary for another section, made where there is none yet; any other field is its own answer.
ErrorNumber findSummaryForSection(RDFieldDefinition* field, const RDSection& section,
                                  RDFieldDefinition*& found);

}  // namespace varnock
