// Finds summaries for sections. A summary belongs to an area pair, such as the header and footer of a group.
#pragma once

#include "foundation/errors/error_number.h"

namespace varnock {

class RDFieldDefinition;
class RDSection;

// Finds the summary that has the settings of `field`, but belongs to the section's area pair, and creates it
// if necessary. If `field` isn't a summary of an area pair, `found` is `field` itself.
ErrorNumber findSummaryForSection(RDFieldDefinition* field, const RDSection& section,
                                  RDFieldDefinition*& found);

}  // namespace varnock
