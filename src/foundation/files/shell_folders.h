// Folders with a meaning to the system.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// The library's own folder, with a closing "/".
CString getModuleDirectoryW();

namespace shellFolder {
inline constexpr int desktop = 0x00;
inline constexpr int documents = 0x05;
inline constexpr int desktopDirectory = 0x10;
inline constexpr int profile = 0x28;
}  // namespace shellFolder

// False for a number that stands for no folder here.
bool getSpecialFolderPath(int folder, CString& path);
bool specialFolderExists(int folder);
// Whether web servers can be browsed like folders, which no desktop here offers by itself.
constexpr bool findWebFoldersNamespace() {
    return false;
}
// Only "http://" in small letters counts.
inline bool isHttpPath(TextView path) {
    return path.starts_with(u"http://");
}

}  // namespace varnock
