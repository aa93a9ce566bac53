#include "platform/storage/commit_target.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

namespace varnock {

DiskTarget::DiskTarget(std::string path, CountedPtr<DiskBytes> held, const ShareMode& share,
                       bool deleteOnRelease)
    : path_(std::move(path)), share_(share), deleteOnRelease_(deleteOnRelease) {
    if (held) hold(std::move(held));
}

DiskTarget::Version DiskTarget::versionOf(const struct stat& status) noexcept {
    return {status.st_dev, status.st_ino, static_cast<std::uint64_t>(status.st_size), status.st_mtim.tv_sec,
            status.st_mtim.tv_nsec};
}

void DiskTarget::hold(CountedPtr<DiskBytes> file) {
    held_ = std::move(file);
    struct stat status;
    if (::fstat(held_->descriptor(), &status) == 0) version_ = versionOf(status);
}

HRESULT DiskTarget::makeFile(ReplacementFile& file) {
    if (!share_.writes) return storageResultFromErrno(file.createTemporary());
    const int error = file.create(path_);
    return error == ENOENT ? STG_E_PATHNOTFOUND : storageResultFromErrno(error);
}

HRESULT DiskTarget::accept(Workspace& state, DWORD flags) {
    CountedPtr<DiskBytes> others;
    struct stat named;
    if (::stat(path_.c_str(), &named) == 0 && !(versionOf(named) == version_)) {
        if (flags & commitOnlyIfCurrent) return STG_E_NOTCURRENT;
        // Whoever has opened the new file may forbid that it is replaced.
        if (!held_ || named.st_ino != version_.number || named.st_dev != version_.device) {
            const OpenedFile opened = openShared(path_, O_RDONLY | O_NONBLOCK, share_);
            if (opened.error != 0 && opened.error != ENOENT) return storageResultFromErrno(opened.error);
            if (opened.error == 0) others = new DiskBytes(opened.descriptor);
        }
    }
    const int descriptor = state.file().descriptor();
    if (const int error = holdShareMode(descriptor, share_)) return storageResultFromErrno(error);
    if (const int error = state.file().replaceTarget(held_ ? held_->descriptor() : -1)) {
        dropShareMode(descriptor);
        return storageResultFromErrno(error);
    }
    hold(&state.bytes());
    return S_OK;
}

void DiskTarget::close() noexcept {
    if (!held_) return;
    // Streams that were not released may keep the descriptor open. A forked child shares the locks, too.
    const bool isOwn = !process_.isInherited();
    if (isOwn) dropShareMode(held_->descriptor());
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
