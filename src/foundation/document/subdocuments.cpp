// The documents of a report's subreports. Each has its own storage inside that of its parent.
#include "foundation/document/document.h"

#include <algorithm>

#include "foundation/document/storage_open.h"
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "platform/documents/document_item.h"
#include "platform/text/numbered_name.h"

namespace varnock {

namespace {

// Transacted, so what a child writes stays pending until its storage is committed. Exclusive
// sharing is what compound files demand of a storage opened inside another one.
constexpr DWORD ownStorage = stgm::transacted | stgm::readWrite | stgm::shareExclusive;

}  // namespace

// The number is all that tells siblings apart, so two children with one number would share an
// element, and saving the second would replace the first. It must also stay the same between
// saving and loading, as `openOwnStorage` looks the element up by this name.
CString CZDoc::storageName() const {
    return numberedName(u"Subdocument ", number_);
}

CZDoc* CZDoc::findSubdocument(DWORD number) const noexcept {
    const auto found = std::ranges::find(subdocuments_, number, &CZDoc::number_);
    return found == subdocuments_.end() ? nullptr : *found;
}

CZDoc* CZDoc::createSubdocumentObject(DWORD number) {
    return new CZDoc(*this, number);
}

// Returns the child only if `afterNew` accepts it. An exception is reported here, while a plain
// refusal is not. In both cases the child is removed again and the result is null.
CZDoc* CZDoc::createSubdocument() {
    CZDoc* child = createSubdocumentObject(0);
    if (!child) return nullptr;
    bool accepted = false;
    const ErrorNumber error = guarded([&] {
        if (!rootStorage()) throw COleException(E_UNEXPECTED);
        CountedPtr<IStorage> created;
        // The child gets its storage before `afterNew` runs, so that call can already rely on it.
        // The create flag replaces a leftover element of the same name.
        COleException::throwIfFailed(
            rootStorage()->CreateStorage(child->storageName(), stgm::create | ownStorage, created.out()));
        child->setRootStorage(std::move(created));
        accepted = child->afterNew();
    });
    if (accepted) return child;
    if (error) reportError(error);
    removeSubdocument(child);
    return nullptr;
}

// With `sameAsLoad` the child writes to the storage it already has. Otherwise a new element is
// created in `parentStorage` and becomes the target first. `saving` stands outside the guarded
// block, so it lives until the save has ended, even if that fails.
ErrorNumber CZDoc::saveSubdocument(IStorage& parentStorage, bool sameAsLoad, bool remember, DWORD flags) {
    const SaveFlags saving(*this, sameAsLoad, remember);
    return guarded([&] {
        if (!sameAsLoad) {
            CountedPtr<IStorage> created;
            COleException::throwIfFailed(
                parentStorage.CreateStorage(storageName(), stgm::create | ownStorage, created.out()));
            writeTo(std::move(created));
        }
        saveToStorage(flags);
    });
}

// Saves the child as a new element of the parent's storage. `endSave` must run after success and
// failure alike, but access mode and path change only after success. The path is that of the root
// document, since a child has no file of its own.
ErrorNumber CZDoc::moveIntoParent() {
    if (!parent_ || !parent_->rootStorage()) return setError(errors::notSupported);
    const ErrorNumber error = saveSubdocument(*parent_->rootStorage(), false, true, 0);
    endSave(!error);
    if (error) return error;
    accessMode_ = parent_->accessMode_;
    SetPathName(root_->path());
    return errors::none;
}

// Stops at the first error, when earlier children have already been written. Children inherit this
// document's save flags, so a whole tree is saved in the same way.
ErrorNumber CZDoc::saveSubdocuments(DWORD flags) {
    for (CZDoc* child : subdocuments_) {
        if (ErrorNumber error = child->saveSubdocument(*rootStorage(), isSameAsLoad(), isRemember(), flags)) {
            return error;
        }
    }
    return errors::none;
}

ErrorNumber CZDoc::loadSubdocument(IStorage& parentStorage, bool discardSavedData) {
    return guarded([&] {
        // Keeps the day and time of the last change, which were read already.
        setModified(true, true);
        try {
            // A storage that is already open is kept, because it was opened exclusively and a
            // second opening would fail.
            if (!rootStorage()) openOwnStorage(parentStorage);
            loadContents(discardSavedData);
        } catch (...) {
            deleteContents();
            setRootStorage(nullptr);
            throw;
        }
        setModified(false, false);
    });
}

ErrorNumber CZDoc::loadSubdocuments(bool discardSavedData) {
    // Without children, nothing is logged and the root storage isn't touched, so it may be null
    // then.
    if (subdocuments_.empty()) return errors::none;
    DiagnosticsEvent(u"Loading subreport documents")
        .logInt(u"Number of subreports", std::ssize(subdocuments_));
    for (CZDoc* child : subdocuments_) {
        if (ErrorNumber error = child->loadSubdocument(*rootStorage(), discardSavedData)) return error;
    }
    return errors::none;
}

void CZDoc::openOwnStorage(IStorage& parentStorage) {
    CountedPtr<IStorage> opened;
    COleException::throwIfFailed(parentStorage.OpenStorage(storageName(), ownStorage, opened.out()));
    setRootStorage(std::move(opened));
}

// Gives up the parent's reference, which may destroy the child, so callers must not use it
// afterwards. The count is read after closing: 1 means that only this reference is left, while 2
// means that someone else holds the child, whose contents are then released early.
void CZDoc::endSubdocument(CZDoc& child) {
    std::erase(subdocuments_, &child);
    // Makes the root document the child's parent, because a host that holds the child keeps only the root
    // alive, not the previous parent.
    child.parent_ = root_;
    child.COleDocument::closeDocument();
    const bool heldByHost = child.referenceCount() > 1;
    if (heldByHost) child.releaseContents();
    child.internalRelease();
}

bool CZDoc::removeSubdocument(CZDoc* child) {
    if (std::ranges::find(subdocuments_, child) == subdocuments_.end()) return false;
    endSubdocument(*child);
    return true;
}

bool CZDoc::deleteSubdocument(CZDoc* child) {
    if (std::ranges::find(subdocuments_, child) == subdocuments_.end()) return false;
    // Taken now, because the child may be gone after `endSubdocument`. The element is destroyed
    // last, when the child has been closed.
    const CString name = child->storageName();
    endSubdocument(*child);
    if (rootStorage()) rootStorage()->DestroyElement(name);
    return true;
}

// Works from the innermost storages outwards, because a compound file's inner storages become
// unusable once the outer one is released.
void CZDoc::closeStorage() {
    for (CZDoc* child : subdocuments_) child->closeStorage();
    for (COleClientItem* item : items()) item->handsOffStorage();
    storageBeforeSave_.reset();
    setRootStorage(nullptr);
}

// Goes the opposite way to `closeStorage`: a child opens its storage inside its parent's, which
// must therefore be open first. Storages that are still open are kept, but their children and
// items are visited all the same.
void CZDoc::reopenStorage() {
    if (!rootStorage()) {
        if (parent_) {
            openOwnStorage(*parent_->rootStorage());
        } else {
            CountedPtr<IStorage> opened;
            const DWORD mode = stgm::transacted | stgm::readWrite | stgm::shareDenyWrite;
            if (failed(openStorageWithRetry(path(), mode, opened.out()))) {
                // Continues as read-only, because another program has locked the file against other writers.
                const DWORD reading = stgm::transacted | stgm::read | stgm::shareDenyNone;
                COleException::throwIfFailed(StgOpenStorage(path(), reading, opened.out()));
                accessMode_ = AccessMode::readOnly;
            }
            setRootStorage(std::move(opened));
        }
    }
    for (CZDoc* child : subdocuments_) child->reopenStorage();
    for (COleClientItem* item : items()) item->reopenStorage();
}

}  // namespace varnock
