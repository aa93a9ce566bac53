// Names of files as other computers see them.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// The path itself: a folder that comes over the network can only be opened here by the name under which it
// is mounted, so no other name may be stored.
inline CString makeNetworkPath(const CString& path) {
    return path;
}
inline bool isUncPath(TextView path) {
    return path.starts_with(u"\\\\");
}

}  // namespace varnock
