/*
 * Provides the functions that create and open root storages, on disk, in a temporary file or on an
 * `ILockBytes`. Each chooses a commit target and the form of the bytes that exist already, and
 * combines them in a `RootFile`. `openRoot` then reads the tree and makes the storage. Files are
 * opened through `openFile`, which turns system errors into storage results.
 */
#include "platform/storage/storage.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "platform/files/native_path.h"
#include "platform/storage/open_elements.h"

namespace varnock {

namespace {

// `file` is set only if `result` is a success.
struct Found {
    CountedPtr<DiskBytes> file;
    HRESULT result = S_OK;
};

// Opens a regular file, with a share mode if `share` is given and through `openLeased` otherwise.
Found openFile(const std::string& path, int flags, const ShareMode* share) {
    // Prevents waiting for the other end of a pipe.
    flags |= O_NONBLOCK;
    OpenedFile opened;
    if (share) {
        opened = openShared(path, flags, *share);
    } else if (opened.descriptor = openLeased(path, flags); opened.descriptor < 0) {
        opened.error = errno;
    }
    // Tells a missing file from a missing folder, because `createNamed` goes on only after
    // STG_E_FILENOTFOUND. A path without a folder part, such as "a.doc", counts as having one.
    if (opened.error == ENOENT) {
        std::error_code ignored;
        const std::filesystem::path folder = std::filesystem::path(path).parent_path();
        const bool folderExists = folder.empty() || std::filesystem::is_directory(folder, ignored);
        return {{}, folderExists ? STG_E_FILENOTFOUND : STG_E_PATHNOTFOUND};
    }
    if (opened.error != 0) return {{}, storageResultFromErrno(opened.error)};
    Found found{new DiskBytes(opened.descriptor), S_OK};
    struct stat status;
    // Refuses folders, pipes and devices, which can be opened but can't hold a storage.
    if (::fstat(opened.descriptor, &status) != 0 || !S_ISREG(status.st_mode)) return {{}, STG_E_ACCESSDENIED};
    return found;
}

ShareMode shareOf(DWORD mode) {
    ShareMode share = ShareMode::fromOpenMode(mode);
    share.reads = true;
    return share;
}

HRESULT openRoot(TextView name, DWORD mode, const CountedPtr<RootFile>& file, bool isNew, IStorage** out) {
    OpenElement root{.name = name, .mode = mode, .transaction = new Transaction(file), .bond = new Bond({})};
    if (const HRESULT result = file->readTree(&root.element); failed(result)) {
        // There is no root storage yet whose destructor would close the file.
        file->close();
        return result;
    }
    // A new storage counts as changed, so that its first commit writes a file even if nothing was
    // added.
    root.transaction->changed = isNew;
    *out = makeRootStorage(std::move(root)).detach();
    return S_OK;
}

HRESULT createTemporary(DWORD mode, IStorage** out) {
    const CountedPtr<RootFile> file(
        new RootFile(std::make_unique<TemporaryTarget>(), {}, RootFile::Form::none));
    // With `deleteOnRelease` the root skips its commit on release.
    return openRoot({}, mode | stgm::deleteOnRelease, file, true, out);
}

// Creates a storage at a path where a file may exist. Such a file is refused by default, replaced
// with `stgm::create`, or kept as the contents of the new storage with `stgm::convert`.
// `ownStorage` may be null; it matters only if it holds the file at this path.
HRESULT createNamed(TextView name, DWORD mode, IStorage* ownStorage, IStorage** out) {
    const std::string path = behindLinks(nativePath(name));
    const ShareMode share = shareOf(mode);
    CountedPtr<HeldFile> held = heldForWriting(ownStorage);
    const bool isOwn = held && held->isAt(path);
    Found found = openFile(path, O_RDWR, isOwn ? nullptr : &share);
    RootFile::Form form = RootFile::Form::none;
    if (succeeded(found.result)) {
        if (mode & stgm::convert) {
            const HRESULT signature = CompoundImage::checkSignature(*found.file);
            // S_FALSE means that the file is readable but no compound file, which is the only case
            // to convert. With `stgm::create` alone the form stays `none`, so the old bytes are
            // not read into the tree.
            if (signature != S_FALSE) return failed(signature) ? signature : STG_E_FILEALREADYEXISTS;
            form = RootFile::Form::plain;
        } else if (!(mode & stgm::create)) {
            return STG_E_FILEALREADYEXISTS;
        }
    } else if (found.result != STG_E_FILENOTFOUND) {
        return found.result;
    }
    if (!isOwn) held = found.file ? new HeldFile(path, found.file) : nullptr;
    // Drops the caller's open file if `path` is another name of it, such as a hard link: a commit must
    // replace that name, and not write into the file, which would change the caller's storage.
    if (isOwn && held->path() != path) held.reset();
    auto target = std::make_unique<DiskTarget>(path, held, share, mode & stgm::deleteOnRelease,
                                               !isOwn && form == RootFile::Form::none);
    const CountedPtr<RootFile> file(new RootFile(std::move(target), found.file, form));
    // Creates the workspace now, so that a folder in which no file can be created is reported here and not by
    // the first commit.
    Workspace* workspace = nullptr;
    if (const HRESULT result = file->workspace(&workspace); failed(result)) return result;
    const HRESULT result = openRoot(name, mode, file, true, out);
    // Reports the conversion only after the storage was opened, so that a failure is not hidden.
    return result == S_OK && form == RootFile::Form::plain ? STG_S_CONVERTED : result;
}

// Clears `out` before any work, so the caller finds null there after an early failure.
template <class Operation>
HRESULT opening(IStorage** out, Operation operation) {
    if (!out) return STG_E_INVALIDPOINTER;
    *out = nullptr;
    return guardedStorage(operation);
}

}  // namespace

// Returns S_FALSE for a readable file without the signature. That is no failure code, so callers
// must compare with S_OK.
HRESULT StgIsStorageFile(TextView path) {
    return guardedStorage([&] {
        const Found found = openFile(nativePath(path), O_RDONLY, nullptr);
        if (failed(found.result)) return found.result;
        return CompoundImage::checkSignature(*found.file);
    });
}

HRESULT StgCreateDocfile(TextView path, DWORD mode, IStorage** out, IStorage* own) {
    return opening(
        out, [&] { return path.empty() ? createTemporary(mode, out) : createNamed(path, mode, own, out); });
}

HRESULT StgOpenStorage(TextView name, DWORD mode, IStorage** out) {
    return opening(out, [&] {
        const std::string path = behindLinks(nativePath(name));
        const ShareMode share = shareOf(mode);
        const Found found = openFile(path, share.writes ? O_RDWR : O_RDONLY, &share);
        if (failed(found.result)) return found.result;
        auto target = std::make_unique<DiskTarget>(path, new HeldFile(path, found.file), share,
                                                   mode & stgm::deleteOnRelease, false);
        const CountedPtr<RootFile> file(
            new RootFile(std::move(target), found.file, RootFile::Form::compound));
        // Passes false for `isNew`, so a storage that is opened and released without changes
        // writes nothing.
        return openRoot(name, mode, file, false, out);
    });
}

// The bytes serve only as the target here. What they contain is not read, and a commit replaces
// it.
HRESULT StgCreateDocfileOnILockBytes(ILockBytes* bytes, DWORD mode, IStorage** out) {
    return opening(out, [&] {
        if (!bytes) return STG_E_INVALIDPOINTER;
        auto target = std::make_unique<BytesTarget>(bytes);
        return openRoot({}, mode, new RootFile(std::move(target), {}, RootFile::Form::none), true, out);
    });
}

HRESULT StgOpenStorageOnILockBytes(ILockBytes* bytes, DWORD mode, IStorage** out) {
    return opening(out, [&] {
        if (!bytes) return STG_E_INVALIDPOINTER;
        auto target = std::make_unique<BytesTarget>(bytes);
        // The same bytes are both the source of the tree and the target of commits.
        return openRoot({}, mode, new RootFile(std::move(target), bytes, RootFile::Form::compound), false,
                        out);
    });
}

}  // namespace varnock
