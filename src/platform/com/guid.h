// Class and interface ids as text: {AF376804-6120-4E28-96DD-63FD2DC27B7A}.
#pragma once

#include <optional>

#include "platform/text/string.h"

namespace varnock {

CString guidText(const GUID& id);
// With or without braces, in any case; none when the text is no id.
std::optional<GUID> parseGuid(TextView text);
GUID createGuid();

}  // namespace varnock
