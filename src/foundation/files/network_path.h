// Names of files as other computers see them.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// "\\server\share\file" for a file in a folder that is mounted from another computer or that this one shares;
// any other path stays as it is. Such a name opens the file on every computer where the share is mounted, in
// whatever place.
CString makeNetworkPath(const CString& path);
inline bool isUncPath(TextView path) {
    return path.starts_with(u"\\\\");
}

}  // namespace varnock
