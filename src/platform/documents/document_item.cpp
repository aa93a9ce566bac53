#include "platform/documents/document_item.h"

#include "platform/documents/document.h"
#include "platform/documents/elements.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(COleClientItem, CObject)

namespace {

constexpr DWORD ownStorage = stgm::transacted | stgm::readWrite | stgm::shareExclusive;
// The published class of still pictures, which any program can show without another one's help.
constexpr CLSID pictureMetafile{0x00000319, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
constexpr CLSID pictureBitmap{0x00000316, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
constexpr CLSID pictureWindowsMetafile{0x00000315, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

}  // namespace

COleClientItem::COleClientItem(COleDocument* document) : document_(document) {
    if (!document_) return;
    number_ = document_->nextItemNumber();
    document_->items_.push_back(this);
}

COleClientItem::~COleClientItem() {
    if (document_) std::erase(document_->items_, this);
}

IStorage& COleClientItem::documentStorage() const {
    if (!document_ || !document_->rootStorage()) throw COleException(E_UNEXPECTED);
    return *document_->rootStorage();
}

CString COleClientItem::storageName() const {
    return numberedName(u"Embedding ", number_);
}

void COleClientItem::createStatic(ItemPicture picture) {
    handsOffStorage();
    stored_ = false;
    picture_ = std::move(picture);
    aspect_ = picture_.aspect;
    kind_ = ItemKind::picture;
    link_ = {};
    lastStatus_ = S_OK;
}

bool COleClientItem::updateLink() {
    lastStatus_ = kind_ == ItemKind::link ? REGDB_E_CLASSNOTREG : OLE_E_NOTRUNNING;
    return false;
}

void COleClientItem::saveItem() {
    const bool sameAsLoad = document_ && document_->isSameAsLoad();
    if (sameAsLoad && stored_) return;

    CountedPtr<IStorage> target;
    const DWORD mode = stgm::create | ownStorage;
    COleException::throwIfFailed(documentStorage().CreateStorage(storageName(), mode, target.out()));
    if (storage_) {
        COleException::throwIfFailed(storage_->CopyTo(target.get()));
    } else if (kind_ != ItemKind::picture) {
        throw COleException(E_UNEXPECTED);  // the object is in the storage that the document let go of
    } else {
        COleException::throwIfFailed(target->SetClass(picture_.metafile ? pictureMetafile : pictureBitmap));
        COleException::throwIfFailed(writeItemPicture(*target, picture_));
    }
    COleException::throwIfFailed(target->Commit(commitOnlyIfCurrent));
    writtenStorage_ = std::move(target);
    if (sameAsLoad) commitItem(true);
}

void COleClientItem::loadItem() {
    openStorage();
    ElementInfo info;
    COleException::throwIfFailed(storage_->Stat(&info));
    picture_ = readItemPicture(*storage_, aspect_);
    if (info.classId == pictureMetafile || info.classId == pictureBitmap ||
        info.classId == pictureWindowsMetafile) {
        kind_ = ItemKind::picture;
    } else {
        kind_ = readLinkSource(*storage_, link_) ? ItemKind::link : ItemKind::embedded;
    }
    stored_ = true;
}

void COleClientItem::reopenStorage() {
    if (!stored_) return;
    // A save that left the item out ended its place; a picture gets a new one when it is saved again.
    CountedPtr<IStorage> opened;
    const HRESULT result = documentStorage().OpenStorage(storageName(), ownStorage, opened.out());
    stored_ = result != STG_E_FILENOTFOUND;
    if (stored_) COleException::throwIfFailed(result);
    storage_ = std::move(opened);
}

void COleClientItem::openStorage() {
    CountedPtr<IStorage> opened;
    COleException::throwIfFailed(documentStorage().OpenStorage(storageName(), ownStorage, opened.out()));
    storage_ = std::move(opened);
}

void COleClientItem::handsOffStorage() noexcept {
    storage_.reset();
    writtenStorage_.reset();
}

void COleClientItem::commitItem(bool success) noexcept {
    if (success && writtenStorage_) {
        storage_ = std::move(writtenStorage_);
        stored_ = true;
    }
    writtenStorage_.reset();
}

void COleClientItem::destroyStorage() noexcept {
    handsOffStorage();
    if (document_ && document_->rootStorage()) document_->rootStorage()->DestroyElement(storageName());
}

void COleClientItem::setPlace(DWORD number, bool hasMoniker, DrawAspect aspect) noexcept {
    number_ = number;
    hasMoniker_ = hasMoniker;
    aspect_ = aspect;
    if (document_) document_->raiseNextItemNumber(number);
}

void COleClientItem::Serialize(CArchive& archive) {
    if (!archive.isLoading()) {
        archive.writeValue(number_);
        archive.writeValue(static_cast<WORD>(hasMoniker_));
        archive.writeValue(static_cast<DWORD>(aspect_));
        saveItem();
        return;
    }
    if (!document_ && archive.m_pDocument) {
        document_ = archive.m_pDocument;
        document_->items_.push_back(this);
    }
    const DWORD number = archive.readValue<DWORD>();
    const bool hasMoniker = archive.readValue<WORD>() != 0;
    setPlace(number, hasMoniker, static_cast<DrawAspect>(archive.readValue<DWORD>()));
    loadItem();
}

void COleClientItem::OnChange(ItemChange, DWORD) {}

}  // namespace varnock
