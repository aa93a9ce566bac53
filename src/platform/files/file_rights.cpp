#include "platform/files/file_rights.h"

#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace varnock {

namespace {

constexpr const char* accessList = "system.posix_acl_access";

// Whether the error only means that the file lacks the attribute, or its file system has no attributes.
bool meansNone(int error) {
    return error == ENODATA || error == ENOTSUP;
}

// Reads an attribute; `value` is empty if it doesn't exist. Returns false if it exists but can't be read.
bool readAttribute(const std::string& path, const char* name, std::vector<char>& value) {
    while (true) {
        const ssize_t size = ::getxattr(path.c_str(), name, nullptr, 0);
        value.resize(size > 0 ? static_cast<std::size_t>(size) : 0);
        if (size < 0) return meansNone(errno);
        const ssize_t read = ::getxattr(path.c_str(), name, value.data(), value.size());
        if (read == size) return true;
        // Gives up on real errors. Otherwise the attribute has changed between the two calls, and is read
        // again.
        if (read < 0 && errno != ERANGE && !meansNone(errno)) return false;
    }
}

std::string attributeNames(const std::string& path) {
    const ssize_t size = ::listxattr(path.c_str(), nullptr, 0);
    if (size <= 0) return {};
    std::string names(static_cast<std::size_t>(size), '\0');
    const ssize_t read = ::listxattr(path.c_str(), names.data(), names.size());
    names.resize(read > 0 ? static_cast<std::size_t>(read) : 0);
    return names;
}

}  // namespace

std::optional<FileRights> FileRights::of(const std::string& path) {
    struct stat status;
    if (::stat(path.c_str(), &status) != 0) return {};
    FileRights rights;
    rights.mode_ = status.st_mode & 07777;
    rights.owner_ = status.st_uid;
    rights.group_ = status.st_gid;
    const std::string names = attributeNames(path);
    for (const char* name = names.c_str(); name < names.data() + names.size();
         name += std::strlen(name) + 1) {
        Attribute attribute{name, {}};
        const bool isRead = readAttribute(path, name, attribute.value);
        if (!isRead && attribute.name == accessList) return {};
        if (isRead && !attribute.value.empty()) rights.attributes_.push_back(std::move(attribute));
    }
    return rights;
}

int FileRights::giveTo(int descriptor) const {
    struct stat status;
    if (::fstat(descriptor, &status) != 0) return errno;
    // Removes the access list that the new file may have inherited from its folder.
    if (::fremovexattr(descriptor, accessList) != 0 && !meansNone(errno)) return errno;
    unsigned mode = mode_;
    bool keepsList = true;
    // Restores the old owner, who would otherwise lose access when root saves the file. Only root can do
    // this.
    const bool belongsToAll =
        (status.st_uid == owner_ && status.st_gid == group_) || ::fchown(descriptor, owner_, group_) == 0;
    if (!belongsToAll && status.st_gid != group_ &&
        ::fchown(descriptor, static_cast<uid_t>(-1), group_) != 0) {
        // Gives the new group only the rights of all others, as it must not get the rights of the old group.
        mode = (mode & ~070u) | (mode & 07) << 3;
        keepsList = false;
    }
    // Sets the mode after the owner, because a change of owner clears some of its bits.
    if (::fchmod(descriptor, mode) != 0) return errno;
    for (const auto& [name, value] : attributes_) {
        if (name != accessList) {
            ::fsetxattr(descriptor, name.c_str(), value.data(), value.size(), 0);
        } else if (keepsList && ::fsetxattr(descriptor, accessList, value.data(), value.size(), 0) != 0 &&
                   !meansNone(errno)) {
            return errno;
        }
    }
    return 0;
}

}  // namespace varnock
