// Opens documents from a file, or from a storage that a container gives.
#include <thread>

#include "foundation/document/document.h"
#include "foundation/document/document_messages.h"
#include "foundation/document/storage_open.h"
#include "foundation/errors/error_chain.h"
#include "platform/storage/read_failures.h"

namespace varnock {

namespace {

constexpr DWORD forEditing = stgm::transacted | stgm::readWrite | stgm::shareDenyWrite;
constexpr DWORD besideWriters = stgm::transacted | stgm::read | stgm::shareDenyNone;
constexpr DWORD withoutWriters = stgm::transacted | stgm::read | stgm::shareDenyWrite;

CountedPtr<IStorage> openWithoutWriters(TextView path) {
    constexpr int rounds = 10;
    CountedPtr<IStorage> storage;
    HRESULT result = S_OK;
    for (int round = 0; round < rounds; ++round) {
        result = openStorageWithRetry(path, withoutWriters, storage.out());
        if (result != STG_E_ACCESSDENIED && result != STG_E_LOCKVIOLATION) break;
        std::this_thread::yield();
    }
    COleException::throwIfFailed(result);
    return storage;
}

// Loads the contents. Also fails if a part couldn't be read for a passing reason, such as too little memory.
// Otherwise the part would seem to be missing, and a save would lose it.
void loadWhole(CZDoc& document, bool discardSavedData) {
    const auto check = [&] { COleException::throwIfFailed(takeReadFailure(document.rootStorage())); };
    takeReadFailure(document.rootStorage());
    try {
        document.loadContents(discardSavedData);
    } catch (...) {
        check();
        throw;
    }
    check();
}

}  // namespace

CountedPtr<IStorage> CZDoc::openRootStorage(TextView path, bool useTemporaryCopy) {
    CountedPtr<IStorage> storage;
    if (StgIsStorageFile(path) == S_FALSE) {
        const bool mayConvert = accessMode_ == AccessMode::edit;
        // Allows editing even if this function fails: the caller may then read the file as an older report
        // into a temporary storage, which can be edited like a temporary copy.
        if (useTemporaryCopy) accessMode_ = AccessMode::edit;
        if (!mayConvert) throw COleException(STG_E_ACCESSDENIED);
        const HRESULT result = StgCreateDocfile(path, stgm::convert | forEditing, storage.out());
        if (failed(result)) accessMode_ = AccessMode::readOnly;
        COleException::throwIfFailed(result);
        return storage;
    }
    if (accessMode_ == AccessMode::edit) {
        if (succeeded(StgOpenStorage(path, forEditing, storage.out()))) return storage;
        COleException::throwIfFailed(StgOpenStorage(path, besideWriters, storage.out()));
        accessMode_ = AccessMode::readOnly;
        return storage;
    }
    if (useTemporaryCopy) {
        const HRESULT result = openTemporaryCopy(path, storage.out());
        if (succeeded(result)) {
            accessMode_ = AccessMode::edit;
            return storage;
        }
        if (accessMode_ == AccessMode::readWhenFree) throw COleException(result);
    }
    if (accessMode_ == AccessMode::readWhenFree) return openWithoutWriters(path);
    COleException::throwIfFailed(openStorageWithRetry(path, besideWriters, storage.out()));
    return storage;
}

ErrorNumber CZDoc::openDocument(TextView path, AccessMode mode, bool useTemporaryCopy) {
    accessMode_ = mode;
    linksUpdated_ = false;
    // Clears earlier errors, which could otherwise be taken for the cause of a failure below.
    clearCurrentError();
    return guarded([&] {
        try {
            summary_ = std::make_unique<CZSummaryInfo>();
            if (!path.empty()) {
                deleteContents();
                setRootStorage(nullptr);
                SetPathName(path);
            }
            setModified(true, false);
            if (!rootStorage()) setRootStorage(openRootStorage(path, useTemporaryCopy));
            loadWhole(*this, mode == AccessMode::withoutSavedData);
            setModified(false, false);
        } catch (...) {
            deleteContents();
            // Keeps a storage that a container gave, because another reader may know the format of its
            // contents.
            if (!path.empty()) {
                setRootStorage(nullptr);
                // Clears the path, so that a later save can't replace the file that couldn't be read.
                SetPathName({});
                reportCurrentException(path, false, messages::failedToOpen);
            }
            throw;
        }
    });
}

ErrorNumber CZDoc::openReport(TextView path, AccessMode mode, bool useTemporaryCopy) {
    if (ErrorNumber error = openDocument(path, mode, useTemporaryCopy)) return error;
    if (!path.empty()) SetPathName(path);
    updateLinksOnce();
    return errors::none;
}

}  // namespace varnock
