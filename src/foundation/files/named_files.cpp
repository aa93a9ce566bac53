/*
 * Looks files up and deletes them by name through system calls on the native path; the lookups
 * report failure only as false, while removal turns errno into an error number.
 */
#include "foundation/files/named_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "foundation/errors/error_chain.h"
#include "foundation/files/disk_file.h"
#include "platform/files/native_path.h"

namespace varnock {

namespace {

// Reads errno, so it must run right after the failed call, before another call can change it.
ErrorNumber systemError(TextView path) {
    return setError(fileExceptionCauseToCode(CFileException::causeFromErrno(errno, path)));
}

}  // namespace

bool fileExists(TextView path) {
    struct stat status;
    return ::stat(nativePath(path).c_str(), &status) == 0;
}

bool getFileTimes(TextView path, FileTimes& times) {
    struct statx status;
    if (::statx(AT_FDCWD, nativePath(path).c_str(), 0, STATX_BASIC_STATS | STATX_BTIME, &status) != 0) {
        return false;
    }
    times.written = status.stx_mtime.tv_sec;
    times.accessed = status.stx_atime.tv_sec ? status.stx_atime.tv_sec : times.written;
    // The kernel sets STATX_BTIME in the returned mask only if it supplied a birth time; zero
    // seconds also count as unknown.
    const bool knowsBirth = (status.stx_mask & STATX_BTIME) && status.stx_btime.tv_sec;
    times.created = knowsBirth ? status.stx_btime.tv_sec : times.written;
    return true;
}

ErrorNumber safeRemoveFile(TextView path) {
    return guarded(
        [&] { return ::unlink(nativePath(path).c_str()) == 0 ? errors::none : systemError(path); });
}

}  // namespace varnock
