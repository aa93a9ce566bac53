// Saves a document's contents to a file: writes a new file, which then replaces the old one in one step.
#include "foundation/document/document.h"
#include "foundation/document/document_messages.h"
#include "foundation/document/storage_open.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/disk_file.h"
#include "foundation/files/named_files.h"
#include "foundation/files/path_text.h"
#include "foundation/files/stream_file.h"
#include "foundation/text/message_box.h"
#include "foundation/text/message_texts.h"

namespace varnock {

namespace {

constexpr DWORD newStorage = stgm::create | stgm::transacted | stgm::readWrite | stgm::shareDenyWrite;

// Whether the failure means that nothing can be written at the path, whatever the document contains.
bool isRefusal(const COleException& failure) {
    switch (failure.status) {
        case STG_E_ACCESSDENIED:
        case STG_E_LOCKVIOLATION:
        case STG_E_SHAREVIOLATION:
        case STG_E_NOTCURRENT:
        case STG_E_PATHNOTFOUND:
        case STG_E_DISKISWRITEPROTECTED:
            return true;
        default:
            return false;
    }
}

}  // namespace

bool CZDoc::isOwnFile(TextView ownPath) const {
    return !ownPath.empty() && !path().empty() && compareFileNames(ownPath, path());
}

void CZDoc::writeTo(CountedPtr<IStorage> storage) {
    storageBeforeSave_ = detachRootStorage();
    setRootStorage(std::move(storage));
}

void CZDoc::endSave(bool kept) {
    leaveSavedStorage(kept);
    settleAdoptions(kept);
}

void CZDoc::settleAdoptions(bool kept) {
    for (CZDoc* child : subdocuments_) child->settleAdoptions(kept);
    for (const auto& adopt : std::exchange(adoptions_, {})) {
        if (kept) adopt();
    }
}

void CZDoc::leaveSavedStorage(bool kept) {
    for (CZDoc* child : subdocuments_) child->leaveSavedStorage(kept);
    commitItems(kept);
    if (storageBeforeSave_ && !kept) setRootStorage(std::move(*storageBeforeSave_));
    storageBeforeSave_.reset();
    if (kept) setModified(false, false);
}

bool CZDoc::saveDocument(TextView path, DWORD flags) {
    clearCurrentError();
    settleAdoptions(false);
    if (summary_) summary_->prepareSave();
    if (isOwnFile(path)) return saveInPlace(flags);
    const bool isKept = isRemember();
    const ErrorNumber error = guarded([&] {
        try {
            if (path.empty())
                saveToOwnStorage(flags);
            else
                writeFile(path, isKept, flags);
        } catch (...) {
            if (!path.empty()) reportCurrentException(path, true, messages::failedToSave);
            throw;
        }
    });
    if (error) reportError(error);
    return !error;
}

ErrorNumber CZDoc::saveDocumentCopy(TextView path, DWORD flags) {
    const bool own = isOwnFile(path);
    const SaveFlags saving(*this, true, own);
    return guarded([&] { return doSaveCopy(path, own, flags) ? errors::none : errors::sharingViolation; });
}

// Writes to the storage that a container or the parent document gave, and leaves it to them whether to keep
// the result.
void CZDoc::saveToOwnStorage(DWORD flags) {
    const SaveFlags saving(*this, true, isRemember());
    try {
        saveToStorage(flags);
    } catch (...) {
        endSave(false);
        throw;
    }
    settleAdoptions(true);
}

void CZDoc::writeFile(TextView path, bool isKept, DWORD flags) {
    const SaveFlags saving(*this, false, isKept);
    try {
        CountedPtr<IStorage> created;
        COleException::throwIfFailed(createStorageWithRetry(path, newStorage, rootStorage(), created.out()));
        writeTo(std::move(created));
        saveToStorage(flags);
    } catch (...) {
        endSave(false);
        throw;
    }
    endSave(isKept);
    if (!isKept) return;
    // Lets everything that used the old storage use the new one. `saved` keeps the new storage open until
    // then, so that no other program can lock the file.
    const CountedPtr<IStorage> saved = rootStorage();
    closeStorage();
    setRootStorage(saved);
    reopenStorage();
}

bool CZDoc::saveInPlace(DWORD flags) {
    if (isReadOnlyAccess(accessMode_)) {
        reportLoadSaveFailure(path(), COleException(STG_E_LOCKVIOLATION), true, messages::failedToSave);
        return false;
    }
    noteFileAccess(path());
    const bool isRemoved = !fileExists(path());
    ErrorNumber refusal;
    const ErrorNumber error = guarded([&] {
        try {
            writeFile(path(), true, flags);
        } catch (const COleException& failure) {
            if (isRefusal(failure)) refusal = storageErrorToCode(failure.status);
            if (!refusal) reportCurrentException(path(), true, messages::failedToSave);
            throw;
        } catch (...) {
            reportCurrentException(path(), true, messages::failedToSave);
            throw;
        }
    });
    if (refusal) saveElsewhere(flags, refusal);
    if (!error && isRemoved) fileAccess_.checkOutputFile(path()).ignore();
    return !error;
}

void CZDoc::saveElsewhere(DWORD flags, ErrorNumber refusal) {
    const CString refused = path();
    CZFile place;
    if (place.createTempFile(refused, CFile::modeReadWrite | CFile::shareExclusive)) return;
    const CString written = place.name();
    place.abort();
    const ErrorNumber error = guarded([&] {
        try {
            writeFile(written, true, flags);
        } catch (...) {
            safeRemoveFile(written).ignore();
            reportCurrentException(refused, true, messages::failedToSave);
            throw;
        }
    });
    if (error) return;
    SetPathName(written);
    messageBoxFromIds(messages::saveFailedCaption, messages::savedElsewhere, messageBoxStyle::exclamation,
                      {refused, written});
    // Reports the path of the new file as an error, too, because hosts don't see the message box.
    CString whereSaved;
    loadFormattedMessage(whereSaved, messages::savedElsewhere, refused, written);
    reportError(setError(refusal, 0, whereSaved));
}

// Stores the access rights of the file. If the file no longer exists, keeps those stored before.
void CZDoc::noteFileAccess(TextView path) {
    if (!path.empty() && fileExists(path)) fileAccess_.checkInputFile(path).ignore();
}

}  // namespace varnock
