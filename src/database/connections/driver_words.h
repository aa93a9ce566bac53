// The words by which the query engine knows its drivers, from the names that hosts and older reports use.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Also for the name of an older driver. Any other text that is no known server type comes back as it is.
CString serverTypeToDriverWord(const CString& text);
// Empty for what is no file name of an older driver.
CString legacyDriverToWord(const CString& fileName);
// The server type that the name of an older driver implies; mostly none.
TextView impliedServerType(TextView driverName);

}  // namespace varnock
