/*
 * Maps the error codes of Linux calls and of storage operations to the causes of `CFileException`.
 * Many codes share one cause, and unlisted ones become `generic`, so the cause alone doesn't tell
 * which code occurred.
 */
#include "platform/objects/exceptions.h"

#include <cerrno>
#include <filesystem>

#include "platform/files/native_path.h"

namespace varnock {

namespace {

bool folderIsMissing(TextView path) {
    const std::filesystem::path folder = std::filesystem::path(nativePath(path)).parent_path();
    std::error_code ignored;
    // A path without a folder part refers to the current folder, which counts as present. If the
    // folder can't be examined, `is_directory` returns false instead of throwing, and the folder
    // counts as missing.
    return !folder.empty() && !std::filesystem::is_directory(folder, ignored);
}

}  // namespace

CFileException::Cause CFileException::causeFromErrno(int systemError, TextView path) {
    switch (systemError) {
        case 0:
            return Cause::none;
        case ENOENT:
            // Linux reports ENOENT both for a missing file and for a missing folder on the way to
            // it, so the folder is checked separately. For "/a/b.txt", the cause is `badPath` if
            // "/a" is no folder.
            return folderIsMissing(path) ? Cause::badPath : Cause::fileNotFound;
        case ENOTDIR:
        case ENAMETOOLONG:
        case ELOOP:
            return Cause::badPath;
        // The limit of the process and that of the whole system give the same cause.
        case EMFILE:
        case ENFILE:
            return Cause::tooManyOpenFiles;
        case EACCES:
        case EPERM:
        case EROFS:
        case EISDIR:
        case ETXTBSY:
            return Cause::accessDenied;
        case EBADF:
            return Cause::invalidFile;
        // Seeking reports these for a position before the start of the file and for a pipe. EINVAL
        // from any other operation gets the same cause.
        case EINVAL:
        case ESPIPE:
            return Cause::badSeek;
        case EIO:
            return Cause::hardwareError;
        case EAGAIN:
            return Cause::sharingViolation;
        case ENOLCK:
            return Cause::lockViolation;
        // A user's quota and the largest allowed file size count as a full disk too.
        case ENOSPC:
        case EDQUOT:
        case EFBIG:
            return Cause::diskFull;
        default:
            return Cause::generic;
    }
}

CFileException::Cause CFileException::causeFromResult(HRESULT result) {
    constexpr HRESULT invalidDrive = makeResult(0x8007000F);
    constexpr HRESULT notReady = makeResult(0x80070015);
    switch (result) {
        case S_OK:
        // A success code, although it differs from S_OK.
        case STG_S_CONVERTED:
            return Cause::none;
        case STG_E_FILENOTFOUND:
            return Cause::fileNotFound;
        case STG_E_PATHNOTFOUND:
        case invalidDrive:
        case notReady:
            return Cause::badPath;
        case STG_E_TOOMANYOPENFILES:
            return Cause::tooManyOpenFiles;
        case STG_E_ACCESSDENIED:
        case STG_E_DISKISWRITEPROTECTED:
        case STG_E_INUSE:
            return Cause::accessDenied;
        case STG_E_INVALIDHANDLE:
        case STG_E_INVALIDPOINTER:
        case STG_E_INVALIDHEADER:
        case STG_E_INVALIDNAME:
            return Cause::invalidFile;
        case STG_E_SHAREVIOLATION:
        case STG_E_REVERTED:
        case STG_E_NOTCURRENT:  // somebody else has changed the file in the meantime
            return Cause::sharingViolation;
        case STG_E_LOCKVIOLATION:
            return Cause::lockViolation;
        case STG_E_MEDIUMFULL:
            return Cause::diskFull;
        case STG_E_FILEALREADYEXISTS:
            return Cause::fileExists;
        case STG_E_NOMOREFILES:
            return Cause::noMoreFiles;
        case STG_E_READFAULT:
            return Cause::hardwareError;
        // Success codes other than the two above also end here, so callers can't take `generic` as
        // proof of a failure.
        default:
            return Cause::generic;
    }
}

}  // namespace varnock
