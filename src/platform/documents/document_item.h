// The class library's client item: an object of another program, or a still picture, placed in a document.
// NOT_BUILT: other programs can't be run here. Their objects keep their storage whole and show the picture
// that is stored in it; nothing can change them, so they are never modified and their links can't be updated.
#pragma once

#include "platform/documents/item_picture.h"
#include "platform/documents/link_source.h"
#include "platform/objects/object.h"

namespace varnock {

class COleDocument;

enum class ItemKind : DWORD { none = 0, link = 1, embedded = 2, picture = 3 };

// What an item tells about itself.
enum class ItemChange : DWORD {
    changed = 0,
    saved = 1,
    closed = 2,
    renamed = 3,
    changedState = 4,
    changedAspect = 5
};

class COleClientItem : public CObject {
    VARNOCK_RUNTIME_CLASS(COleClientItem)

    // Joins the document under its next item number. An item that an archive makes joins when it is read.
    explicit COleClientItem(COleDocument* document = nullptr);
    ~COleClientItem() override;
    COleClientItem(const COleClientItem&) = delete;
    COleClientItem& operator=(const COleClientItem&) = delete;

    // None before it joins and after the document's end.
    COleDocument* document() const noexcept { return document_; }
    ItemKind kind() const noexcept { return kind_; }
    DWORD itemNumber() const noexcept { return number_; }
    bool hasMoniker() const noexcept { return hasMoniker_; }
    DrawAspect drawAspect() const noexcept { return aspect_; }
    // Why the last operation failed.
    HRESULT lastStatus() const noexcept { return lastStatus_; }

    // The item becomes a still picture.
    void createStatic(ItemPicture picture);
    const ItemPicture& picture() const noexcept { return picture_; }
    // None when the item is no link.
    const LinkSource* linkSource() const noexcept { return kind_ == ItemKind::link ? &link_ : nullptr; }
    // Always fails, with the picture as it was: the source's program can't be asked.
    bool updateLink();

    // The item's own place in its document's storage.
    CString storageName() const;
    // These three throw COleException.
    void saveItem();
    void loadItem();
    void reopenStorage();
    void handsOffStorage() noexcept;
    // After a save: the storage that was written becomes the item's own, or is forgotten.
    void commitItem(bool success) noexcept;
    // Ends the item's part of the document's storage.
    void destroyStorage() noexcept;

    // The place in the document, then what loadItem or saveItem moves.
    void Serialize(CArchive& archive) override;
    // Derived items hear of their own changes here.
    virtual void OnChange(ItemChange change, DWORD detail);

protected:
    // Where a file says that the item is.
    void setPlace(DWORD number, bool hasMoniker, DrawAspect aspect) noexcept;

private:
    friend class COleDocument;

    IStorage& documentStorage() const;
    void openStorage();

    COleDocument* document_ = nullptr;
    CountedPtr<IStorage> storage_;  // none for a picture that was never saved, and while the document lets go
    CountedPtr<IStorage> writtenStorage_;  // of a save that isn't committed yet
    ItemKind kind_ = ItemKind::none;
    DWORD number_ = 0;
    bool hasMoniker_ = false;
    DrawAspect aspect_ = DrawAspect::content;
    HRESULT lastStatus_ = S_OK;
    ItemPicture picture_;
    LinkSource link_;
    bool stored_ = false;
};

}  // namespace varnock
