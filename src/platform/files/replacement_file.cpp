#include "platform/files/replacement_file.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <vector>

#include "platform/base/own_descriptor.h"
#include "platform/files/file_rights.h"
#include "platform/files/native_path.h"
#include "platform/files/share_locks.h"
#include "platform/threads/job_cancel.h"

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

void syncFolder(const std::string& folder) {
    const int descriptor = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0) return;
    ::fsync(descriptor);
    ::close(descriptor);
}

bool isOrdinary(const std::string& path) {
    struct stat status;
    return ::stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode);
}

// Returns this process's own descriptor for a name such as /dev/stdout, or -1. Such targets are written to
// directly, because they can't always be opened again and may contain bytes that must stay.
int ownDescriptorAt(const std::string& path) {
    namespace fs = std::filesystem;
    std::error_code error;
    if (!fs::is_symlink(path, error)) return -1;
    const fs::path descriptors = fs::canonical("/proc/self/fd", error);
    fs::path place = fs::absolute(path, error);
    constexpr int maxChainLength = 40;
    for (int links = 0; !error && links < maxChainLength; ++links) {
        const fs::path folder = fs::canonical(place.parent_path(), error);
        if (!error && folder == descriptors) return std::atoi(place.filename().c_str());
        place = folder / fs::read_symlink(place, error);
    }
    return -1;
}

// Waits until `to` accepts bytes. Stops if the job is cancelled, because the reader of a pipe may hang.
int waitForRoom(int to) {
    constexpr int betweenLooks = 100;
    pollfd room{to, POLLOUT, 0};
    while (::poll(&room, 1, betweenLooks) <= 0) {
        if (isJobCancelled()) return ECANCELED;
    }
    return 0;
}

int writeAll(int to, const void* bytes, std::size_t count) {
    for (auto* next = static_cast<const char*>(bytes); count > 0;) {
        const ssize_t written = ::write(to, next, count);
        if (written < 0 && errno == EINTR) continue;
        if (written < 0 && errno == EAGAIN) {
            if (const int error = waitForRoom(to)) return error;
            continue;
        }
        if (written <= 0) return written < 0 ? errno : ENOSPC;
        next += written;
        count -= static_cast<std::size_t>(written);
    }
    return 0;
}

// Copies from the beginning of `from` to the current position of `to`.
int copyBytes(int from, int to, std::size_t pieceSize = 1 << 20) {
    std::vector<char> buffer(pieceSize);
    for (off_t offset = 0;;) {
        const ssize_t count = ::pread(from, buffer.data(), buffer.size(), offset);
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) return count < 0 ? errno : 0;
        if (const int error = waitForRoom(to)) return error;
        if (const int error = writeAll(to, buffer.data(), static_cast<std::size_t>(count))) return error;
        offset += count;
    }
}

// A scope in which writing to a pipe without a reader returns an error, instead of a signal that ends the
// host.
class BrokenPipesAreErrors {
public:
    BrokenPipesAreErrors() noexcept {
        ::sigemptyset(&pipes_);
        ::sigaddset(&pipes_, SIGPIPE);
        ::pthread_sigmask(SIG_BLOCK, &pipes_, &former_);
    }
    ~BrokenPipesAreErrors() {
        if (::sigismember(&former_, SIGPIPE)) return;
        constexpr timespec atOnce{};
        ::sigtimedwait(&pipes_, nullptr, &atOnce);
        ::pthread_sigmask(SIG_SETMASK, &former_, nullptr);
    }
    BrokenPipesAreErrors(const BrokenPipesAreErrors&) = delete;
    BrokenPipesAreErrors& operator=(const BrokenPipesAreErrors&) = delete;

private:
    sigset_t pipes_;
    sigset_t former_;
};

// Writes small pieces, because a larger one could block if the pipe has only little room.
int copyIntoStream(int from, int to) {
    const BrokenPipesAreErrors blocked;
    return copyBytes(from, to, PIPE_BUF);
}

// Writes to a device or a pipe. Fails if nobody reads the pipe.
int writeToDevice(int from, const std::string& path) {
    // Uses O_NONBLOCK, because opening a pipe that nobody reads would otherwise block the host forever.
    const Descriptor device(
        ownDescriptor(::open(path.c_str(), O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC)));
    if (device < 0) return errno;
    ::fcntl(device, F_SETFL, 0);
    return copyIntoStream(from, device);
}

off_t sizeOf(int file) {
    struct stat status;
    return ::fstat(file, &status) == 0 ? status.st_size : -1;
}

int makeEqual(int from, int to) {
    if (::lseek(to, 0, SEEK_SET) != 0) return errno;
    if (const int error = copyBytes(from, to)) return error;
    return ::ftruncate(to, sizeOf(from)) == 0 && ::fsync(to) == 0 ? 0 : errno;
}

// Overwrites the target's bytes, so that it stays the same file, and restores the old bytes after a failure.
// The target is left half written only if the process ends during this call.
int overwrite(int from, int target) {
    // Keeps out readers, who would otherwise get a mixture of old and new bytes.
    const WithoutReaders alone(target);
    if (alone.error()) return alone.error();
    ReplacementFile old;
    if (const int error = old.createTemporary()) return error;
    if (const int error = copyBytes(target, old.descriptor())) return error;
    // Reserves the space for a longer file first, while the target is still complete.
    const off_t oldSize = sizeOf(target);
    const off_t growth = sizeOf(from) - oldSize;
    int error = growth > 0 ? ::posix_fallocate(target, oldSize, growth) : 0;
    if (!error) error = makeEqual(from, target);
    if (error) makeEqual(old.descriptor(), target);
    return error;
}

}  // namespace

ReplacementFile& ReplacementFile::operator=(ReplacementFile&& other) noexcept {
    std::swap(descriptor_, other.descriptor_);
    target_.swap(other.target_);
    name_.swap(other.name_);
    std::swap(stream_, other.stream_);
    olderRights_.swap(other.olderRights_);
    std::swap(isBeside_, other.isBeside_);
    std::swap(isInPlace_, other.isInPlace_);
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
    isBeside_ = isInPlace_ = false;
}

int ReplacementFile::createIn(const std::string& folder, unsigned permissions) {
    discard();
    // Creates the file without a name, so that nothing is left behind if the process is killed.
    descriptor_ = ownDescriptor(::open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, permissions));
    if (descriptor_ >= 0 && ::access(openDescriptorPath(descriptor_).c_str(), F_OK) == 0) return 0;
    return createNamed(folder, permissions);
}

int ReplacementFile::createNamed(const std::string& folder, unsigned permissions) {
    discard();
    for (int attempt = 0; attempt < 100; ++attempt) {
        name_ = temporaryName(folder);
        descriptor_ =
            ownDescriptor(::open(name_.c_str(), O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, permissions));
        if (descriptor_ >= 0) return 0;
        name_.clear();
        if (errno != EEXIST) break;
    }
    return errno;
}

int ReplacementFile::createUnnamed() {
    std::error_code error;
    const std::string folder = std::filesystem::temp_directory_path(error);
    if (const int failure = createIn(error ? "/tmp" : folder, 0600)) return failure;
    if (!name_.empty()) ::unlink(name_.c_str());
    name_.clear();
    return 0;
}

int ReplacementFile::createTemporary() {
    target_.clear();
    stream_ = -1;
    return createUnnamed();
}

int ReplacementFile::aimAt(const std::string& target) {
    discard();
    struct stat status;
    const bool exists = ::stat(target.c_str(), &status) == 0;
    if (exists && S_ISDIR(status.st_mode)) return EISDIR;
    stream_ = exists ? ownDescriptorAt(target) : -1;
    if (stream_ >= 0) {
        target_ = target;
        return (::fcntl(stream_, F_GETFL) & O_ACCMODE) == O_RDONLY ? EACCES : 0;
    }
    if (exists && ::faccessat(AT_FDCWD, target.c_str(), W_OK, AT_EACCESS) != 0) return errno;
    // Doesn't resolve links to pipes and devices, because a link to another process's pipe has no path behind
    // it.
    target_ = exists && !S_ISREG(status.st_mode) ? target : behindLinks(target);
    olderRights_ = FileRights::of(target_);
    return 0;
}

int ReplacementFile::create(const std::string& target) {
    if (const int error = aimAt(target)) return error;
    if (stream_ >= 0) return createUnnamed();
    struct stat status;
    const bool exists = ::stat(target_.c_str(), &status) == 0;
    if (exists && !S_ISREG(status.st_mode)) return createUnnamed();
    // Denies all others access to a file that will replace an older one, until `replaceTarget` gives it the
    // older file's permissions.
    const int failure = createIn(folderOf(target_), exists ? 0600 : 0666);
    isBeside_ = !failure;
    return failure && exists ? createUnnamed() : failure;
}

int ReplacementFile::adopt(std::string name, const std::string& target) {
    if (const int error = aimAt(target)) return error;
    descriptor_ = ownDescriptor(::open(name.c_str(), O_RDWR | O_CLOEXEC));
    if (descriptor_ < 0) return errno;
    name_ = std::move(name);
    isBeside_ = true;
    return 0;
}

int ReplacementFile::write(const void* bytes, std::size_t count) const {
    return writeAll(descriptor_, bytes, count);
}

int ReplacementFile::takeName() {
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
    isInPlace_ = true;
    return 0;
}

// Copies the bytes to a new file with a name, and renames that file to the target. Needed if a security
// module lets the host create files but not links: this file has no name, and can't get one then.
int ReplacementFile::putCopy() const {
    ReplacementFile copy;
    copy.target_ = target_;
    if (const int error = copy.createNamed(folderOf(target_), 0666)) return error;
    if (const int error = copyBytes(descriptor_, copy.descriptor_)) return error;
    if (const auto rights = FileRights::of(openDescriptorPath(descriptor_))) rights->giveTo(copy.descriptor_);
    return ::fsync(copy.descriptor_) == 0 ? copy.takeName() : errno;
}

int ReplacementFile::writeInto(int former) const {
    if (!isOrdinary(target_)) return writeToDevice(descriptor_, target_);
    if (former >= 0) return overwrite(descriptor_, former);
    const OpenedFile opened = openInTurn(target_, O_RDWR, {.writes = true, .deniesWriting = true});
    const Descriptor target(opened.descriptor);
    return opened.error ? opened.error : overwrite(descriptor_, target);
}

int ReplacementFile::replaceTarget(Safety safety, int former) {
    if (stream_ >= 0) return copyIntoStream(descriptor_, stream_);
    struct stat status;
    const bool exists = ::stat(target_.c_str(), &status) == 0;
    if (isBeside_ && (!exists || S_ISREG(status.st_mode))) {
        const bool isRemoved = !exists && former >= 0;
        auto rights = FileRights::of(isRemoved ? openDescriptorPath(former) : target_);
        if (!rights) rights = olderRights_;
        // Ignores errors, because rights that can't be kept, such as another owner, must not prevent saving.
        if (rights) rights->giveTo(descriptor_);
        const bool isSynced = exists || safety == Safety::ofContent;
        if (isSynced && ::fsync(descriptor_) != 0) return errno;
        int error = takeName();
        if (error && !exists && name_.empty()) error = putCopy();
        if (!error && isSynced) syncFolder(folderOf(target_));
        if (!error || !exists) return error;
    }
    return writeInto(former);
}

}  // namespace varnock
