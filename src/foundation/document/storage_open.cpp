/*
 * Opens and creates storages in files that other programs may be using. Opening first tries a copy
 * of a small file in memory, then the file itself, and repeats both after a pause while the file
 * is in use. A temporary copy gives a storage that can be changed without touching its source.
 */
#include "foundation/document/storage_open.h"

#include <fcntl.h>

#include <chrono>
#include <thread>

#include "foundation/errors/error_chain.h"
#include "foundation/files/path_text.h"
#include "platform/files/file.h"
#include "platform/files/native_path.h"
#include "platform/files/replacement_file.h"
#include "platform/files/share_locks.h"
#include "platform/storage/disk_bytes.h"

namespace varnock {

namespace {

constexpr int attempts = 10;
constexpr std::chrono::milliseconds pause{100};
constexpr std::uint32_t maxBytesInMemory = 1048576;

// Only these two results are worth another attempt at opening; others end the loop at once.
bool isInUse(HRESULT result) {
    return result == STG_E_ACCESSDENIED || result == STG_E_LOCKVIOLATION;
}

}  // namespace

HRESULT openStorageInMemory(TextView path, DWORD mode, IStorage** out) {
    // Changes to the copy in memory would never reach the file, so writing modes are refused and
    // the caller has to open the file itself.
    if (mode & (stgm::write | stgm::readWrite)) return STG_E_INVALIDFLAG;
    CountedPtr<ILockBytes> bytes;
    const ErrorNumber failure = guarded([&] {
        CFile file;
        if (file.open(path, CFile::modeRead | CFile::shareDenyNone) != CFileException::Cause::none) return;
        const std::uint32_t length = file.length();
        // A file of exactly 1048576 bytes is still accepted. Each early return leaves `bytes`
        // null, which becomes the error result below.
        if (length > maxBytesInMemory) return;
        std::vector<BYTE> content(length);
        if (file.read(content.data(), length) == length) bytes = createMemoryLockBytes(std::move(content));
    });
    if (failure || !bytes) return STG_E_INSUFFICIENTMEMORY;
    // Opens the storage as transacted, so that closing it doesn't write changes back to `bytes` for nothing.
    return StgOpenStorageOnILockBytes(bytes.get(), stgm::transacted | stgm::readWrite | stgm::shareExclusive,
                                      out);
}

HRESULT openStorageWithRetry(TextView path, DWORD mode, IStorage** out) {
    HRESULT result = S_OK;
    for (int attempt = 0; attempt < attempts; ++attempt) {
        // Its error is dropped, since a large file or a writing mode just means that the file must
        // be opened directly.
        if (succeeded(openStorageInMemory(path, mode, out))) return S_OK;
        result = StgOpenStorage(path, mode, out);
        if (!isInUse(result)) break;
        std::this_thread::sleep_for(pause);
    }
    return result;
}

HRESULT createStorageWithRetry(TextView path, DWORD mode, IStorage* own, IStorage** out) {
    for (int attempt = 1;; ++attempt) {
        const HRESULT result = StgCreateDocfile(path, mode, out, own);
        // Unlike opening, this doesn't retry when access is denied. The last attempt returns
        // without a pause, so ten attempts wait at most 9 * 100 ms.
        if (result != STG_E_LOCKVIOLATION || attempt == attempts) return result;
        std::this_thread::sleep_for(pause);
    }
}

HRESULT openTemporaryCopy(TextView path, IStorage** out) {
    const OpenedFile opened = openShared(nativePath(path), O_RDONLY, {});
    if (opened.error) return storageResultFromErrno(opened.error);
    const CountedPtr<DiskBytes> source(new DiskBytes(opened.descriptor));
    ReplacementFile made;
    if (const int failure = made.createTemporary()) return storageResultFromErrno(failure);
    const CountedPtr<DiskBytes> copy(new DiskBytes(made.takeDescriptor()));
    std::uint64_t size = 0;
    HRESULT result = source->GetSize(&size);
    if (succeeded(result)) result = copyBytes(*source, 0, *copy, 0, size);
    if (failed(result)) return result;
    // The storage is opened on the copy, so even committed changes leave the source as it was.
    return StgOpenStorageOnILockBytes(copy.get(), stgm::transacted | stgm::readWrite | stgm::shareExclusive,
                                      out);
}

// False for a null storage, and for one that reports no name, as it can't be matched with the
// path.
bool holdsForWriting(IStorage* storage, TextView path) {
    ElementInfo held;
    return storage && succeeded(storage->Stat(&held)) && held.mode & stgm::readWrite && !held.name.empty() &&
           compareFileNames(held.name, path);
}

}  // namespace varnock
