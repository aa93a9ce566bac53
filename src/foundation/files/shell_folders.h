// The library's own folder, and folders of the user.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Returns the library's own folder, with "/" at the end.
CString getModuleDirectoryW();

namespace shellFolder {
inline constexpr int desktop = 0x00;
inline constexpr int documents = 0x05;
inline constexpr int desktopDirectory = 0x10;
inline constexpr int profile = 0x28;
}  // namespace shellFolder

// Gets the path of a `shellFolder`. False for other numbers, and if HOME is not set.
bool getSpecialFolderPath(int folder, CString& path);
bool specialFolderExists(int folder);
// Whether web servers can be browsed like folders, which Linux desktops don't offer by themselves.
constexpr bool findWebFoldersNamespace() {
    return false;
}
// Whether the path begins with "http://" in lower case.
inline bool isHttpPath(TextView path) {
    return path.starts_with(u"http://");
}

}  // namespace varnock
