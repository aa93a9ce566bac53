/*
 * Wraps a POSIX descriptor in a file object whose positions and lengths fit in 32 bits. `open` and
 * `adopt` obtain a share mode first and then hand the descriptor to `takeOver`, which replaces the
 * former file; both return a cause for an ordinary failure, while reading, writing and positioning
 * throw. Those operations get their descriptor from `checkedDescriptor`, and their failed system
 * calls end in `fail`, which reads `errno`.
 */
#include "platform/files/file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "platform/files/native_path.h"
#include "platform/files/share_locks.h"

namespace varnock {

namespace {

constexpr DWORD accessMask = 0x3;

int openFlags(DWORD mode) {
    int flags = 0;
    switch (mode & accessMask) {
        case CFile::modeWrite:
            flags |= O_WRONLY;
            break;
        case CFile::modeReadWrite:
            flags |= O_RDWR;
            break;
        // Opens the file for reading. With `modeCreate`, also opens it for writing, because emptying a file
        // requires write access.
        default:
            flags |= mode & CFile::modeCreate ? O_RDWR : O_RDONLY;
    }
    if (mode & CFile::modeCreate) flags |= O_CREAT | (mode & CFile::modeNoTruncate ? 0 : O_TRUNC);
    return flags;
}

// Returns the cause of a failed system call. Throws a CMemoryException if memory is exhausted, because file
// exceptions have no cause for it.
CFileException::Cause causeOfFailure(int error, TextView path) {
    if (error == ENOMEM) throw CMemoryException();
    return CFileException::causeFromErrno(error, path);
}

}  // namespace

VARNOCK_CLASS_RECORD(CFile, CObject)

CFile::~CFile() {
    // Drops an error, because a destructor must not throw; call `close` first to learn of it.
    if (descriptor_ >= 0) ::close(descriptor_);
}

int CFile::checkedDescriptor() const {
    if (descriptor_ < 0) throw CFileException(CFileException::Cause::invalidFile, EBADF, path_);
    if (process_.isInherited()) throw CFileException(CFileException::Cause::ofParentProcess, EBADF, path_);
    return descriptor_;
}

void CFile::fail() const {
    const int error = errno;
    throw CFileException(causeOfFailure(error, path_), error, path_);
}

CFileException::Cause CFile::open(TextView path, DWORD mode) {
    ShareMode share = ShareMode::fromOpenMode(mode);
    // Counts as writing even if the mode asks only for reading, because `openFlags` then opens the
    // file for both.
    share.writes |= (mode & modeCreate) != 0;
    const OpenedFile opened = openShared(nativePath(path), openFlags(mode), share);
    if (opened.error != 0) return causeOfFailure(opened.error, path);
    return takeOver(opened.descriptor, path);
}

CFileException::Cause CFile::adopt(int descriptor, TextView path, DWORD mode) {
    // Owns the descriptor from here on: if the share mode is refused, the function closes it, so
    // the caller must not.
    const int error = holdShareMode(descriptor, ShareMode::fromOpenMode(mode));
    if (error == 0) return takeOver(descriptor, path);
    ::close(descriptor);
    return causeOfFailure(error, path);
}

CFileException::Cause CFile::takeOver(int descriptor, TextView path) {
    struct stat status;
    // The system lets a directory be opened for reading, so it is refused here.
    if (::fstat(descriptor, &status) == 0 && S_ISDIR(status.st_mode)) {
        ::close(descriptor);
        return CFileException::Cause::accessDenied;
    }
    // Lets go of the former file only now, so a failed `open` leaves it in use.
    abort();
    descriptor_ = descriptor;
    process_ = {};
    path_ = path;
    return CFileException::Cause::none;
}

std::uint32_t CFile::read(void* buffer, std::uint32_t count) {
    const int descriptor = checkedDescriptor();
    std::uint32_t done = 0;
    // One call may return less than asked, such as 60 of 100 bytes from a pipe, so the loop goes
    // on until the end of the file or the full count.
    while (done < count) {
        const ssize_t part = ::read(descriptor, static_cast<BYTE*>(buffer) + done, count - done);
        if (part == 0) break;
        if (part > 0) {
            done += static_cast<std::uint32_t>(part);
        } else if (errno != EINTR) {
            fail();
        }
    }
    return done;
}

void CFile::write(const void* buffer, std::uint32_t count) {
    const int descriptor = checkedDescriptor();
    std::uint32_t done = 0;
    // Ends normally only after all bytes are written; after an exception, some of them may already
    // be in the file.
    while (done < count) {
        const ssize_t part = ::write(descriptor, static_cast<const BYTE*>(buffer) + done, count - done);
        if (part >= 0) {
            done += static_cast<std::uint32_t>(part);
        } else if (errno != EINTR) {
            fail();
        }
    }
}

std::uint32_t CFile::seek(std::int64_t offset, Origin origin) {
    const int descriptor = checkedDescriptor();
    const off_t before = ::lseek(descriptor, 0, SEEK_CUR);
    const off_t position = ::lseek(descriptor, offset, static_cast<int>(origin));
    if (position < 0) fail();
    // Refuses 0xFFFFFFFF too, so the last valid position is 0xFFFFFFFE, and goes back to where it
    // was.
    if (position >= 0xFFFFFFFF) {
        ::lseek(descriptor, before, SEEK_SET);
        throw CFileException(CFileException::Cause::badSeek, EOVERFLOW, path_);
    }
    return static_cast<std::uint32_t>(position);
}

std::uint32_t CFile::position() {
    return seek(0, Origin::current);
}

std::uint32_t CFile::length() {
    struct stat status;
    if (::fstat(checkedDescriptor(), &status) != 0) fail();
    if (status.st_size >= 0xFFFFFFFF) throw CFileException(CFileException::Cause::badSeek, EOVERFLOW, path_);
    return static_cast<std::uint32_t>(status.st_size);
}

void CFile::setLength(std::uint32_t length) {
    const int descriptor = checkedDescriptor();
    if (::ftruncate(descriptor, length) != 0) fail();
    // Shortening leaves the position alone. If it was 500 and the new length is 200, it moves to
    // 200, because a later write at 500 would leave a gap of zeros.
    if (position() > length) seek(length, Origin::begin);
}

void CFile::flush() {
    // Ignores the errors of pipes and devices, which have nothing to flush.
    if (::fsync(checkedDescriptor()) != 0 && errno != EINVAL && errno != EROFS) fail();
}

void CFile::close() {
    // Forgets the descriptor first, so a failure can't lead to closing it twice, and a second call
    // does nothing.
    const int descriptor = std::exchange(descriptor_, -1);
    if (descriptor >= 0 && ::close(descriptor) != 0 && errno != EINTR) fail();
}

void CFile::abort() noexcept {
    const int descriptor = std::exchange(descriptor_, -1);
    if (descriptor >= 0) ::close(descriptor);
}

}  // namespace varnock
