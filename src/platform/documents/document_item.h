// The class library's client item: an object of another program, embedded or linked, or a still picture,
// placed in a document. It shows the picture that its storage keeps; the object's program runs only when
// somebody works with the object or a link is updated. Where no program serves the class, picture and storage
// stay whole.
#pragma once

#include <memory>

#include "platform/documents/item_picture.h"
#include "platform/documents/link_source.h"
#include "platform/documents/object_server.h"
#include "platform/objects/object.h"

namespace varnock {

class COleDocument;

enum class ItemKind : DWORD { none = 0, link = 1, embedded = 2, picture = 3 };

// What a new object is made of.
struct ItemCreation {
    CLSID classId{};      // a file's own class when it is left out
    CString path{};       // empty: an object without contents
    bool linked = false;  // the object stays in its file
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
    // Of an embedded object; a link's class is in `linkSource`.
    const CLSID& classId() const noexcept { return classId_; }
    DWORD itemNumber() const noexcept { return number_; }
    bool hasMoniker() const noexcept { return hasMoniker_; }
    DrawAspect drawAspect() const noexcept { return aspect_; }
    const ItemPicture& picture() const noexcept { return picture_; }

    // --- Operations that answer false leave the reason here.
    HRESULT lastStatus() const noexcept { return lastStatus_; }

    // The item becomes a still picture.
    void createStatic(ItemPicture picture);
    // The item becomes an object or a link.
    bool create(const ItemCreation& wanted);

    // --- The object's program.
    bool isRunning() const noexcept { return running_ != nullptr; }
    // Runs the object and has it do something.
    bool activate(LONG verb = firstVerb);
    static constexpr LONG firstVerb = 0;
    // Ends the object and keeps its changes; false, with the object as it was, when they can't be kept.
    bool close();
    // Whether the item has changes that the document's file lacks. A still picture never has any.
    bool isModified() const;
    // OLE_E_NOTRUNNING when the object's program doesn't run.
    HRESULT isUpToDate() const;
    // Another class takes the contents over; the object stays as it is when that one can't read them.
    bool convertTo(const CLSID& classId);
    // The object or link is given up for the picture that it shows.
    void convertToPicture();

    // --- Links.
    // None when the item is no link.
    const LinkSource* linkSource() const noexcept { return kind_ == ItemKind::link ? &link_ : nullptr; }
    void setLinkUpdate(LinkUpdate update) noexcept;
    void setLinkSource(TextView path);
    // Takes the source's present picture. OLE_E_CLASSDIFF when the source has become one of another class.
    bool updateLink();
    // Runs the source, whatever its class is now.
    bool bindLinkSource();

    // --- The item's own place in its document's storage.
    CString storageName() const;
    // These three throw COleException.
    void saveItem();
    void loadItem();
    void reopenStorage();
    void handsOffStorage() noexcept;
    // After a save: the storage that was written becomes the item's own, or is forgotten.
    void commitItem(bool success) noexcept;
    // Removes the item's storage from the document's.
    void destroyStorage() noexcept;

    // The item's number and aspect, then what loadItem or saveItem moves.
    void Serialize(CArchive& archive) override;

    // The object calls this when it changes; `OnChange` then tells derived items.
    void objectChanged(ItemChange change, DWORD detail);
    virtual void OnChange(ItemChange change, DWORD detail);
    // True when the item has dealt with the failure, so that its user isn't told.
    virtual bool takeFailure(HRESULT) { return false; }

protected:
    // Takes over what a file says of the item.
    void setPlace(DWORD number, bool hasMoniker, DrawAspect aspect) noexcept;

private:
    friend class COleDocument;
    class RunningObject;

    bool answer(HRESULT result) noexcept {
        lastStatus_ = result;
        return succeeded(result);
    }
    HRESULT run(bool classMayDiffer);
    HRESULT createEmbedded(const ItemCreation& wanted);
    // S_FALSE when the object's picture hasn't changed.
    HRESULT refreshPicture();
    bool runsInStorage() const noexcept { return running_ && kind_ == ItemKind::embedded; }

    IStorage& documentStorage() const;
    CountedPtr<IStorage> createStorage() const;
    void openStorage();
    void writeObject(CountedPtr<IStorage> target, bool isOwnStorage);
    void writeMarks(IStorage& target) const;

    COleDocument* document_ = nullptr;
    CountedPtr<IStorage> storage_;  // none for a picture that was never saved, and after `handsOffStorage`
    CountedPtr<IStorage> writtenStorage_;  // the storage that a save writes to, until that is committed
    std::unique_ptr<RunningObject> running_;
    ItemKind kind_ = ItemKind::none;
    CLSID classId_;
    DWORD number_ = 0;
    bool hasMoniker_ = false;
    DrawAspect aspect_ = DrawAspect::content;
    HRESULT lastStatus_ = S_OK;
    ItemPicture picture_;
    LinkSource link_;
    bool stored_ = false;
    bool changed_ = false;
};

}  // namespace varnock
