// Class and interface ids as text: {AF376804-6120-4E28-96DD-63FD2DC27B7A}.
#pragma once

#include <optional>

#include "platform/text/string.h"

namespace varnock {

CString guidText(const GUID& id);
// Reads an id with or without braces, in upper or lower case. None if the text is not an id.
std::optional<GUID> parseGuid(TextView text);
GUID createGuid();

}  // namespace varnock
