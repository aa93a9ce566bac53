/*
 * Finds the user's folders from the environment and the desktop's settings file.
 * getSpecialFolderPath turns a folder number into a path and needs HOME for each of them, while
 * specialFolderExists also checks the disk. An environment value that isn't an absolute path
 * counts as missing.
 */
#include "foundation/files/shell_folders.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/files/native_path.h"
#include "platform/modules/loader.h"

namespace varnock {

namespace {

std::string fromEnvironment(const char* name) {
    const char* value = std::getenv(name);
    return value && *value == '/' ? value : "";
}

// Returns the folder that the desktop's settings have for `name`, in lines such as
// XDG_DESKTOP_DIR="$HOME/Desktop". Without such a line, returns the folder `usual` in `home`.
std::string userFolder(const std::filesystem::path& home, const std::string& name, const char* usual) {
    std::filesystem::path settings = fromEnvironment("XDG_CONFIG_HOME");
    if (settings.empty()) settings = home / ".config";
    std::ifstream file(settings / "user-dirs.dirs");
    const std::string start = "XDG_" + name + "_DIR=\"";
    for (std::string line; std::getline(file, line);) {
        // The size check rejects a line that ends with the opening quote. That quote would
        // otherwise pass for the closing one, and the length below would wrap around.
        if (!line.starts_with(start) || !line.ends_with('"') || line.size() == start.size()) continue;
        const std::string path = line.substr(start.size(), line.size() - start.size() - 1);
        constexpr std::string_view homeName = "$HOME/";
        // With /home/u as home, "$HOME/Work" becomes /home/u/Work. The slash is cut off too,
        // because operator/ would drop home before an absolute path. A value in neither form is
        // passed over, and the search goes on.
        if (path.starts_with(homeName)) return home / path.substr(homeName.size());
        if (path.starts_with('/')) return path;
    }
    return home / usual;
}

}  // namespace

CString getModuleDirectoryW() {
    return currentInstanceFolder();
}

bool getSpecialFolderPath(int folder, CString& path) {
    // Clears first, so `path` is empty whenever the result is false.
    path.clear();
    const std::string home = fromEnvironment("HOME");
    if (home.empty()) return false;
    switch (folder) {
        case shellFolder::desktop:
        case shellFolder::desktopDirectory:
            path = textFromNative(userFolder(home, "DESKTOP", "Desktop"));
            return true;
        case shellFolder::documents:
            path = textFromNative(userFolder(home, "DOCUMENTS", "Documents"));
            return true;
        case shellFolder::profile:
            path = textFromNative(home);
            return true;
        default:
            return false;
    }
}

bool specialFolderExists(int folder) {
    CString path;
    std::error_code error;
    return getSpecialFolderPath(folder, path) && std::filesystem::exists(nativePath(path), error);
}

}  // namespace varnock
