// Translates driver names of hosts and older reports to the words by which the query engine knows its
// drivers.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Returns the driver word for a server type or the name of an older driver. Returns any other text unchanged.
CString serverTypeToDriverWord(const CString& text);
// Returns the driver word for the file name of an older driver, or an empty text if there is none.
CString legacyDriverToWord(const CString& fileName);
// Returns the server type that the name of an older driver implies. Empty for most drivers.
TextView impliedServerType(TextView driverName);

}  // namespace varnock
