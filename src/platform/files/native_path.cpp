/*
 * Translates paths between the two notations and follows links. Relative paths start in
 * `threadFolder`, which each thread sets for itself through `exchangeThreadFolder`; while it is
 * empty, the current folder of the process applies.
 */
#include "platform/files/native_path.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "platform/files/network_mounts.h"
#include "platform/files/own_shares.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

thread_local std::string threadFolder;

}  // namespace

std::string nativePath(TextView path) {
    std::string result = toUtf8(path);
    std::replace(result.begin(), result.end(), '\\', '/');
    // The mounts and shares are read anew for each such path, so a new mount counts at once. A
    // name found in neither keeps its form, with slashes: "//server/share/file".
    if (path.starts_with(u"\\\\")) {
        std::string place = NetworkMounts::present().mountedPath(result);
        if (place.empty()) place = OwnShares::present().localPath(result);
        return place.empty() ? result : place;
    }
    const bool isRelative = !result.empty() && result.front() != '/';
    return isRelative && !threadFolder.empty() ? threadFolder + '/' + result : result;
}

CString textFromNative(std::string_view path) {
    return fromUtf8(path);
}

CString wholePath(TextView path) {
    const bool hasDrive = path.size() > 1 && path[1] == u':';
    if (path.empty() || hasDrive || path.front() == u'/' || path.front() == u'\\') return CString(path);
    std::error_code error;
    const std::filesystem::path folder = std::filesystem::current_path(error) / threadFolder;
    // Appending an empty element makes the folder end with a slash, whether or not `threadFolder`
    // is empty.
    return error ? CString(path) : textFromNative((folder / "").native()) + path;
}

std::string behindLinks(const std::string& path) {
    std::error_code error;
    const std::filesystem::path real = std::filesystem::canonical(path, error);
    if (!error) return real.string();
    // `canonical` also fails if the file is missing, so the links are followed one by one. A
    // relative link counts from its own folder: /a/x with the link text ../b/f becomes /a/../b/f.
    // The limit ends a circle of links.
    std::filesystem::path place = path;
    constexpr int maxChainLength = 40;
    for (int links = 0; std::filesystem::is_symlink(place, error); ++links) {
        const std::filesystem::path next = std::filesystem::read_symlink(place, error);
        if (error || links == maxChainLength) return path;
        place = place.parent_path() / next;
    }
    return place.string();
}

std::string exchangeThreadFolder(std::string folder) {
    return std::exchange(threadFolder, std::move(folder));
}

}  // namespace varnock
