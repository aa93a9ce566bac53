#include "foundation/document/storage_open.h"

#include <chrono>
#include <thread>

#include "foundation/buffers/file_buffer.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/disk_file.h"
#include "foundation/files/path_text.h"

namespace varnock {

namespace {

constexpr int attempts = 10;
constexpr std::chrono::milliseconds pause{100};
constexpr std::uint32_t largestInMemory = 1048576;

bool isInUse(HRESULT result) {
    return result == STG_E_ACCESSDENIED || result == STG_E_LOCKVIOLATION;
}

}  // namespace

HRESULT openStorageInMemory(TextView path, DWORD mode, IStorage** out) {
    if (mode & (stgm::write | stgm::readWrite)) return STG_E_INVALIDFLAG;
    CountedPtr<ILockBytes> bytes;
    const ErrorNumber failure = guarded([&] {
        CFile file;
        if (file.open(path, CFile::modeRead | CFile::shareDenyNone) != CFileException::Cause::none) return;
        const std::uint32_t length = file.length();
        if (length > largestInMemory) return;
        std::vector<BYTE> content(length);
        if (file.read(content.data(), length) == length) bytes = createMemoryLockBytes(std::move(content));
    });
    if (failure || !bytes) return STG_E_INSUFFICIENTMEMORY;
    return StgOpenStorageOnILockBytes(bytes.get(), stgm::readWrite | stgm::shareExclusive, out);
}

HRESULT openStorageWithRetry(TextView path, DWORD mode, IStorage** out) {
    HRESULT result = S_OK;
    for (int attempt = 0; attempt < attempts; ++attempt) {
        if (succeeded(openStorageInMemory(path, mode, out))) return S_OK;
        result = StgOpenStorage(path, mode, out);
        if (!isInUse(result)) break;
        std::this_thread::sleep_for(pause);
    }
    return result;
}

HRESULT openTemporaryCopy(TextView path, IStorage** out, CString& copyPath) {
    CZFile source;
    CZFile copy;
    if (source.open(path, CFile::modeRead | CFile::shareDenyNone)) return E_FAIL;
    if (copy.createTempFile({}, CFile::modeReadWrite | CFile::shareExclusive)) return E_FAIL;
    copyPath = copy.name();

    CZFileBuffer reader(&source);
    CZFileBuffer writer(&copy);
    if (reader.copyTo(writer, source.getLength()) || writer.flush() || copy.close()) return E_FAIL;
    return StgOpenStorage(copyPath, stgm::readWrite | stgm::shareExclusive, out);
}

bool holdsForWriting(IStorage* storage, TextView path) {
    ElementInfo held;
    return storage && succeeded(storage->Stat(&held)) && held.mode & stgm::readWrite && !held.name.empty() &&
           compareFileNames(held.name, path);
}

}  // namespace varnock
