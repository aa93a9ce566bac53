// Names of files as other computers see them.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// The path itself where the network has no other name for it.
CString makeNetworkPath(const CString& path);
bool isUncPath(TextView path);

}  // namespace varnock
