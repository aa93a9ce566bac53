// Finds summaries for sections. A summary belongs to an area pair, such as the header and footer of a group.
#pragma once

#include "foundation/errors/error_number.h"

namespace varnock {

class RDFieldDefinition;
class RDSection;

// Finds the same summary for another section, and creates it if necessary. For any other field, returns the
// field itself.
ErrorNumber findSummaryForSection(RDFieldDefinition* field, const RDSection& section,
                                  RDFieldDefinition*& found);

}  // namespace varnock
