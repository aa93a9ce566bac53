// Modules of OLAP connections that have other names now.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// False, with the new name unwritten, when the module still has its name.
bool mapLegacyOlapDriverName(const CString& driverFileName, CString& newName);

}  // namespace varnock
