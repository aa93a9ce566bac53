/*
 * Collects pairs of share name and folder from the server's main settings and from the users' own
 * share files, then translates paths by swapping one prefix for the other. `read` adds to
 * `shares_`, so shares from the main settings come first, and both directions of lookup take the
 * first match. The object is a snapshot: later changes to the settings need a new one.
 */
#include "platform/files/own_shares.h"

#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "platform/files/folder_names.h"
#include "platform/files/share_names.h"

namespace varnock {

namespace {

std::string trimmed(const std::string& text) {
    const std::size_t start = text.find_first_not_of(" \t\r");
    // For " a b " the start is 1 and the last character is at 3, so 3 characters remain. The
    // second search can't fail, as the first has found a character.
    return start == std::string::npos ? std::string()
                                      : text.substr(start, text.find_last_not_of(" \t\r") - start + 1);
}

bool isWord(const std::string& text, std::string_view word) {
    // With equal sizes, the prefix test covers the whole word, so "paths" doesn't pass for "path".
    return text.size() == word.size() && startsWithShare(text, word);
}

// Whether other computers can find files through this share. They can't through printers, hidden shares, and
// folders that differ from user to user.
bool isShownToAll(const std::string& name, const std::string& folder) {
    return !isWord(name, "printers") && !isWord(name, "homes") && !name.ends_with('$') &&
           folder.starts_with('/') && folder.find('%') == std::string::npos;
}

std::string computerName() {
    // One byte of the zeroed array is held back, so the name ends with a null even if it was cut
    // short.
    char name[256] = {};
    return ::gethostname(name, sizeof name - 1) == 0 ? name : "";
}

}  // namespace

OwnShares::OwnShares(std::istream& settings, std::string computer) : computer_(std::move(computer)) {
    read(settings, {});
}

OwnShares OwnShares::present() {
    std::ifstream settings("/etc/samba/smb.conf");
    OwnShares shares(settings, computerName());
    // Reads the shares that users have created themselves: each has a file with the share's name.
    const std::filesystem::path folder = "/var/lib/samba/usershares";
    std::error_code unreadable;
    // Errors are dropped: a folder that can't be opened yields no names, and only the shares from
    // the main settings remain.
    for (const std::string& name : namesInFolder(folder, unreadable)) {
        // Skips everything but regular files, because reading a pipe could block forever.
        if (!std::filesystem::is_regular_file(std::filesystem::symlink_status(folder / name, unreadable)))
            continue;
        std::ifstream own(folder / name);
        shares.read(own, name);
    }
    return shares;
}

void OwnShares::read(std::istream& settings, std::string section) {
    for (std::string line; std::getline(settings, line);) {
        line = trimmed(line);
        if (line.starts_with('[') && line.ends_with(']')) {
            section = trimmed(line.substr(1, line.size() - 2));
            continue;
        }
        // Only the first equals sign separates name and value, so a folder's name may contain
        // others.
        const std::size_t equals = line.find('=');
        if (equals == std::string::npos || line.starts_with('#') || line.starts_with(';')) continue;
        const std::string name = trimmed(line.substr(0, equals));
        std::string folder = trimmed(line.substr(equals + 1));
        if (!(isWord(name, "path") || isWord(name, "directory")) || !isShownToAll(section, folder)) continue;
        while (folder.ends_with('/')) folder.pop_back();
        // Folders are stored without a final slash, so the rest of a path can be appended as it
        // is. The root folder becomes empty, which is a prefix of every absolute path.
        shares_.push_back({section, folder});
    }
}

std::string OwnShares::findShareForPath(const std::string& path) const {
    for (const Share& share : shares_) {
        const std::size_t length = share.folder.size();
        // The next character must be a slash: with the folder /srv/docs shared as "docs",
        // /srv/docs/a.rpt becomes "docs/a.rpt", but /srv/docs2/a.rpt doesn't match.
        if (path.starts_with(share.folder) && (path.size() == length || path[length] == '/')) {
            return share.name + path.substr(length);
        }
    }
    return {};
}

std::string OwnShares::makeSharePath(const std::string& path) const {
    const std::string shared = findShareForPath(path);
    // Without a computer name no network name can be formed, so the local path is returned.
    return shared.empty() || computer_.empty() ? path : "//" + computer_ + '/' + shared;
}

std::string OwnShares::localPath(const std::string& name) const {
    for (const Share& share : shares_) {
        const std::string shared = "//" + computer_ + '/' + share.name;
        // For the computer "pc", "//pc/docs/a.rpt" loses the 9 characters of "//pc/docs" and gets
        // the share's folder in front of "/a.rpt".
        if (startsWithShare(name, shared) && (name.size() == shared.size() || name[shared.size()] == '/')) {
            return share.folder + name.substr(shared.size());
        }
    }
    return {};
}

}  // namespace varnock
