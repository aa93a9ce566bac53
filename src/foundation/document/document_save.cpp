// How a document's contents reach a file. A file that is saved again is replaced by a new one in one step.
#include "foundation/document/document.h"
#include "foundation/document/document_messages.h"
#include "foundation/document/storage_open.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/disk_file.h"
#include "foundation/files/file_replace.h"
#include "foundation/files/path_text.h"
#include "foundation/text/message_box.h"
#include "foundation/text/message_texts.h"
#include "platform/files/native_path.h"
#include "platform/files/overwrite_file.h"

namespace varnock {

namespace {

constexpr DWORD newStorage = stgm::create | stgm::transacted | stgm::readWrite;

bool isKeptFromWriters(TextView path) {
    CFile file;
    return file.open(path, CFile::modeReadWrite | CFile::shareDenyNone) ==
           CFileException::Cause::sharingViolation;
}

}  // namespace

bool CZDoc::isOwnFile(TextView ownPath) const {
    return !ownPath.empty() && !path().empty() && compareFileNames(ownPath, path());
}

void CZDoc::writeTo(CountedPtr<IStorage> storage) {
    storageBeforeSave_ = detachRootStorage();
    setRootStorage(std::move(storage));
}

void CZDoc::writeToNewFile(TextView path, DWORD shareMode) {
    CountedPtr<IStorage> created;
    COleException::throwIfFailed(StgCreateDocfile(path, newStorage | shareMode, created.out()));
    writeTo(std::move(created));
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
    const ErrorNumber error = saveToPath(path, flags);
    if (error) reportError(error);
    return !error;
}

ErrorNumber CZDoc::saveDocumentCopy(TextView path, DWORD flags) {
    const bool own = isOwnFile(path);
    const SaveFlags saving(*this, true, own);
    return guarded([&] { return doSaveCopy(path, own, flags) ? errors::none : errors::sharingViolation; });
}

ErrorNumber CZDoc::saveToPath(TextView path, DWORD flags) {
    const bool remember = isRemember();
    const SaveFlags saving(*this, path.empty(), remember);
    return guarded([&] {
        try {
            if (!path.empty()) writeToNewFile(path, stgm::shareDenyWrite);
            saveToStorage(flags);
        } catch (...) {
            endSave(false);
            if (!path.empty()) reportCurrentException(path, true, messages::failedToSave);
            throw;
        }
        // Without a path the storage's owner decides what becomes of it.
        if (path.empty()) return settleAdoptions(true);
        endSave(remember);
    });
}

bool CZDoc::saveInPlace(DWORD flags) {
    if (isReadOnlyAccess(accessMode_)) {
        reportLoadSaveFailure(path(), COleException(STG_E_LOCKVIOLATION), true, messages::failedToSave);
        return false;
    }
    const CString target = textFromNative(behindLinks(nativePath(path())));
    const CString written = writeBeside(target, flags);
    if (written.empty()) return false;

    // From here on there is a whole new file, under whatever name, and the document goes on with it.
    CountedPtr<IStorage> old = *storageBeforeSave_;
    endSave(true);
    closeStorage();
    const bool replaced = putInPlace(written, target, std::move(old));
    if (!replaced) {
        SetPathName(written, true);
        messageBoxFromIds(messages::saveFailedCaption, messages::savedElsewhere, messageBoxStyle::exclamation,
                          {target, written});
    }
    const ErrorNumber error = guarded([&] {
        try {
            reopenStorage();
        } catch (...) {
            reportCurrentException(path(), true, messages::failedToSave);
            throw;
        }
    });
    if (error) reportError(error);
    if (!replaced) {
        // Hosts see no message box, and must learn where the only copy of their changes is.
        CString whereSaved;
        loadFormattedMessage(whereSaved, messages::savedElsewhere, target, written);
        reportError(setError(errors::accessDenied, 0, whereSaved));
    }
    return replaced;
}

CString CZDoc::writeBeside(TextView target, DWORD flags) {
    CZFile beside;
    if (beside.createTempFile(target, CFile::modeReadWrite | CFile::shareExclusive)) return {};
    const CString name = beside.name();
    // Only its name is wanted: the new file takes it when it is complete, so a killed save leaves nothing.
    const ErrorNumber notClosed = beside.close();
    if (safeRemoveFile(name) || notClosed) return {};

    const SaveFlags saving(*this, false, true);
    const ErrorNumber error = guarded([&] {
        try {
            writeToNewFile(name, stgm::shareExclusive);
            saveToStorage(flags);
        } catch (...) {
            endSave(false);
            safeRemoveFile(name).ignore();
            reportCurrentException(target, true, messages::failedToSave);
            throw;
        }
    });
    return error ? CString() : name;
}

// A file that is gone has those that it had last.
void CZDoc::noteFileAccess(TextView path) {
    if (!path.empty() && fileExists(path)) fileAccess_.checkInputFile(path).ignore();
}

bool CZDoc::putInPlace(TextView written, TextView target, CountedPtr<IStorage> old) {
    // The document may stand on a copy while somebody else works on the report itself.
    if (!holdsForWriting(old.get(), target) && isKeptFromWriters(target)) return false;
    noteFileAccess(target);
    if (!fileAccess_.isKnown()) {
        // The report gets the rights that any new file has there.
        CFile ordinary;
        ordinary.open(
            target, CFile::modeCreate | CFile::modeNoTruncate | CFile::modeReadWrite | CFile::shareDenyNone);
        noteFileAccess(target);
    }
    if (!safeRenameFile(written, target)) {
        fileAccess_.checkOutputFile(target).ignore();
        return true;
    }

    // The folder lets no file be replaced; the report itself may still be writable, once nobody reads it.
    old.reset();
    if (!overwriteFile(written, target)) return false;
    safeRemoveFile(written).ignore();
    return true;
}

}  // namespace varnock
