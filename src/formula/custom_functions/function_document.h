// Custom functions as XML documents, the form in which repositories store them.
#pragma once

#include <vector>

#include "fields/definitions/custom_function_field.h"

namespace varnock {

// Returns the type for a name such as "number" or "string range array", in any letter case, or `none` for any
// other text.
FLType::Code typeCodeFromName(TextView name);

// Sets everything that the document says about the function, or nothing if the document is invalid. Adds the
// names of the custom functions that this function calls to `dependees`.
ErrorNumber loadCustomFunctionXml(RDCustomFunctionFieldDefinition& function, const CString& document,
                                  std::vector<CString>& dependees);

}  // namespace varnock
