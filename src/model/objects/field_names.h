// Names objects after the field that they show.
#pragma once

#include "platform/text/string.h"

namespace varnock {

class RDFieldDefinition;

// Returns the letters and digits of the field's name, beginning with the first letter. Returns "Field" if
// there are none, or if the naming convention of version 8.0 is used.
CString getFieldNamePrefix(const RDFieldDefinition* field);

}  // namespace varnock
