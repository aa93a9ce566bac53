// Names of files as other computers see them.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Returns "\\server\share\file" for a file in a folder that is mounted from another computer or shared by
// this one, and any other path unchanged. Such a name opens the file on every computer that has mounted the
// share, wherever it is mounted.
CString makeNetworkPath(const CString& path);
inline bool isUncPath(TextView path) {
    return path.starts_with(u"\\\\");
}

}  // namespace varnock
