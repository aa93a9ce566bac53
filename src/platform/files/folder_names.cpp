/*
 * Reads a folder entry by entry into a vector and reports a failure through `error`, with the
 * folder closed on each way out.
 */
#include "platform/files/folder_names.h"

#include <dirent.h>

#include <cerrno>
#include <memory>

namespace varnock {

std::vector<std::string> namesInFolder(const std::string& folder, std::error_code& error) {
    const auto lastError = [] { return std::error_code(errno, std::generic_category()); };
    struct Closer {
        void operator()(DIR* open) const { ::closedir(open); }
    };
    error.clear();
    std::vector<std::string> names;
    const std::unique_ptr<DIR, Closer> open(::opendir(folder.c_str()));
    if (!open) {
        error = lastError();
        return names;
    }
    // `readdir` returns null both at the end and after an error, so only errno tells them apart.
    // It is cleared after each name too, because `emplace_back` may have changed it.
    errno = 0;
    while (const dirent* entry = ::readdir(open.get())) {
        const std::string_view name = entry->d_name;
        if (name != "." && name != "..") names.emplace_back(name);
        errno = 0;
    }
    error = lastError();
    return names;
}

}  // namespace varnock
