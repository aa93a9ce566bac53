// The document behind every report file. It owns the open compound file, the documents of the subreports, the
// summary information, the names of the report's objects and the streams that other parts keep beside the
// contents. The contents themselves are read and written by the report document that derives from it.
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "foundation/archives/side_archives.h"
#include "foundation/automation/change_data.h"
#include "foundation/automation/owner_document.h"
#include "foundation/document/name_registry.h"
#include "foundation/document/summary_info.h"
#include "foundation/files/file_access_check.h"
#include "foundation/records/record_stream.h"
#include "platform/documents/document.h"

namespace varnock {

class RecordFields;

// How a report file is opened.
enum class AccessMode : DWORD {
    shared = 0,  // read, beside writers
    edit = 1,    // read and write; becomes readOnly when the file can't be written
    readOnly = 2,
    readWhenFree = 3,      // read, waiting until nobody writes
    withoutSavedData = 4,  // readOnly, leaving out the saved records
};

constexpr bool isReadOnlyAccess(AccessMode mode) {
    return mode != AccessMode::shared && mode != AccessMode::edit;
}

// Tells somebody of a document's warnings and errors.
class DocumentErrorSink {
public:
    // May add flags that tell the document how to go on.
    virtual void takeWarning(ErrorNumber number, WORD& flags) = 0;
    virtual void takeError(ErrorNumber number) = 0;

protected:
    ~DocumentErrorSink() = default;
};

class CZDoc : public COleDocument, public OwnerDocument, public RecordDocument, public SideStreams {
    VARNOCK_RUNTIME_CLASS(CZDoc)

    CZDoc();
    // Joins the parent as the document of a subreport; a number of 0 takes the parent's next one.
    CZDoc(CZDoc& parent, DWORD number);
    ~CZDoc() override;

    // --- Opening. An empty path means the storage that the document already holds. After a failure the
    // document has no path, so that no save can replace the file; it keeps a storage that was given.
    virtual ErrorNumber openDocument(TextView path, AccessMode mode, bool useTemporaryCopy);
    // Like `openDocument`; the path also goes into the user's list of recent files.
    ErrorNumber openReport(TextView path, AccessMode mode, bool useTemporaryCopy);
    AccessMode accessMode() const noexcept { return accessMode_; }

    // --- Saving. Under the document's own path the file is replaced as a whole: whatever fails, the old one
    // or the new one stands there.
    virtual bool saveDocument(TextView path, DWORD flags);
    ErrorNumber saveDocumentCopy(TextView path, DWORD flags);
    // Whether the path leads to the document's own file, under whatever name.
    bool isOwnFile(TextView path) const;
    // The path, or when asked a name made of the title.
    virtual CString getDefaultSaveName(bool useTitle) const;
    // The choices of a file dialog, and their kinds.
    virtual CString getFileFilter(std::vector<LONG>& kinds) const;

    // The storage that the document's streams were read from or last kept in. While a save writes another
    // one, that other one is `rootStorage()`.
    IStorage* homeStorage() const noexcept {
        return storageBeforeSave_ ? storageBeforeSave_->get() : rootStorage();
    }
    // For those who write streams during a save: `adopt` runs when the whole save has succeeded and the
    // document goes on with what was written. After a copy or a failure it is dropped.
    void whenSaveIsKept(std::function<void()> adopt) { adoptions_.push_back(std::move(adopt)); }

    // --- What the report document adds. These two throw CException; as they stand here, they read nothing
    // and write the oldest files' archive.
    virtual void loadContents(bool discardSavedData);
    virtual void saveToStorage(DWORD flags);
    virtual bool doSaveCopy(TextView path, bool remember, DWORD flags);
    virtual bool askToSaveChanges();
    // False ends a new document or subdocument.
    virtual bool afterNew();
    // Before and after a change of the file under the document: what is bound to the storage is released, and
    // bound again.
    virtual void closeStorage();
    virtual void reopenStorage();
    // What happens to a removed subdocument that a host still holds.
    virtual void releaseContents();
    bool contentsReleased() const noexcept { return contentsReleased_; }

    // --- The document's part of the contents.
    virtual ErrorNumber saveDocumentRecord(TslvStream& stream);
    ErrorNumber loadDocumentRecord(TslvStream& stream);
    // The oldest files, whose contents are an archive.
    void Serialize(CArchive& archive) override;
    virtual ErrorNumber serializeArchive(CArchive& archive, DWORD flags);
    // Whether the file being read has the side archive with this number.
    bool acceptsSchema(WORD sideArchive) const override;

    // The words of the file's header record; a version of 0 belongs to a document that comes from no file.
    const FileFormat& fileFormat() const override { return format_; }
    void setFileFormat(const FileFormat& format) override { format_ = format; }
    const CipherBlock* sectionKey() const override { return sectionKey_ ? &*sectionKey_ : nullptr; }

    // Made when the document is opened or new; subdocuments have one only when they come from a file of their
    // own.
    CZSummaryInfo* summaryInfo() const noexcept { return summary_.get(); }
    virtual bool setOptionWord(WORD word);
    WORD optionWord() const noexcept { return optionWord_; }

    // --- Changes.
    // Marks the parent too. Notes the day and time unless the old ones are to be kept.
    virtual void setModified(bool modified, bool keepStamp);
    // Marks the document and those around it as unsaved, but nothing that was made of them as out of date.
    void noteUnsavedChange() noexcept;
    LONG modificationDay() const noexcept { return modificationDay_; }
    LONG modificationTime() const noexcept { return modificationTime_; }
    // This document or a subdocument at any depth.
    bool anyModified() const noexcept;
    // The parent's views hear of it as a forwarded change.
    void notifyChange(CObject* sender, DWORD hint, CZChangeData* record) override;
    virtual void notifySubdocuments(CObject* sender, DWORD hint, CZChangeData* record);
    void suppressNotifications(bool suppress) noexcept { notificationsSuppressed_ = suppress; }
    bool areNotificationsSuppressed() const noexcept { return notificationsSuppressed_; }

    // True when anybody took it.
    virtual bool reportWarning(ErrorNumber number, WORD& flags);
    virtual bool reportError(ErrorNumber number);
    void setErrorSink(DocumentErrorSink* sink) noexcept { errorSink_ = sink; }

    // --- Subdocuments.
    CZDoc* parentDocument() const noexcept { return parent_; }
    CZDoc* getRootDocument() const noexcept { return root_; }
    DWORD subdocumentNumber() const noexcept { return number_; }
    const std::vector<CZDoc*>& subdocuments() const noexcept { return subdocuments_; }
    CZDoc* findSubdocument(DWORD number) const noexcept;
    // Makes the object, which joins this document; none when it can't be made.
    virtual CZDoc* createSubdocumentObject(DWORD number);
    // A new subdocument with its place in the file; none after an error, which went to reportError.
    CZDoc* createSubdocument();
    ErrorNumber saveSubdocument(IStorage& parentStorage, bool sameAsLoad, bool remember, DWORD flags);
    ErrorNumber saveSubdocuments(DWORD flags);
    ErrorNumber loadSubdocument(IStorage& parentStorage, bool discardSavedData);
    ErrorNumber loadSubdocuments(bool discardSavedData);
    // False when it is no subdocument of this one. What the file holds of it stays.
    bool removeSubdocument(CZDoc* child);
    // Like `removeSubdocument`; its part of the file goes too.
    bool deleteSubdocument(CZDoc* child);

    // --- Streams beside the contents.
    // A number that no stream of this document has, also when the numbers have started again from 1.
    DWORD takeBinaryDataNumber();
    // Creates the stream when the mode says so. None when it can't be opened. Without a prefix it is called
    // "Binary Data", without a storage it lies in the document's own.
    std::unique_ptr<CZOleStreamFile> openBinaryData(DWORD number, DWORD mode, TextView prefix = {},
                                                    IStorage* storage = nullptr) override;
    virtual bool destroyBinaryData(DWORD number, TextView prefix = {});

    // --- Names of the report's objects.
    bool registerName(CZNamedObjectWithProxy& object) override;
    void unregisterName(const CZNamedObjectWithProxy& object) override;
    CZNamedObjectWithProxy* findNamedObject(TextView name) const override { return names_.find(name); }
    // Before all objects end, none of which takes its own name back then.
    void forgetNames() { names_.clear(); }
    DWORD nextNameIndex(WORD kind) override { return names_.nextIndex(kind); }
    DWORD firstFreeNumber(TextView prefix) override { return names_.firstFreeNumber(prefix); }

    // --- References from hosts. Whoever holds a subdocument holds the root document too.
    ULONG externalAddRef() override;
    ULONG externalRelease() override;

    // --- What a user asks for; save and close mean the whole report.
    virtual bool onFileSave();  // false when it isn't saved
    void onFileSaveAs();
    void onFileClose();
    void askBeforeClosing(bool ask) noexcept { askBeforeClosing_ = ask; }
    // False when the document must stay open.
    bool saveModified();
    virtual bool saveModifiedPrompt();
    // Tells the user why a file could not be opened or saved.
    virtual void reportLoadSaveFailure(TextView path, const CException& exception, bool saving,
                                       LONG defaultPrompt);

    // --- The objects of other programs in the document. What their programs changed marks the document.
    void updateModifiedFlag();
    // Updates the links that want it, once after each opening.
    void updateLinksOnce();
    void onEditLinks();
    bool canEditLinks() const;
    // These two work on the object that is selected in the view, when `canUseObject` says so.
    void onConvertObject(DocumentView& view);
    void onFirstVerb(DocumentView& view);
    static bool canUseObject(const DocumentView& view);

    // --- As part of a container's file.
    ErrorNumber initNewInStorage(IStorage* storage);
    ErrorNumber loadFromGivenStorage(IStorage* storage);
    ErrorNumber saveToGivenStorage(IStorage* storage, bool sameAsLoad);
    // The container has finished; with a storage the document goes on in that one.
    ErrorNumber saveCompleted(IStorage* storage);

    // --- The class library's steps.
    void SetPathName(TextView path) override;
    bool newDocument() override;
    void closeDocument() override;
    void deleteContents() override;

    void clearOwnedObjects();
    // Deletes those that have joined `ownedObjects_` behind the one at `ownedObjectsMark_`.
    void trimOwnedObjects();

protected:
    // For `loadContents`, when the file is one of the oldest.
    void loadArchiveContents();
    // For a subdocument that was read from a file of its own: it is saved into its parent's and goes on
    // there.
    ErrorNumber moveIntoParent();

    // What an archive held and no object took (CArchive::takeOrphans).
    std::vector<std::unique_ptr<CObject>> ownedObjects_;
    LONG ownedObjectsMark_ = -1;

private:
    static constexpr DWORD highestBinaryDataNumber = 99999;

    CountedPtr<IStorage> openRootStorage(TextView path, bool useTemporaryCopy);
    void reportCurrentException(TextView path, bool saving, LONG defaultPrompt);

    // A save writes to another storage between these two. `kept`: the document goes on with it.
    void writeTo(CountedPtr<IStorage> storage);
    void endSave(bool kept);
    void leaveSavedStorage(bool kept);
    void settleAdoptions(bool kept);
    void saveToOwnStorage(DWORD flags);
    // These throw. A failure leaves the old file whole, and the document as it was.
    void writeFile(TextView path, bool isKept, DWORD flags);
    bool saveInPlace(DWORD flags);
    // For changes that the document's own file refuses.
    void saveElsewhere(DWORD flags, ErrorNumber refusal);
    void noteFileAccess(TextView path);

    void fields(RecordFields& record, std::vector<DWORD>& subdocumentNumbers);
    ErrorNumber saveSummary();
    void loadSummary();
    ErrorNumber saveArchivePart(CArchive& archive);
    ErrorNumber loadArchivePart(CArchive& archive, DWORD flags);

    CString storageName() const;
    void openOwnStorage(IStorage& parentStorage);
    ErrorNumber addLoadedSubdocument(DWORD number);
    void endSubdocument(CZDoc& child);
    void wrapBinaryDataNumber() noexcept;
    void stampModification();
    bool updateAutomaticLinks();
    bool objectsAnswer() const;

    std::optional<CipherBlock> sectionKey_;
    FileFormat format_;
    NameRegistry names_;
    std::unique_ptr<CZSummaryInfo> summary_;
    std::optional<CountedPtr<IStorage>> storageBeforeSave_;
    std::vector<std::function<void()>> adoptions_;
    // The access rights of the document's file, which somebody may remove before the next save.
    CZFileAccessCheck fileAccess_;
    DocumentErrorSink* errorSink_ = nullptr;

    CZDoc* parent_ = nullptr;
    CZDoc* root_;
    std::vector<CZDoc*> subdocuments_;  // each with a reference from here
    DWORD number_ = 0;
    DWORD nextSubdocumentNumber_ = 1;
    DWORD nextBinaryDataNumber_ = 1;
    LONG modificationDay_ = 0;
    LONG modificationTime_ = 0;
    AccessMode accessMode_ = AccessMode::edit;
    WORD optionWord_ = 0;
    bool numbersWrapped_ = false;
    bool notificationsSuppressed_ = false;
    bool contentsReleased_ = false;
    bool linksUpdated_ = false;
    bool askBeforeClosing_ = true;
};

}  // namespace varnock
