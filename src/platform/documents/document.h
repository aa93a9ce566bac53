// The base class of documents, with a path, a title, views, and the compound file with the contents and the
// embedded items. Derived classes define how documents are opened and saved.
#pragma once

#include <memory>
#include <vector>

#include "platform/com/command_target.h"
#include "platform/objects/archive.h"
#include "platform/storage/storage.h"

namespace varnock {

class COleClientItem;
class COleDocument;

// An object that shows a document and is notified of its changes.
class DocumentView : public CObject {
public:
    explicit DocumentView(COleDocument& document);
    ~DocumentView() override;
    DocumentView(const DocumentView&) = delete;
    DocumentView& operator=(const DocumentView&) = delete;

    // None after the document was closed or deleted.
    COleDocument* document() const noexcept { return document_; }

    // Called when the document has changed. `change` describes the change, or is null. The view that sent the
    // change isn't notified.
    virtual void onUpdate(CObject* sender, DWORD hint, CObject* change);
    // Called when the document has new contents.
    virtual void onInitialUpdate();
    // Returns false if the view refuses to close. Otherwise, the view leaves the document and may delete
    // itself.
    virtual bool close();
    // Returns the selected object, or none unless exactly one is selected.
    virtual COleClientItem* selectedItem() const { return nullptr; }

private:
    friend class COleDocument;
    COleDocument* document_;
};

// The common properties of documents of one kind.
struct DocumentTemplate {
    CString extension;  // with its dot, or empty
};

class COleDocument : public CCmdTarget {
    VARNOCK_RUNTIME_CLASS(COleDocument)

    COleDocument();
    // Deletes the items that were read from a file. Other items and the views may outlive the document.
    ~COleDocument() override;
    COleDocument(const COleDocument&) = delete;
    COleDocument& operator=(const COleDocument&) = delete;

    const CString& path() const noexcept { return path_; }
    virtual void SetPathName(TextView path);
    const CString& title() const noexcept { return title_; }
    virtual void SetTitle(TextView title) { title_ = title; }
    const DocumentTemplate* documentTemplate() const noexcept { return template_; }
    void setDocumentTemplate(const DocumentTemplate* shared) noexcept { template_ = shared; }

    bool isModified() const noexcept { return modified_; }
    bool isEmbedded() const noexcept { return embedded_; }

    IStorage* rootStorage() const noexcept { return rootStorage_.get(); }
    // During a save, whether the contents are written to the storage from which they were loaded.
    bool isSameAsLoad() const noexcept { return sameAsLoad_; }
    // During a save, whether the document will use the written storage afterwards.
    bool isRemember() const noexcept { return remember_; }

    const std::vector<DocumentView*>& views() const noexcept { return views_; }
    // Notifies all views except the sender, which may be null.
    void updateAllViews(CObject* sender, DWORD hint = 0, CObject* change = nullptr);
    void sendInitialUpdate();
    // Closes the views one after another. Returns false as soon as one refuses.
    bool closeAllViews();

    // In the order in which they were added.
    const std::vector<COleClientItem*>& items() const noexcept { return items_; }
    DWORD nextItemNumber() noexcept { return nextItemNumber_++; }
    // Makes sure that the next item number is higher than `number`.
    void raiseNextItemNumber(DWORD number) noexcept;
    // Called after a save. If it succeeded, each item uses the storage that was written from now on,
    // otherwise its previous storage.
    void commitItems(bool success);

    // Reads or writes the items. A derived class reads or writes its own part first.
    void Serialize(CArchive& archive) override;

    // Empties the document, which gets a temporary storage until the first save. Throws COleException.
    virtual bool newDocument();
    // Closes the views, deletes the contents and releases the file. The document itself exists until its last
    // reference is released.
    virtual void closeDocument();
    virtual void deleteContents();

protected:
    void setModifiedFlag(bool modified) noexcept { modified_ = modified; }
    // Embeds the document in a storage of a container's file.
    void embedIn(CountedPtr<IStorage> storage) noexcept;
    void setRootStorage(CountedPtr<IStorage> storage) noexcept { rootStorage_ = std::move(storage); }
    CountedPtr<IStorage> detachRootStorage() noexcept { return std::exchange(rootStorage_, {}); }

    // Sets `isSameAsLoad` and `isRemember` for one save. The destructor sets both to true again.
    class SaveFlags {
    public:
        SaveFlags(COleDocument& document, bool sameAsLoad, bool remember) noexcept : document_(document) {
            document_.sameAsLoad_ = sameAsLoad;
            document_.remember_ = remember;
        }
        ~SaveFlags() { document_.sameAsLoad_ = document_.remember_ = true; }
        SaveFlags(const SaveFlags&) = delete;
        SaveFlags& operator=(const SaveFlags&) = delete;

    private:
        COleDocument& document_;
    };

private:
    friend class DocumentView;
    friend class COleClientItem;

    CString path_;
    CString title_;
    const DocumentTemplate* template_ = nullptr;
    CountedPtr<IStorage> rootStorage_;
    std::vector<DocumentView*> views_;
    std::vector<COleClientItem*> items_;
    std::vector<std::unique_ptr<COleClientItem>> ownedItems_;
    DWORD nextItemNumber_ = 1;
    bool modified_ = false;
    bool embedded_ = false;
    bool sameAsLoad_ = true;
    bool remember_ = true;
};

}  // namespace varnock
