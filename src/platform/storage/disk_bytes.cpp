/*
 * Reads and writes a file through its descriptor at explicit offsets, and offers transfer helpers
 * that take ILockBytes objects. DiskBytes repeats a system call until the whole count is done, the
 * file ends or an error occurs. readExactly and writeExactly build on that and turn a short
 * transfer into an error. copyBytes first lets the kernel copy between two DiskBytes, then moves
 * whatever is left with those two helpers.
 */
#include "platform/storage/disk_bytes.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace varnock {

// Unlisted errors become STG_E_WRITEFAULT, which suits the write, flush and resize calls here;
// ReadAt and GetSize choose STG_E_READFAULT themselves.
HRESULT storageResultFromErrno(int error) noexcept {
    switch (error) {
        case 0:
            return S_OK;
        case ENOENT:
            return STG_E_FILENOTFOUND;
        case ENOTDIR:
        case ENAMETOOLONG:
        case ELOOP:
            return STG_E_PATHNOTFOUND;
        case EMFILE:
        case ENFILE:
            return STG_E_TOOMANYOPENFILES;
        case EACCES:
        case EPERM:
        case EISDIR:
        case ETXTBSY:
            return STG_E_ACCESSDENIED;
        case EROFS:
            return STG_E_DISKISWRITEPROTECTED;
        case EBADF:
            return STG_E_INVALIDHANDLE;
        case ENOMEM:
            return STG_E_INSUFFICIENTMEMORY;
        case EEXIST:
            return STG_E_FILEALREADYEXISTS;
        case EAGAIN:
            return STG_E_LOCKVIOLATION;
        case ENOSPC:
        case EDQUOT:
        case EFBIG:
            return STG_E_MEDIUMFULL;
        default:
            return STG_E_WRITEFAULT;
    }
}

DiskBytes::~DiskBytes() {
    ::close(descriptor_);
}

// Reaching the end of the file is not an error: the result is S_OK with a smaller `done`. On a
// failure, `done` is left untouched.
HRESULT DiskBytes::ReadAt(std::uint64_t offset, void* buffer, ULONG count, ULONG* done) {
    ULONG sum = 0;
    while (sum < count) {
        const ssize_t part = ::pread(descriptor_, static_cast<BYTE*>(buffer) + sum, count - sum,
                                     static_cast<off_t>(offset + sum));
        if (part == 0) break;
        if (part > 0) {
            sum += static_cast<ULONG>(part);
        } else if (errno != EINTR) {
            return errno == ENOMEM ? STG_E_INSUFFICIENTMEMORY : STG_E_READFAULT;
        }
    }
    if (done) *done = sum;
    return S_OK;
}

// Sets `done` even on failure, so a caller can see how many bytes were written before the error.
HRESULT DiskBytes::WriteAt(std::uint64_t offset, const void* buffer, ULONG count, ULONG* done) {
    ULONG sum = 0;
    HRESULT result = S_OK;
    while (sum < count) {
        const ssize_t part = ::pwrite(descriptor_, static_cast<const BYTE*>(buffer) + sum, count - sum,
                                      static_cast<off_t>(offset + sum));
        if (part > 0) {
            sum += static_cast<ULONG>(part);
        } else if (part == 0 || errno != EINTR) {
            // A write of zero bytes counts as a full medium, because retrying it could loop
            // forever. EINTR only means that a signal came first, so the loop tries again.
            result = part == 0 ? STG_E_MEDIUMFULL : storageResultFromErrno(errno);
            break;
        }
    }
    if (done) *done = sum;
    // Starts writing to the disk after each 8 MB of a long file, so that less is left for the commit.
    constexpr std::uint64_t stride = 8 << 20;
    // `end` is the last 8 MB boundary that the written data reaches, and exceeds `offset` only if
    // this write got there. Writing 2 MB at 7 MB gives 8 MB and starts the range from 0 to 8 MB;
    // writing 1 MB at 8 MB also gives 8 MB and starts nothing. The call's result is ignored,
    // because Flush is what waits for the data and reports errors.
    if (const std::uint64_t end = (offset + sum) / stride * stride; end > offset) {
        ::sync_file_range(descriptor_, end - stride, stride, SYNC_FILE_RANGE_WRITE);
    }
    return result;
}

HRESULT DiskBytes::Flush() {
    return ::fsync(descriptor_) == 0 ? S_OK : storageResultFromErrno(errno);
}

HRESULT DiskBytes::SetSize(std::uint64_t size) {
    return ::ftruncate(descriptor_, static_cast<off_t>(size)) == 0 ? S_OK : storageResultFromErrno(errno);
}

HRESULT DiskBytes::GetSize(std::uint64_t* size) {
    struct stat status;
    if (::fstat(descriptor_, &status) != 0) return STG_E_READFAULT;
    *size = static_cast<std::uint64_t>(status.st_size);
    return S_OK;
}

namespace {

// 1 GB, so that a part fits in ULONG. A count of 2.5 GB is moved as 1, 1 and 0.5 GB.
constexpr std::uint64_t maxTransferSize = 0x40000000;

}  // namespace

HRESULT readExactly(ILockBytes& file, std::uint64_t offset, void* buffer, std::uint64_t count) {
    auto* next = static_cast<BYTE*>(buffer);
    while (count > 0) {
        const auto part = static_cast<ULONG>(std::min(count, maxTransferSize));
        ULONG done = 0;
        if (const HRESULT result = file.ReadAt(offset, next, part, &done); failed(result)) return result;
        // ReadAt returns S_OK at the end of the file, so only this comparison notices missing
        // bytes.
        if (done != part) return STG_E_READFAULT;
        next += part;
        offset += part;
        count -= part;
    }
    return S_OK;
}

HRESULT writeExactly(ILockBytes& file, std::uint64_t offset, const void* buffer, std::uint64_t count) {
    const auto* next = static_cast<const BYTE*>(buffer);
    while (count > 0) {
        const auto part = static_cast<ULONG>(std::min(count, maxTransferSize));
        ULONG done = 0;
        if (const HRESULT result = file.WriteAt(offset, next, part, &done); failed(result)) return result;
        if (done != part) return STG_E_MEDIUMFULL;
        next += part;
        offset += part;
        count -= part;
    }
    return S_OK;
}

HRESULT copyBytes(ILockBytes& from, std::uint64_t fromOffset, ILockBytes& to, std::uint64_t toOffset,
                  std::uint64_t count) {
    const auto* source = dynamic_cast<DiskBytes*>(&from);
    const auto* target = dynamic_cast<DiskBytes*>(&to);
    while (source && target && count > 0) {
        // With offsets passed by pointer, copy_file_range neither uses nor moves the descriptors'
        // own file positions.
        auto in = static_cast<off_t>(fromOffset);
        auto out = static_cast<off_t>(toOffset);
        const ssize_t part = ::copy_file_range(source->descriptor(), &in, target->descriptor(), &out,
                                               std::min(count, maxTransferSize), 0);
        if (part < 0 && (errno == ENOSPC || errno == EDQUOT || errno == EFBIG)) return STG_E_MEDIUMFULL;
        // Leaves the rest to the loop below, because some file systems can't copy this way. The loop also
        // returns the right error if the file is too short.
        if (part <= 0) break;
        fromOffset += static_cast<std::uint64_t>(part);
        toOffset += static_cast<std::uint64_t>(part);
        count -= static_cast<std::uint64_t>(part);
    }
    // At most 1 MB, and empty if nothing is left, in which case the loop doesn't run.
    std::vector<BYTE> buffer(std::min<std::uint64_t>(count, 1 << 20));
    while (count > 0) {
        const std::uint64_t part = std::min<std::uint64_t>(count, buffer.size());
        if (const HRESULT result = readExactly(from, fromOffset, buffer.data(), part); failed(result))
            return result;
        if (const HRESULT result = writeExactly(to, toOffset, buffer.data(), part); failed(result))
            return result;
        fromOffset += part;
        toOffset += part;
        count -= part;
    }
    return S_OK;
}

}  // namespace varnock
