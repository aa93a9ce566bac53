/*
 * Joins path parts as text; only getFullPathIn asks the file system, to check the folder and make
 * the result absolute.
 */
#include "foundation/files/path_names.h"

#include <filesystem>

#include "platform/files/native_path.h"

namespace varnock {

namespace {

bool isSeparator(char16_t character) {
    return character == u'/' || character == u'\\';
}

}  // namespace

TextView folderPart(TextView path) {
    // Without a separator, find_last_of returns npos, and npos + 1 wraps to 0, so the result is
    // empty.
    return path.substr(0, path.find_last_of(u"/\\") + 1);
}

void appendPathComponent(CString& path, TextView name) {
    // An empty path gets no separator, since a leading one would make a relative name absolute.
    if (!path.empty() && !isSeparator(path[path.length() - 1])) path += u'/';
    path += name;
}

CString makePath(TextView folder, TextView name, TextView extension) {
    CString path(folder);
    appendPathComponent(path, name);
    if (!extension.empty() && extension.front() != u'.') path += u'.';
    return path += extension;
}

bool getFullPathIn(TextView folder, TextView name, CString& path) {
    std::error_code error;
    const std::filesystem::path start = nativePath(folder);
    if (name.empty() || !std::filesystem::is_directory(start, error)) return false;
    // If the name is itself absolute, operator/ drops the folder.
    const auto full = std::filesystem::absolute(start / nativePath(name), error);
    if (error) return false;
    path = textFromNative(full.lexically_normal().native());
    return true;
}

}  // namespace varnock
