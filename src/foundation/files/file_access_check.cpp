#include "foundation/files/file_access_check.h"

#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>

#include "foundation/errors/error_chain.h"
#include "platform/files/native_path.h"

namespace varnock {

namespace {

constexpr const char* accessList = "system.posix_acl_access";

// A file without a list, and a file system without lists.
bool meansNoList(int error) {
    return error == ENODATA || error == ENOTSUP;
}

bool readAccessList(const std::string& path, std::vector<char>& list) {
    while (true) {
        const ssize_t size = ::getxattr(path.c_str(), accessList, nullptr, 0);
        list.resize(size > 0 ? static_cast<std::size_t>(size) : 0);
        if (size < 0) return meansNoList(errno);
        const ssize_t read = ::getxattr(path.c_str(), accessList, list.data(), list.size());
        if (read == size) return true;
        // Somebody has changed the list between the two calls.
        if (read < 0 && errno != ERANGE && !meansNoList(errno)) return false;
    }
}

}  // namespace

ErrorNumber CZFileAccessCheck::checkInputFile(TextView path) {
    rights_.reset();
    const std::string native = nativePath(path);
    struct stat status;
    if (::stat(native.c_str(), &status) != 0) return setError(errors::fileNotFound);
    Rights rights{status.st_mode & 0777, status.st_uid, status.st_gid, {}};
    if (!readAccessList(native, rights.list)) return setError(errors::accessDenied);
    rights_ = std::move(rights);
    return errors::none;
}

ErrorNumber CZFileAccessCheck::checkOutputFile(TextView path) {
    if (!rights_) return errors::none;
    const std::string native = nativePath(path);
    struct stat status;
    if (::stat(native.c_str(), &status) != 0) return setError(errors::fileNotFound);

    // The new file may have inherited a list from its folder.
    if (::removexattr(native.c_str(), accessList) != 0 && !meansNoList(errno)) {
        return setError(errors::accessDenied);
    }
    DWORD mode = rights_->mode;
    bool keepsList = !rights_->list.empty();
    // Only root can give a file away, and then must: the old owner would be shut out.
    const bool belongsToAll = (status.st_uid == rights_->owner && status.st_gid == rights_->group) ||
                              ::chown(native.c_str(), rights_->owner, rights_->group) == 0;
    if (!belongsToAll && status.st_gid != rights_->group &&
        ::chown(native.c_str(), static_cast<uid_t>(-1), rights_->group) != 0) {
        // What the old file's group was granted is not for another group.
        mode = (mode & ~070u) | (mode & 07) << 3;
        keepsList = false;
    }
    if (::chmod(native.c_str(), mode) != 0) return setError(errors::accessDenied);
    if (keepsList &&
        ::setxattr(native.c_str(), accessList, rights_->list.data(), rights_->list.size(), 0) != 0 &&
        !meansNoList(errno)) {
        return setError(errors::accessDenied);
    }
    return errors::none;
}

}  // namespace varnock
