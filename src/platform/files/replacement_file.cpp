#include "platform/files/replacement_file.h"

#include <fcntl.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <vector>

namespace varnock {

namespace {

std::string folderOf(const std::string& path) {
    const std::size_t slash = path.rfind('/');
    if (slash == std::string::npos) return ".";
    return slash == 0 ? "/" : path.substr(0, slash);
}

std::string temporaryName(const std::string& folder) {
    unsigned long long number = 0;
    if (::getrandom(&number, sizeof number, 0) != sizeof number) number = static_cast<unsigned>(::getpid());
    char text[32];
    std::snprintf(text, sizeof text, "/~%016llx.tmp", number);
    return folder + text;
}

std::string openDescriptorPath(int descriptor) {
    return "/proc/self/fd/" + std::to_string(descriptor);
}

// What can't be kept (another owner, labels of the system) must not hinder the saving.
void keepAttributes(const std::string& from, int to) {
    struct stat status;
    if (::stat(from.c_str(), &status) != 0) return;
    if (::fchown(to, status.st_uid, status.st_gid) != 0) {
        // A changed owner would clear the bits that follow; without it they are all that is left to keep.
    }
    ::fchmod(to, status.st_mode & 07777);
    const ssize_t size = ::listxattr(from.c_str(), nullptr, 0);
    if (size <= 0) return;
    std::string names(static_cast<std::size_t>(size), '\0');
    if (::listxattr(from.c_str(), names.data(), names.size()) != size) return;
    for (const char* name = names.c_str(); name < names.data() + names.size();
         name += std::strlen(name) + 1) {
        const ssize_t length = ::getxattr(from.c_str(), name, nullptr, 0);
        if (length < 0) continue;
        std::vector<char> value(static_cast<std::size_t>(length));
        if (::getxattr(from.c_str(), name, value.data(), value.size()) == length) {
            ::fsetxattr(to, name, value.data(), value.size(), 0);
        }
    }
}

void syncFolder(const std::string& folder) {
    const int descriptor = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0) return;
    ::fsync(descriptor);
    ::close(descriptor);
}

}  // namespace

ReplacementFile& ReplacementFile::operator=(ReplacementFile&& other) noexcept {
    std::swap(descriptor_, other.descriptor_);
    target_.swap(other.target_);
    name_.swap(other.name_);
    return *this;
}

ReplacementFile::~ReplacementFile() {
    discard();
}

void ReplacementFile::discard() noexcept {
    if (!name_.empty()) ::unlink(name_.c_str());
    if (descriptor_ >= 0) ::close(descriptor_);
    name_.clear();
    descriptor_ = -1;
}

int ReplacementFile::createIn(const std::string& folder, unsigned permissions) {
    discard();
    // Without a name until it is complete: a process that is killed leaves nothing behind.
    descriptor_ = ::open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, permissions);
    if (descriptor_ >= 0 && ::access(openDescriptorPath(descriptor_).c_str(), F_OK) == 0) return 0;
    discard();
    for (int attempt = 0; attempt < 100; ++attempt) {
        name_ = temporaryName(folder);
        descriptor_ = ::open(name_.c_str(), O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, permissions);
        if (descriptor_ >= 0) return 0;
        name_.clear();
        if (errno != EEXIST) break;
    }
    return errno;
}

int ReplacementFile::create(const std::string& target) {
    target_ = target;
    // What replaces a file gets its permissions at the end; until then it is nobody else's business.
    return createIn(folderOf(target), ::access(target.c_str(), F_OK) == 0 ? 0600 : 0666);
}

int ReplacementFile::createTemporary() {
    target_.clear();
    std::error_code error;
    const std::string folder = std::filesystem::temp_directory_path(error);
    if (const int failure = createIn(error ? "/tmp" : folder, 0600)) return failure;
    if (!name_.empty()) ::unlink(name_.c_str());
    name_.clear();
    return 0;
}

int ReplacementFile::write(const void* bytes, std::size_t count) const {
    for (auto* next = static_cast<const char*>(bytes); count > 0;) {
        const ssize_t written = ::write(descriptor_, next, count);
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) return written < 0 ? errno : ENOSPC;
        next += written;
        count -= static_cast<std::size_t>(written);
    }
    return 0;
}

int ReplacementFile::replaceTarget(int former) {
    const bool isRemoved = former >= 0 && ::access(target_.c_str(), F_OK) != 0;
    keepAttributes(isRemoved ? openDescriptorPath(former) : target_, descriptor_);
    if (::fsync(descriptor_) != 0) return errno;
    const std::string folder = folderOf(target_);
    if (name_.empty()) {
        const std::string name = temporaryName(folder);
        if (::linkat(AT_FDCWD, openDescriptorPath(descriptor_).c_str(), AT_FDCWD, name.c_str(),
                     AT_SYMLINK_FOLLOW) != 0) {
            return errno;
        }
        name_ = name;
    }
    if (::rename(name_.c_str(), target_.c_str()) != 0) return errno;
    name_.clear();
    syncFolder(folder);
    return 0;
}

}  // namespace varnock
