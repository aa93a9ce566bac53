// Folders with a meaning to the system.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// The library's own folder, with a closing "/".
CString getModuleDirectoryW();
// By the number that the shell gives the folder; false when there is none.
bool getSpecialFolderPath(int folder, CString& path);
bool specialFolderExists(int folder);
bool findWebFoldersNamespace();
// Only "http://" in small letters counts.
bool isHttpPath(TextView path);

}  // namespace varnock
