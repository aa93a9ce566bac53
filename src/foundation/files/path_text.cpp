/*
 * Takes paths apart and joins them as text, and turns to the file system only to make a path
 * absolute or to compare two. The other splitting functions build on splitPath, whose parts are
 * views into the caller's text, so that text must outlive them. Both getFullPathIn and
 * compareFileNames rely on normalizeFileName.
 */
#include "foundation/files/path_text.h"

#include <algorithm>
#include <filesystem>

#include "foundation/files/current_directory.h"
#include "platform/files/native_path.h"

namespace varnock {

PathParts splitPath(TextView path) noexcept {
    PathParts parts;
    // Cuts `length` characters off the front of what is left of the path, so the calls below must
    // follow the order of the parts.
    const auto take = [&](TextView& part, std::size_t length, WORD flag) {
        part = path.substr(0, length);
        path.remove_prefix(length);
        if (length > 0) parts.found |= flag;
    };
    if (path.size() > 1 && path[1] == u':') take(parts.drive, 2, path_part::drive);
    take(parts.folder, path.find_last_of(u"/\\") + 1, path_part::folder);
    if (path.find_first_of(u"*?") != TextView::npos) parts.found |= path_part::wildcards;
    // Without a point, rfind returns npos, and min takes the whole rest as the name. The path
    // C:/a.b/c.tar.gz gives "C:", "/a.b/", "c.tar" and ".gz".
    take(parts.name, std::min(path.rfind(u'.'), path.size()), path_part::name);
    take(parts.extension, path.size(), path_part::extension);
    return parts;
}

TextView folderOfPath(TextView path) noexcept {
    const PathParts parts = splitPath(path);
    return path.substr(0, parts.drive.size() + parts.folder.size());
}

WORD splitPathToStrings(TextView path, CString& drive, CString& folder, CString& name, CString& extension) {
    const PathParts parts = splitPath(path);
    // Copies the parts before setting the results, because `path` may refer to the text of one of them.
    CString found[] = {parts.drive, parts.folder, parts.name, parts.extension};
    drive = std::move(found[0]);
    folder = std::move(found[1]);
    name = std::move(found[2]);
    extension = std::move(found[3]);
    return parts.found;
}

void appendPathComponent(CString& path, TextView name) {
    const char16_t last = path.empty() ? u'/' : path[path.length() - 1];
    if (last != u'/' && last != u'\\') path += u'/';
    path += name;
}

CString makePath(TextView folder, TextView name, TextView extension) {
    CString path(folder);
    appendPathComponent(path, name);
    if (!extension.empty() && extension.front() != u'.') path += u'.';
    return path += extension;
}

bool getFullPathIn(TextView folder, TextView name, CString& path) {
    // Must come before normalizeFileName, which resolves a relative name against the current
    // directory.
    const CZCurrentDirectory here(folder);
    if (name.empty() || !here.isSet()) return false;
    path = normalizeFileName(name);
    return true;
}

CString normalizeFileName(TextView path) {
    std::error_code error;
    const auto whole = std::filesystem::absolute(nativePath(path), error);
    return textFromNative(whole.lexically_normal().native());
}

bool compareFileNames(TextView a, TextView b) {
    const std::filesystem::path first = behindLinks(nativePath(a));
    const std::filesystem::path second = behindLinks(nativePath(b));
    const auto folderOf = [](const std::filesystem::path& path) {
        return path.has_parent_path() ? path.parent_path() : ".";
    };
    std::error_code error;
    // Compares the folders by identity, so different routes to one folder match. If a folder
    // doesn't exist, this is false and the normalized texts below decide.
    const bool isOneFolder = std::filesystem::equivalent(folderOf(first), folderOf(second), error);
    return (isOneFolder && first.filename() == second.filename()) ||
           normalizeFileName(a) == normalizeFileName(b);
}

}  // namespace varnock
