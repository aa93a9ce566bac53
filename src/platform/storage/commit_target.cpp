#include "platform/storage/commit_target.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

namespace varnock {

bool HeldFile::isAt(const std::string& path) const noexcept {
    struct stat own, named;
    return ::fstat(descriptor(), &own) == 0 && ::stat(path.c_str(), &named) == 0 &&
           own.st_ino == named.st_ino && own.st_dev == named.st_dev;
}

DiskTarget::DiskTarget(std::string path, CountedPtr<HeldFile> held, const ShareMode& share,
                       bool deleteOnRelease, bool isAnew)
    : path_(std::move(path)), held_(std::move(held)), share_(share), deleteOnRelease_(deleteOnRelease) {
    if (!isAnew) version_ = presentVersion();
}

DiskTarget::Version DiskTarget::versionOf(const struct stat& status) noexcept {
    return {status.st_dev, status.st_ino, static_cast<std::uint64_t>(status.st_size), status.st_mtim.tv_sec,
            status.st_mtim.tv_nsec};
}

// Returns the version of the open file, or of the one at `path_` if none is open.
DiskTarget::Version DiskTarget::presentVersion() const noexcept {
    struct stat status;
    const int failure = held_ ? ::fstat(held_->descriptor(), &status) : ::stat(path_.c_str(), &status);
    return failure ? Version() : versionOf(status);
}

HRESULT DiskTarget::makeFile(ReplacementFile& file) {
    if (!share_.writes) return storageResultFromErrno(file.createTemporary());
    const int error = file.create(path_);
    return error == ENOENT ? STG_E_PATHNOTFOUND : storageResultFromErrno(error);
}

HRESULT DiskTarget::accept(Workspace& state, DWORD flags) {
    CountedPtr<HeldFile> present = held_;
    struct stat named;
    if (::stat(path_.c_str(), &named) == 0 && !(versionOf(named) == version_)) {
        // Refuses to overwrite changes by others if the caller wants that. A new storage has no version, and
        // replaces whatever is at its path.
        if (flags & commitOnlyIfCurrent && !(version_ == Version())) return STG_E_NOTCURRENT;
        // Opens the file that is now at the path. This fails if somebody else, such as another storage, has
        // opened it and forbids writing.
        if (!held_ || !held_->isAt(path_)) {
            const OpenedFile opened = openInTurn(path_, O_RDWR | O_NONBLOCK, share_);
            if (opened.error != 0 && opened.error != ENOENT) return storageResultFromErrno(opened.error);
            if (opened.error == 0) present = new HeldFile(path_, new DiskBytes(opened.descriptor));
        }
    }
    const int descriptor = state.file().descriptor();
    if (const int error = holdShareMode(descriptor, share_)) return storageResultFromErrno(error);
    const int former = present ? present->descriptor() : -1;
    if (const int error = state.file().replaceTarget(ReplacementFile::Safety::ofContent, former)) {
        dropShareMode(descriptor);
        return storageResultFromErrno(error);
    }
    // Keeps the file open that is now at the path: the new one, or the old one if the new bytes were copied
    // into it.
    held_ = state.file().isInPlace() ? new HeldFile(path_, &state.bytes()) : present;
    version_ = presentVersion();
    return S_OK;
}

void DiskTarget::close() noexcept {
    if (!held_) return;
    const bool isOwn = !held_->isInherited();
    held_.reset();
    if (isOwn && deleteOnRelease_) ::unlink(path_.c_str());
}

HRESULT BytesTarget::makeFile(ReplacementFile& file) {
    return storageResultFromErrno(file.createTemporary());
}

HRESULT BytesTarget::accept(Workspace& state, DWORD) {
    std::uint64_t size = 0;
    HRESULT result = state.bytes().GetSize(&size);
    if (succeeded(result)) result = bytes_->SetSize(size);
    if (succeeded(result)) result = copyBytes(state.bytes(), 0, *bytes_, 0, size);
    if (succeeded(result)) result = bytes_->Flush();
    return result;
}

HRESULT TemporaryTarget::makeFile(ReplacementFile& file) {
    return storageResultFromErrno(file.createTemporary());
}

}  // namespace varnock
