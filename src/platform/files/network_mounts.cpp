#include "platform/files/network_mounts.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <sstream>

#include "platform/files/share_names.h"

namespace varnock {

namespace {

// Replaces escaped characters: the system's table of mounts has spaces as "\040" and backslashes as "\134".
std::string unescaped(const std::string& field) {
    std::string result;
    for (std::size_t i = 0; i < field.size(); ++i) {
        if (field[i] == '\\') {
            result += static_cast<char>(std::strtol(field.substr(i + 1, 3).c_str(), nullptr, 8));
            i += 3;
        } else {
            result += field[i];
        }
    }
    return result;
}

// Returns the network name of a mounted folder, "//server/share". Empty for a local file system.
std::string shareOf(const std::string& type, std::string source, const std::string& root) {
    if (type == "cifs" || type == "smb3") {
        std::replace(source.begin(), source.end(), '\\', '/');
    } else if (type == "nfs" || type == "nfs4") {
        const std::size_t colon = source.find(":/");
        if (colon == std::string::npos) return {};
        source = "//" + source.erase(colon, 1);
    } else {
        return {};
    }
    while (source.ends_with('/')) source.pop_back();
    // Appends the mounted part of the share, `root`, unless the source already contains it.
    return source.ends_with(root) || root == "/" ? source : source + root;
}

bool liesIn(const std::string& path, const std::string& folder, bool matchCase = true) {
    return (matchCase ? path.starts_with(folder) : startsWithShare(path, folder)) &&
           (path.size() == folder.size() || path[folder.size()] == '/');
}

}  // namespace

NetworkMounts::NetworkMounts(std::istream& table) {
    for (std::string line; std::getline(table, line);) {
        std::istringstream fields(line);
        std::string skipped, root, folder, type, source;
        fields >> skipped >> skipped >> skipped >> root >> folder;
        while (fields >> skipped && skipped != "-") {
        }
        if (fields >> type >> source) {
            if (folder == "/") folder.clear();
            mounts_.push_back({unescaped(folder), shareOf(type, unescaped(source), unescaped(root))});
        }
    }
}

NetworkMounts NetworkMounts::present() {
    std::ifstream table("/proc/self/mountinfo");
    return NetworkMounts(table);
}

std::string NetworkMounts::networkName(const std::string& path) const {
    const Mount* holder = nullptr;
    for (const Mount& mount : mounts_) {
        // Prefers the later of two mounts on the same folder, because it hides the earlier one.
        if (liesIn(path, mount.folder) && (!holder || mount.folder.size() >= holder->folder.size())) {
            holder = &mount;
        }
    }
    return holder && !holder->share.empty() ? holder->share + path.substr(holder->folder.size())
                                            : std::string();
}

std::string NetworkMounts::mountedPath(const std::string& name) const {
    // Tries an exact match first, because case matters in a few names of computers and shares.
    for (const bool matchCase : {true, false}) {
        for (const Mount& mount : mounts_) {
            if (!mount.share.empty() && liesIn(name, mount.share, matchCase)) {
                return mount.folder + name.substr(mount.share.size());
            }
        }
    }
    return {};
}

}  // namespace varnock
