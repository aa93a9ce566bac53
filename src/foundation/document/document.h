// The document behind every report file. It owns the open compound file, the documents of the subreports, the
// summary information, the names of the report's objects and the streams that other parts store next to the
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
    shared = 0,  // read, while others may write
    edit = 1,    // read and write; becomes readOnly when the file can't be written
    readOnly = 2,
    readWhenFree = 3,      // read, waiting until nobody writes
    withoutSavedData = 4,  // readOnly, leaving out the saved records
};

constexpr bool isReadOnlyAccess(AccessMode mode) {
    return mode != AccessMode::shared && mode != AccessMode::edit;
}

// Receives a document's warnings and errors.
class DocumentErrorSink {
public:
    // May add flags that tell the document how to continue.
    virtual void takeWarning(ErrorNumber number, WORD& flags) = 0;
    virtual void takeError(ErrorNumber number) = 0;

protected:
    ~DocumentErrorSink() = default;
};

class CZDoc : public COleDocument, public OwnerDocument, public RecordDocument, public SideStreams {
    VARNOCK_RUNTIME_CLASS(CZDoc)

    CZDoc();
    // Creates a subreport's document and adds it to the parent. If `number` is 0, uses the parent's next one.
    CZDoc(CZDoc& parent, DWORD number);
    ~CZDoc() override;

    // --- Opening.
    // Opens a file or, if `path` is empty, the storage that the document already has. After a failure, the
    // document has no path, so that no save can replace the file that couldn't be read.
    virtual ErrorNumber openDocument(TextView path, AccessMode mode, bool useTemporaryCopy);
    // Like `openDocument`, but then also updates the document's links to other files.
    ErrorNumber openReport(TextView path, AccessMode mode, bool useTemporaryCopy);
    AccessMode accessMode() const noexcept { return accessMode_; }

    // --- Saving.
    // Saves to the path or, if it is empty, to the document's storage. Replaces the document's own file in
    // one step, so that any failure leaves either the old or the new one.
    virtual bool saveDocument(TextView path, DWORD flags);
    ErrorNumber saveDocumentCopy(TextView path, DWORD flags);
    // Whether the path leads to the document's own file, even by another name.
    bool isOwnFile(TextView path) const;
    // Returns the path. With `useTitle`, a document without a path returns a name made from its title.
    virtual CString getDefaultSaveName(bool useTitle) const;
    // Returns the file types for a file dialog, and adds the kind of each to `kinds`.
    virtual CString getFileFilter(std::vector<LONG>& kinds) const;

    // Returns the storage that has the document's streams. During a save to another storage, this is still
    // the old one, while `rootStorage()` is the new one.
    IStorage* homeStorage() const noexcept {
        return storageBeforeSave_ ? storageBeforeSave_->get() : rootStorage();
    }
    // For code that writes streams during a save: runs `adopt` when the whole save has succeeded and the
    // document continues with the new file. Drops it if the save fails or only writes a copy.
    void whenSaveIsKept(std::function<void()> adopt) { adoptions_.push_back(std::move(adopt)); }

    // --- Overridden by the report document.
    // These two throw CException. In this class, `loadContents` does nothing, and `saveToStorage` writes the
    // archive of the oldest files.
    virtual void loadContents(bool discardSavedData);
    virtual void saveToStorage(DWORD flags);
    virtual bool doSaveCopy(TextView path, bool remember, DWORD flags);
    virtual bool askToSaveChanges();
    // Called for a new document or subdocument. Returns false to reject it.
    virtual bool afterNew();
    // These two are called before and after the document's file is replaced. They release everything that
    // uses the storage, and open it again.
    virtual void closeStorage();
    virtual void reopenStorage();
    // Deletes the contents of a removed subdocument that a host still holds.
    virtual void releaseContents();
    bool contentsReleased() const noexcept { return contentsReleased_; }

    // --- The document's part of the contents.
    virtual ErrorNumber saveDocumentRecord(TslvStream& stream);
    ErrorNumber loadDocumentRecord(TslvStream& stream);
    // Reads or writes the oldest files, whose contents are an archive.
    void Serialize(CArchive& archive) override;
    virtual ErrorNumber serializeArchive(CArchive& archive, DWORD flags);
    // Whether the file being read may have the side archive with this number (see side_archives.h).
    bool acceptsSchema(WORD sideArchive) const override;

    // The format from the file's header record. Its version is 0 if the document wasn't read from a file.
    const FileFormat& fileFormat() const override { return format_; }
    void setFileFormat(const FileFormat& format) override { format_ = format; }
    const CipherBlock* sectionKey() const override { return sectionKey_ ? &*sectionKey_ : nullptr; }

    // Null until the document is opened or created. Subdocuments have a summary only if they were opened from
    // their own file.
    CZSummaryInfo* summaryInfo() const noexcept { return summary_.get(); }
    virtual bool setOptionWord(WORD word);
    WORD optionWord() const noexcept { return optionWord_; }

    // --- Changes.
    // Sets the modified flag. If `modified` is true, also marks the parent, and stores the current date and
    // time unless `keepStamp` is set.
    virtual void setModified(bool modified, bool keepStamp);
    // Marks the document and its parents as unsaved. Unlike `setModified`, doesn't mark their pages and data
    // as out of date.
    void noteUnsavedChange() noexcept;
    LONG modificationDay() const noexcept { return modificationDay_; }
    LONG modificationTime() const noexcept { return modificationTime_; }
    // Whether this document or a subdocument at any depth is modified.
    bool anyModified() const noexcept;
    // Notifies the document's views, and those of the parent with a CZSubdocumentChangeData.
    void notifyChange(CObject* sender, DWORD hint, CZChangeData* record) override;
    virtual void notifySubdocuments(CObject* sender, DWORD hint, CZChangeData* record);
    void suppressNotifications(bool suppress) noexcept { notificationsSuppressed_ = suppress; }
    bool areNotificationsSuppressed() const noexcept { return notificationsSuppressed_; }

    // These report to the sinks of this document and its parents, and return whether there is such a sink.
    virtual bool reportWarning(ErrorNumber number, WORD& flags);
    virtual bool reportError(ErrorNumber number);
    void setErrorSink(DocumentErrorSink* sink) noexcept { errorSink_ = sink; }

    // --- Subdocuments.
    CZDoc* parentDocument() const noexcept { return parent_; }
    CZDoc* getRootDocument() const noexcept { return root_; }
    DWORD subdocumentNumber() const noexcept { return number_; }
    const std::vector<CZDoc*>& subdocuments() const noexcept { return subdocuments_; }
    CZDoc* findSubdocument(DWORD number) const noexcept;
    // Creates the object of a subdocument, which adds itself to this document; null if that fails.
    virtual CZDoc* createSubdocumentObject(DWORD number);
    // Creates a subdocument with its own storage in the file. Returns null if that fails, and passes an error
    // to `reportError`.
    CZDoc* createSubdocument();
    ErrorNumber saveSubdocument(IStorage& parentStorage, bool sameAsLoad, bool remember, DWORD flags);
    ErrorNumber saveSubdocuments(DWORD flags);
    ErrorNumber loadSubdocument(IStorage& parentStorage, bool discardSavedData);
    ErrorNumber loadSubdocuments(bool discardSavedData);
    // Removes the subdocument, but keeps its part of the file. Returns false if it isn't a subdocument of
    // this document.
    bool removeSubdocument(CZDoc* child);
    // Like `removeSubdocument`, but also deletes the subdocument's part of the file.
    bool deleteSubdocument(CZDoc* child);

    // --- Streams next to the contents.
    DWORD nextBinaryDataNumber();
    // Opens the stream, or creates it if `mode` says so. Returns null if that fails. An empty prefix means
    // "Binary Data", a null storage the document's own.
    std::unique_ptr<CZOleStreamFile> openBinaryData(DWORD number, DWORD mode, TextView prefix = {},
                                                    IStorage* storage = nullptr) override;
    virtual bool destroyBinaryData(DWORD number, TextView prefix = {});

    // --- Names of the report's objects.
    bool registerName(CZNamedObjectWithProxy& object) override;
    void unregisterName(const CZNamedObjectWithProxy& object) override;
    CZNamedObjectWithProxy* findNamedObject(TextView name) const override { return names_.find(name); }
    // Called before all objects are deleted, so that they needn't unregister their names one by one.
    void forgetNames() { names_.clear(); }
    DWORD nextNameIndex(WORD kind) override { return names_.nextIndex(kind); }
    DWORD firstFreeNumber(TextView prefix) override { return names_.firstFreeNumber(prefix); }

    // --- References from hosts. A reference to a subdocument also keeps the root document alive.
    ULONG externalAddRef() override;
    ULONG externalRelease() override;

    // --- Commands of the user. Save and close apply to the whole report, even if called on a subdocument.
    virtual bool onFileSave();  // false when it isn't saved
    void onFileSaveAs();
    void onFileClose();
    void askBeforeClosing(bool ask) noexcept { askBeforeClosing_ = ask; }
    // Asks whether to save changes, unless that is turned off. Returns false if the document must stay open.
    bool saveModified();
    virtual bool saveModifiedPrompt();
    // Tells the user why a file could not be opened or saved.
    virtual void reportLoadSaveFailure(TextView path, const CException& exception, bool saving,
                                       LONG defaultPrompt);

    // --- Objects of other programs in the document.
    // Marks the document as modified if one of its embedded objects is modified.
    void updateModifiedFlag();
    // Updates the links that are set to update automatically, once after each opening.
    void updateLinksOnce();
    void onEditLinks();
    bool canEditLinks() const;
    // These two work on the object that is selected in the view, if `canUseObject` returns true.
    void onConvertObject(DocumentView& view);
    void onFirstVerb(DocumentView& view);
    static bool canUseObject(const DocumentView& view);

    // --- For a document inside a container's file.
    ErrorNumber initNewInStorage(IStorage* storage);
    ErrorNumber loadFromGivenStorage(IStorage* storage);
    ErrorNumber saveToGivenStorage(IStorage* storage, bool sameAsLoad);
    // Called when the container program has finished saving. If `storage` isn't null, the document continues
    // with it.
    ErrorNumber saveCompleted(IStorage* storage);

    // --- Overridden functions of the class library.
    void SetPathName(TextView path) override;
    bool newDocument() override;
    void closeDocument() override;
    void deleteContents() override;

    void clearOwnedObjects();
    // Deletes the objects in `ownedObjects_` after the one at index `ownedObjectsMark_`.
    void trimOwnedObjects();

protected:
    // Reads the contents of the oldest files, for use in `loadContents`.
    void loadArchiveContents();
    // Moves a subdocument that was opened from a file of its own into the parent's file, where it is saved
    // from then on.
    ErrorNumber moveIntoParent();

    // Objects that were read from an archive without finding an owner (see CArchive::takeOrphans).
    std::vector<std::unique_ptr<CObject>> ownedObjects_;
    LONG ownedObjectsMark_ = -1;

private:
    static constexpr DWORD highestBinaryDataNumber = 99999;

    CountedPtr<IStorage> openRootStorage(TextView path, bool useTemporaryCopy);
    void reportCurrentException(TextView path, bool saving, LONG defaultPrompt);

    // Begin and end a save to another storage. `kept` says whether the document continues with that storage.
    void writeTo(CountedPtr<IStorage> storage);
    void endSave(bool kept);
    void leaveSavedStorage(bool kept);
    void settleAdoptions(bool kept);
    void saveToOwnStorage(DWORD flags);
    // If these fail, the old file stays as it was. So does the document, unless `saveInPlace` has saved it
    // elsewhere. `writeFile` throws.
    void writeFile(TextView path, bool isKept, DWORD flags);
    bool saveInPlace(DWORD flags);
    // Saves to a new file, because the document's own file can't be written: in the same folder or, if that
    // fails, in the temporary folder.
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
    // The access rights of the document's file, in case it is deleted before the next save.
    CZFileAccessCheck fileAccess_;
    DocumentErrorSink* errorSink_ = nullptr;

    CZDoc* parent_ = nullptr;
    CZDoc* root_;
    std::vector<CZDoc*> subdocuments_;  // this document holds a reference to each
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
