// How objects that show a field are named after it.
#pragma once

#include "platform/text/string.h"

namespace varnock {

class RDFieldDefinition;

// The letters and digits of the field's name, from the first letter on; "Field" where none are left, and
// under the naming convention of version 8.0.
CString getFieldNamePrefix(const RDFieldDefinition* field);

}  // namespace varnock
