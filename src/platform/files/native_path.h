// From the library's own paths ("\\server\share\file") to those of Linux, and back.
#pragma once

#include <string>

#include "platform/text/string.h"

namespace varnock {

// UTF-8 with "/" between the parts; "\" is accepted as a separator too. "\\server\share\file" is the file
// where the share is mounted here.
std::string nativePath(TextView path);
// The text of a path that the operating system gave; bytes that are no UTF-8 are replaced.
CString textFromNative(std::string_view path);
// A relative path is completed with the folder in which it begins now; any other path stays as it is.
CString wholePath(TextView path);
// The file that the path leads to, so that a link to it stays when the file is replaced. That file may be
// missing.
std::string behindLinks(const std::string& path);

// Where the relative paths of the calling thread begin; empty for the folder of the process, which belongs to
// the host and its other threads. Answers the former one.
std::string exchangeThreadFolder(std::string folder);

}  // namespace varnock
