// Custom functions as XML documents, which is how repositories keep them.
#pragma once

#include <vector>

#include "fields/definitions/custom_function_field.h"

namespace varnock {

// "number", "string range array" and so on, in any letter case; `none` for any other text.
FLType::Code typeCodeFromName(TextView name);

// Sets everything that the document tells, or nothing when it isn't sound. `dependees` are the names of the
// custom functions that this one calls.
ErrorNumber loadCustomFunctionXml(RDCustomFunctionFieldDefinition& function, const CString& document,
                                  std::vector<CString>& dependees);

}  // namespace varnock
