// Saving and loading items in their document's storage.
#include "platform/documents/document_item.h"

#include "platform/documents/document.h"
#include "platform/documents/running_object.h"
#include "platform/text/numbered_name.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(COleClientItem, CObject)

namespace {

// Transacted, so that changes reach the parent storage only with `Commit` and can be dropped with
// `Revert`. Exclusive, so an item must let go of its storage before the same one is opened again.
constexpr DWORD ownStorage = stgm::transacted | stgm::readWrite | stgm::shareExclusive;

// Returns the published class id that begins with `number`. Links and still pictures have such ids.
constexpr CLSID publishedClass(DWORD number) {
    // For example, 0x00000300 gives {00000300-0000-0000-C000-000000000046}.
    return {number, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
}
constexpr CLSID linkClass = publishedClass(0x00000300);
constexpr CLSID pictureMetafile = publishedClass(0x00000319);
constexpr CLSID pictureBitmap = publishedClass(0x00000316);
constexpr CLSID pictureWindowsMetafile = publishedClass(0x00000315);

}  // namespace

COleClientItem::COleClientItem(COleDocument* document) : document_(document) {
    if (!document_) return;
    number_ = document_->nextItemNumber();
    document_->items_.push_back(this);
}

COleClientItem::~COleClientItem() {
    // The running object refers to this item, so it goes first, while the item's other members
    // still exist.
    running_.reset();
    if (document_) std::erase(document_->items_, this);
}

IStorage& COleClientItem::documentStorage() const {
    if (!document_ || !document_->rootStorage()) throw COleException(E_UNEXPECTED);
    return *document_->rootStorage();
}

CString COleClientItem::storageName() const {
    return numberedName(u"Embedding ", number_);
}

CountedPtr<IStorage> COleClientItem::createStorage() const {
    CountedPtr<IStorage> created;
    // With `create`, an existing storage of the same name is replaced.
    const DWORD mode = stgm::create | ownStorage;
    COleException::throwIfFailed(documentStorage().CreateStorage(storageName(), mode, created.out()));
    return created;
}

void COleClientItem::createStatic(ItemPicture picture) {
    running_.reset();
    handsOffStorage();
    // The next save thereby makes a new storage instead of writing into that of the former object.
    stored_ = false;
    changed_ = false;
    picture_ = std::move(picture);
    aspect_ = picture_.aspect;
    kind_ = ItemKind::picture;
    link_ = {};
    lastStatus_ = S_OK;
}

void COleClientItem::saveItem() {
    const bool sameAsLoad = document_ && document_->isSameAsLoad();
    // The item writes into its existing storage only when the document is saved where it was
    // loaded and the item already has a place there. A new item, or a save to another file, gets a
    // storage from `createStorage`. Only the first case may skip an unmodified item, as any other
    // target would lack it.
    const bool isOwnStorage = sameAsLoad && stored_;
    if (isOwnStorage && !isModified()) return;
    if (isOwnStorage && !storage_) throw COleException(E_UNEXPECTED);
    writeObject(isOwnStorage ? storage_ : createStorage(), isOwnStorage);
    // In a save to another storage, the written one stays pending until the document calls
    // `commitItems`, because only then is it known whether the save succeeded.
    if (sameAsLoad) commitItem(true);
}

void COleClientItem::writeObject(CountedPtr<IStorage> target, bool isOwnStorage) {
    // Set before anything can fail, because `commitItem` does nothing without it and the object
    // wouldn't learn that the save has ended.
    writtenStorage_ = target;
    try {
        if (runsInStorage()) {
            COleException::throwIfFailed((*running_)->Save(target.get(), isOwnStorage));
            // Comes after the object's own data and before `writeMarks`, so that the picture in
            // the storage matches the saved state.
            refreshPicture();
        } else if (!storage_ && kind_ != ItemKind::picture && kind_ != ItemKind::link) {
            throw COleException(E_UNEXPECTED);  // the document has released the object's storage
        } else if (storage_ && !isOwnStorage) {
            // Without a running embedded object, the old storage is copied whole, which also keeps
            // data that this class doesn't know. If the target is the item's own storage, there is
            // nothing to copy.
            COleException::throwIfFailed(storage_->CopyTo(target.get()));
        }
        // An unchanged copy already contains the marks. They are written if there was no storage
        // to copy, if the item has changed, or if the object has just saved itself.
        if (!storage_ || changed_ || runsInStorage()) writeMarks(*target);
        COleException::throwIfFailed(target->Commit(commitOnlyIfCurrent));
    } catch (...) {
        // Drops what was written since the last commit, then ends the save for the object before
        // the caller sees the exception.
        target->Revert();
        commitItem(false);
        throw;
    }
}

void COleClientItem::writeMarks(IStorage& target) const {
    CLSID id = classId_;
    if (kind_ == ItemKind::link) id = linkClass;
    // `loadItem` recognizes a still picture by this class id, whereas it recognizes a link by its
    // stored source.
    if (kind_ == ItemKind::picture) id = picture_.metafile ? pictureMetafile : pictureBitmap;
    COleException::throwIfFailed(target.SetClass(id));
    if (kind_ == ItemKind::link) COleException::throwIfFailed(writeLinkSource(target, link_));
    if (picture_ || kind_ == ItemKind::picture)
        COleException::throwIfFailed(writeItemPicture(target, picture_));
}

void COleClientItem::loadItem() {
    running_.reset();
    handsOffStorage();
    openStorage();
    ElementInfo info;
    COleException::throwIfFailed(storage_->Stat(&info));
    // Uses `aspect_`, which `setPlace` must have set before.
    picture_ = readItemPicture(*storage_, aspect_);
    classId_ = info.classId;
    if (info.classId == pictureMetafile || info.classId == pictureBitmap ||
        info.classId == pictureWindowsMetafile) {
        kind_ = ItemKind::picture;
        if (!picture_) picture_ = readStillPicture(*storage_, aspect_);
    } else {
        kind_ = readLinkSource(*storage_, link_) ? ItemKind::link : ItemKind::embedded;
    }
    stored_ = true;
    changed_ = false;
}

void COleClientItem::reopenStorage() {
    if (!stored_) return;
    // The storage is missing if a save has left out the item. A picture gets a new one when it is saved
    // again.
    CountedPtr<IStorage> opened;
    const HRESULT result = documentStorage().OpenStorage(storageName(), ownStorage, opened.out());
    // A missing storage is no error here: `stored_` becomes false, `storage_` becomes empty, and
    // the next save creates a new storage. Any other failure throws before the item's storage is
    // replaced.
    stored_ = result != STG_E_FILENOTFOUND;
    if (stored_) COleException::throwIfFailed(result);
    storage_ = std::move(opened);
    changed_ = changed_ && !storage_;
    if (runsInStorage() && storage_) (*running_)->SaveCompleted(storage_.get());
}

void COleClientItem::openStorage() {
    CountedPtr<IStorage> opened;
    COleException::throwIfFailed(documentStorage().OpenStorage(storageName(), ownStorage, opened.out()));
    storage_ = std::move(opened);
}

void COleClientItem::handsOffStorage() noexcept {
    // The object must release its hold on the storage before the item gives up its own references.
    if (runsInStorage()) (*running_)->HandsOffStorage();
    storage_.reset();
    writtenStorage_.reset();
}

void COleClientItem::commitItem(bool success) noexcept {
    // Makes the call harmless for items without a pending save, such as those that `saveItem`
    // skipped or has already committed.
    if (!writtenStorage_) return;
    const CountedPtr<IStorage> written = std::move(writtenStorage_);
    if (success) {
        storage_ = written;
        stored_ = true;
        changed_ = false;
    }
    if (runsInStorage()) (*running_)->SaveCompleted(success ? storage_.get() : nullptr);
}

void COleClientItem::destroyStorage() noexcept {
    running_.reset();
    // An open storage would stand in the way of deleting the element, so all references go first.
    handsOffStorage();
    if (document_ && document_->rootStorage()) document_->rootStorage()->DestroyElement(storageName());
}

void COleClientItem::setPlace(DWORD number, bool hasMoniker, DrawAspect aspect) noexcept {
    number_ = number;
    hasMoniker_ = hasMoniker;
    aspect_ = aspect;
    // Keeps items that are created later from getting the number, and so the storage name, of an
    // item that was read.
    if (document_) document_->raiseNextItemNumber(number);
}

void COleClientItem::Serialize(CArchive& archive) {
    if (!archive.isLoading()) {
        archive.writeValue(number_);
        archive.writeValue(static_cast<WORD>(hasMoniker_));
        archive.writeValue(static_cast<DWORD>(aspect_));
        // The archive holds only the three values above. The contents go to the item's storage,
        // which is found again through the number.
        saveItem();
        return;
    }
    // An item that an archive creates has no document yet and joins the list here.
    if (!document_ && archive.m_pDocument) {
        document_ = archive.m_pDocument;
        document_->items_.push_back(this);
    }
    const DWORD number = archive.readValue<DWORD>();
    const bool hasMoniker = archive.readValue<WORD>() != 0;
    // Must precede `loadItem`, which needs the number for the storage name and the aspect for the
    // picture.
    setPlace(number, hasMoniker, static_cast<DrawAspect>(archive.readValue<DWORD>()));
    loadItem();
}

}  // namespace varnock
