#include "foundation/files/file_replace.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>

#include "foundation/errors/error_chain.h"
#include "foundation/files/disk_file.h"
#include "platform/files/native_path.h"

namespace varnock {

namespace {

constexpr DWORD sourceMode = CFile::modeRead | CFile::shareDenyWrite;
constexpr DWORD targetMode = CFile::modeCreate | CFile::modeReadWrite | CFile::shareDenyWrite;

ErrorNumber systemError(TextView path) {
    return setError(fileExceptionCauseToCode(CFileException::causeFromErrno(errno, path)));
}

CString linkedFile(TextView path) {
    return textFromNative(behindLinks(nativePath(path)));
}

ErrorNumber copyContent(CZFile& source, CZFile& target) {
    std::vector<BYTE> piece(65536);
    while (true) {
        std::uint32_t count;
        const ErrorNumber error = source.read(piece.data(), static_cast<std::uint32_t>(piece.size()), count);
        if (error == errors::endOfFile) break;
        if (error) return error;
        if (ErrorNumber failure = target.write(piece.data(), count)) return failure;
    }
    clearCurrentError();
    return target.close();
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
    const bool knowsBirth = (status.stx_mask & STATX_BTIME) && status.stx_btime.tv_sec;
    times.created = knowsBirth ? status.stx_btime.tv_sec : times.written;
    return true;
}

ErrorNumber safeRemoveFile(TextView path) {
    return guarded(
        [&] { return ::unlink(nativePath(path).c_str()) == 0 ? errors::none : systemError(path); });
}

ErrorNumber safeRenameFile(TextView oldPath, TextView newPath) {
    return guarded([&] {
        return std::rename(nativePath(oldPath).c_str(), nativePath(newPath).c_str()) == 0
                   ? errors::none
                   : systemError(oldPath);
    });
}

bool copyFileOrStream(TextView from, TextView to) {
    {
        // Open meanwhile, so that the copy keeps to the share modes of others.
        CFile source, target;
        constexpr auto opened = CFileException::Cause::none;
        if (source.open(from, sourceMode) != opened) return false;
        if (target.open(to, targetMode | CFile::modeNoTruncate) != opened) return false;
        std::error_code error;
        if (std::filesystem::copy_file(nativePath(from), nativePath(to),
                                       std::filesystem::copy_options::overwrite_existing, error)) {
            return true;
        }
    }
    return copyFileByStreams(from, to);
}

bool copyFileByStreams(TextView from, TextView to) {
    return !guarded([&]() -> ErrorNumber {
        CZFile source, target;
        if (ErrorNumber error = source.open(from, sourceMode)) return error;
        if (ErrorNumber error = target.open(to, targetMode)) return error;
        return copyContent(source, target);
    });
}

bool moveToTempName(TextView path, CString& temporaryName) {
    temporaryName.clear();
    const CString moved = linkedFile(path);
    CZFile place;
    if (place.createTempFile(moved, CFile::modeReadWrite | CFile::shareExclusive)) return false;
    const CString name = place.name();
    place.abort();
    if (safeRenameFile(moved, name) && !copyFileOrStream(moved, name)) {
        safeRemoveFile(name).ignore();
        return false;
    }
    temporaryName = name;
    return true;
}

bool replaceFile(TextView source, TextView target) {
    const CString place = linkedFile(target);
    if (!safeRenameFile(source, place)) return true;
    if (!copyFileOrStream(source, place)) return false;
    safeRemoveFile(source).ignore();
    return true;
}

}  // namespace varnock
