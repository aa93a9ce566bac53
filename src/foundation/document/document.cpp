#include "foundation/document/document.h"

#include <algorithm>

#include "foundation/automation/named_object.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/document/storage_open.h"
#include "foundation/settings/cipher_settings.h"
#include "platform/files/native_path.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZDoc, COleDocument)

namespace {

// The hint for a parent's views when a subdocument has changed.
constexpr DWORD subdocumentChanged = 3;

}  // namespace

OwnerDocument* ownerDocument(const CArchive& archive) {
    return objectCast<CZDoc>(archive.m_pDocument);
}

CZDoc::CZDoc() : sectionKey_(configuredCipherBlock(u"SectionKey")), root_(this) {
    stampModification();
}

CZDoc::CZDoc(CZDoc& parent, DWORD number)
    : sectionKey_(parent.sectionKey_),
      parent_(&parent),
      root_(parent.root_),
      number_(number ? number : parent.nextSubdocumentNumber_),
      accessMode_(parent.accessMode_) {
    format_.second = parent.format_.second;
    format_.third = parent.format_.third;
    COleDocument::SetPathName(parent.path());
    stampModification();
    parent.nextSubdocumentNumber_ = std::max(parent.nextSubdocumentNumber_, number_ + 1);
    parent.subdocuments_.push_back(this);
    internalAddRef();
}

CZDoc::~CZDoc() {
    CZDoc::deleteContents();
    if (parent_) std::erase(parent_->subdocuments_, this);
    setRootStorage(nullptr);
}

void CZDoc::deleteContents() {
    adoptions_.clear();
    clearOwnedObjects();
    while (!subdocuments_.empty()) endSubdocument(*subdocuments_.back());
    COleDocument::deleteContents();
}

void CZDoc::releaseContents() {
    deleteContents();
    summary_.reset();
    contentsReleased_ = true;
}

void CZDoc::clearOwnedObjects() {
    ownedObjects_.clear();
    ownedObjectsMark_ = -1;
}

void CZDoc::trimOwnedObjects() {
    while (std::ssize(ownedObjects_) > ownedObjectsMark_ + 1) ownedObjects_.pop_back();
}

bool CZDoc::setOptionWord(WORD word) {
    optionWord_ = word;
    return true;
}

void CZDoc::stampModification() {
    modificationDay_ = getTodayDayNumber();
    modificationTime_ = getNowSeconds();
}

void CZDoc::setModified(bool modified, bool keepStamp) {
    setModifiedFlag(modified);
    if (!modified) return;  // the parent may have changes of its own
    if (!keepStamp) stampModification();
    if (parent_) parent_->setModified(true, keepStamp);
}

void CZDoc::noteUnsavedChange() noexcept {
    setModifiedFlag(true);
    if (parent_) parent_->noteUnsavedChange();
}

bool CZDoc::anyModified() const noexcept {
    return isModified() || std::ranges::any_of(subdocuments_, &CZDoc::anyModified);
}

void CZDoc::notifyChange(CObject* sender, DWORD hint, CZChangeData* record) {
    if (notificationsSuppressed_) return;
    CZChangeData plain(0);
    if (!record) record = &plain;
    updateAllViews(sender, hint, record);
    if (!parent_) return;
    CZSubdocumentChangeData forwarded(hint, *record);
    parent_->updateAllViews(sender, subdocumentChanged, &forwarded);
}

void CZDoc::notifySubdocuments(CObject* sender, DWORD hint, CZChangeData* record) {
    for (CZDoc* child : subdocuments_) child->updateAllViews(sender, hint, record);
}

bool CZDoc::reportWarning(ErrorNumber number, WORD& flags) {
    if (errorSink_) {
        WORD added = 0;
        errorSink_->takeWarning(number, added);
        flags |= added;
    }
    const bool parentTook = parent_ && parent_->reportWarning(number, flags);
    return errorSink_ || parentTook;
}

bool CZDoc::reportError(ErrorNumber number) {
    if (errorSink_) errorSink_->takeError(number);
    const bool parentTook = parent_ && parent_->reportError(number);
    return errorSink_ || parentTook;
}

bool CZDoc::registerName(CZNamedObjectWithProxy& object) {
    return names_.enter(object.getName(), object);
}

void CZDoc::unregisterName(const CZNamedObjectWithProxy& object) {
    names_.remove(object.storedName(), object);
}

ULONG CZDoc::externalAddRef() {
    if (root_ != this) root_->externalAddRef();
    return COleDocument::externalAddRef();
}

ULONG CZDoc::externalRelease() {
    CZDoc* root = root_ == this ? nullptr : root_;
    const ULONG left = COleDocument::externalRelease();
    // Releases the root last, because a host's last reference deletes the whole report with this document.
    if (root) root->externalRelease();
    return left;
}

void CZDoc::loadContents(bool) {}

bool CZDoc::doSaveCopy(TextView, bool, DWORD) {
    return false;
}

bool CZDoc::askToSaveChanges() {
    return false;
}

bool CZDoc::afterNew() {
    return true;
}

void CZDoc::SetPathName(TextView given) {
    // Makes a relative path absolute now, because the host may change its current folder later.
    const CString path = wholePath(given);
    const bool isOther = path != this->path();
    COleDocument::SetPathName(path);
    if (!parent_) {
        if (isOther) fileAccess_ = {};
        noteFileAccess(path);
    }
    // Allows editing if the storage can write to this file, for instance after a read-only document was saved
    // under another name.
    if (holdsForWriting(rootStorage(), path)) accessMode_ = AccessMode::edit;
    for (CZDoc* child : subdocuments_) child->SetPathName(path);
}

}  // namespace varnock
