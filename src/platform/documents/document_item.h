// An item in a document: an embedded or linked object of another program, or a still picture. It shows the
// picture that is in its storage. The object's program runs only while somebody works with the object or a
// link is updated. If there is no program for the object's class, the picture and the storage stay unchanged.
#pragma once

#include <memory>

#include "platform/documents/item_picture.h"
#include "platform/documents/link_source.h"
#include "platform/documents/object_server.h"
#include "platform/objects/object.h"

namespace varnock {

class COleDocument;

enum class ItemKind : DWORD { none = 0, link = 1, embedded = 2, picture = 3 };

// The source of a new object.
struct ItemCreation {
    CLSID classId{};      // if omitted, the class of the file
    CString path{};       // empty: an object without contents
    bool linked = false;  // only links to the file
};

class COleClientItem : public CObject {
    VARNOCK_RUNTIME_CLASS(COleClientItem)

    // Adds the item to the document and gives it the next number. Without a document, the item is added to
    // one when an archive reads it.
    explicit COleClientItem(COleDocument* document = nullptr);
    ~COleClientItem() override;
    COleClientItem(const COleClientItem&) = delete;
    COleClientItem& operator=(const COleClientItem&) = delete;

    // None before the item is added to a document, and after the document was deleted.
    COleDocument* document() const noexcept { return document_; }
    ItemKind kind() const noexcept { return kind_; }
    // The class of an embedded object. The class of a link is in `linkSource`.
    const CLSID& classId() const noexcept { return classId_; }
    DWORD itemNumber() const noexcept { return number_; }
    bool hasMoniker() const noexcept { return hasMoniker_; }
    DrawAspect drawAspect() const noexcept { return aspect_; }
    const ItemPicture& picture() const noexcept { return picture_; }

    // Returns the detailed result of the last function that returned a bool, such as the reason for a
    // failure.
    HRESULT lastStatus() const noexcept { return lastStatus_; }

    // Turns the item into a still picture.
    void createStatic(ItemPicture picture);
    // Turns the item into an embedded object or a link.
    bool create(const ItemCreation& wanted);

    // --- The object's program.
    bool isRunning() const noexcept { return running_ != nullptr; }
    // Starts the object's program and executes a verb, such as editing the object.
    bool activate(LONG verb = firstVerb);
    static constexpr LONG firstVerb = 0;
    // Saves the object's changes and closes the object. If they can't be saved, returns false and leaves the
    // object running.
    bool close();
    // Whether the item has changes that the document's file lacks. A still picture never has any.
    bool isModified() const;
    // Returns OLE_E_NOTRUNNING if the object's program isn't running.
    HRESULT isUpToDate() const;
    // Changes the object's class. Fails if the new class can't read the contents; the object then keeps its
    // class.
    bool convertTo(const CLSID& classId);
    // Replaces the object or link by the picture that it shows.
    void convertToPicture();

    // --- Links.
    // None if the item is not a link.
    const LinkSource* linkSource() const noexcept { return kind_ == ItemKind::link ? &link_ : nullptr; }
    void setLinkUpdate(LinkUpdate update) noexcept;
    void setLinkSource(TextView path);
    // Gets the source's current picture. Fails with OLE_E_CLASSDIFF if the source's class has changed.
    bool updateLink();
    // Starts the source's program, even if the source's class has changed.
    bool bindLinkSource();

    // --- The item's storage inside the document's storage.
    CString storageName() const;
    // The next three functions throw COleException.
    void saveItem();
    void loadItem();
    void reopenStorage();
    void handsOffStorage() noexcept;
    // Called after a save. If it succeeded, the written storage becomes the item's own.
    void commitItem(bool success) noexcept;
    // Deletes the item's storage in the document's storage.
    void destroyStorage() noexcept;

    // Reads or writes the item's number and aspect, and then calls loadItem or saveItem.
    void Serialize(CArchive& archive) override;

    // The object calls this when it changes. Derived items are then notified through `OnChange`.
    void objectChanged(ItemChange change, DWORD detail);
    virtual void OnChange(ItemChange change, DWORD detail);
    // Returns true if the item has handled the failure, so that the user isn't told.
    virtual bool takeFailure(HRESULT) { return false; }

protected:
    // Sets the values that were read from a file.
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
    // Returns S_FALSE if the object's picture hasn't changed.
    HRESULT refreshPicture();
    bool runsInStorage() const noexcept { return running_ && kind_ == ItemKind::embedded; }

    IStorage& documentStorage() const;
    CountedPtr<IStorage> createStorage() const;
    void openStorage();
    void writeObject(CountedPtr<IStorage> target, bool isOwnStorage);
    void writeMarks(IStorage& target) const;

    COleDocument* document_ = nullptr;
    CountedPtr<IStorage> storage_;  // none for a picture that was never saved, and after `handsOffStorage`
    CountedPtr<IStorage> writtenStorage_;  // the storage to which a save writes, until it is committed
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
