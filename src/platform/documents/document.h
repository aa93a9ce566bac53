// The class library's document: a path, a title, views, and the compound file in which the contents and the
// embedded items live. What is opened and saved, and how, is for the derived class to say.
#pragma once

#include <memory>
#include <vector>

#include "platform/com/command_target.h"
#include "platform/objects/archive.h"
#include "platform/storage/storage.h"

namespace varnock {

class COleClientItem;
class COleDocument;

// Something that shows a document. It joins the document for as long as both live.
class DocumentView : public CObject {
public:
    explicit DocumentView(COleDocument& document);
    ~DocumentView() override;
    DocumentView(const DocumentView&) = delete;
    DocumentView& operator=(const DocumentView&) = delete;

    // None once the document is gone.
    COleDocument* document() const noexcept { return document_; }

    // The document changed; `change` tells what, or is none. A view that sent the change isn't told.
    virtual void onUpdate(CObject* sender, DWORD hint, CObject* change);
    // The document has new contents.
    virtual void onInitialUpdate();
    // False when the view refuses to close. One that agrees leaves the document and may destroy itself.
    virtual bool close();
    // The object that is selected alone, or none.
    virtual COleClientItem* selectedItem() const { return nullptr; }

private:
    friend class COleDocument;
    COleDocument* document_;
};

// What documents of one kind have in common.
struct DocumentTemplate {
    CString extension;  // with its dot, or empty
};

class COleDocument : public CCmdTarget {
    VARNOCK_RUNTIME_CLASS(COleDocument)

    COleDocument();
    // Views and items may outlive the document, except items that it has read itself.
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
    // While the contents are written: they go to the storage that they were loaded from.
    bool isSameAsLoad() const noexcept { return sameAsLoad_; }
    // While the contents are written: the document goes on with the storage that receives them.
    bool isRemember() const noexcept { return remember_; }

    const std::vector<DocumentView*>& views() const noexcept { return views_; }
    // Tells every view but the sender, which may be none.
    void updateAllViews(CObject* sender, DWORD hint = 0, CObject* change = nullptr);
    void sendInitialUpdate();
    // Asks the views to close, one after the other, until none is left; false as soon as one refuses.
    bool closeAllViews();

    // In the order in which they joined.
    const std::vector<COleClientItem*>& items() const noexcept { return items_; }
    DWORD nextItemNumber() noexcept { return nextItemNumber_++; }
    // The next number becomes higher than this one.
    void raiseNextItemNumber(DWORD number) noexcept;
    // After a save: the items keep or give up the storages that they were written to.
    void commitItems(bool success);

    // Moves the items through the archive; a derived class puts its own part before them.
    void Serialize(CArchive& archive) override;

    // Becomes empty, in a storage that lasts until the first save. Throws COleException.
    virtual bool newDocument();
    // Ends the views, the contents and the hold on the file. The document itself lives as long as its
    // references.
    virtual void closeDocument();
    virtual void deleteContents();

protected:
    void setModifiedFlag(bool modified) noexcept { modified_ = modified; }
    // The storage belongs to a container's file.
    void embedIn(CountedPtr<IStorage> storage) noexcept;
    void setRootStorage(CountedPtr<IStorage> storage) noexcept { rootStorage_ = std::move(storage); }
    CountedPtr<IStorage> detachRootStorage() noexcept { return std::exchange(rootStorage_, {}); }

    // How one save treats its target; both flags are set again when the save ends, however it ends.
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
