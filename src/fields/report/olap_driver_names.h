// The new names of OLAP driver modules that were renamed.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Sets `newName` if the module was renamed. Otherwise returns false and leaves it unchanged.
bool mapLegacyOlapDriverName(const CString& driverFileName, CString& newName);

}  // namespace varnock
