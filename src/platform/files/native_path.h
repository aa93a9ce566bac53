// Conversion between the library's own paths ("\\server\share\file") and Linux paths.
#pragma once

#include <string>

#include "platform/text/string.h"

namespace varnock {

// Returns the Linux path in UTF-8, with "/" as separator; `path` may have "\" instead. "\\server\share\file"
// becomes the local path of the file if the share is mounted, or belongs to this computer.
std::string nativePath(TextView path);
// Returns the text of a path from the operating system. Bytes that aren't valid UTF-8 are replaced.
CString textFromNative(std::string_view path);
// Returns the absolute path for a relative one, based on the thread's current folder. Returns other paths
// unchanged.
CString wholePath(TextView path);
// Returns the path of the file that a link leads to, so that replacing the file leaves the link in place. The
// file may be missing.
std::string behindLinks(const std::string& path);

// Sets the folder in which relative paths of the calling thread begin, and returns the previous one. Empty
// means the current folder of the process, which belongs to the host and its other threads.
std::string exchangeThreadFolder(std::string folder);

}  // namespace varnock
