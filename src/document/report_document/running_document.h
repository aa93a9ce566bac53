// The document that opens, runs and saves reports, with their subreports, parameters, data and pages. The
// class that hosts see derives from it and adds nothing but its interfaces and events.
#pragma once

#include <memory>

#include "format/jobs/paged_document.h"

namespace varnock {

class ExportRequest;
class RDSubreportObject;

// Counted, as all documents are. A derived class overrides `createSubdocumentObject` to make its own kind,
// and calls `deleteContents` in its destructor.
class RunningDocument : public PagedDocument {
    VARNOCK_RUNTIME_CLASS(RunningDocument)

    RunningDocument();
    RunningDocument(RunningDocument& parent, DWORD number);
    ~RunningDocument() override;

    // All documents of a report are of this kind when one is.
    RunningDocument& rootDocument() const noexcept { return static_cast<RunningDocument&>(rootReport()); }
    CZDoc* createSubdocumentObject(DWORD number) override;

    // --- Jobs. The request is made when it is first asked for, and ends before the report does.
    ExportRequest& exportRequest();
    // Those of the subreports too.
    void deleteExportRequests();

    // --- Opening is `openDocument`; subreports whose source files have changed are then imported again.
    ErrorNumber openDocument(TextView path, AccessMode mode, bool useTemporaryCopy) override;
    void closeDocument() override;
    void deleteContents() override;

    // --- Saving, for hosts: the main report only, with flags of 0 or 4096. Under another path the file is a
    // copy. `withData` holds for this one save. Whatever fails, what stood under the path is still there.
    ErrorNumber prepareSavedData() override;
    ErrorNumber saveToFile(TextView path, bool withData, DWORD flags = 0) override;
    // Data that isn't complete is read to its end first, or left out.
    bool saveDocument(TextView path, DWORD flags) override;
    // These two ask before a file of an earlier version is replaced.
    bool onFileSave() override;
    bool saveModifiedPrompt() override;
    // Failures reach callers as errors; nobody is shown a message.
    void reportLoadSaveFailure(TextView path, const CException& exception, bool saving,
                               LONG defaultPrompt) override;
    // Whether the file gets a picture of the first page.
    void setSavePreviewPicture(bool on);
    bool getSavePreviewPicture() const noexcept { return optionWord() != 0; }
    // In this document or a subreport.
    bool hasIncompleteDataSource() const;

    // --- Subreports that come from other files.
    struct Reimport {
        bool imported = false;
        // A link that compares a field of the subreport was carried over.
        bool changedLinks = false;
    };
    bool needsReimport(bool force) const { return importSource.needsReimport(force); }
    // On the main document. The object gets a new document; after a failure it keeps the old one.
    ErrorNumber reimportSubreport(RDSubreportObject& object, bool force, Reimport& outcome);
    // On the main document: a new subdocument with the report of that file, for a subreport object to come.
    ErrorNumber importSubreport(TextView path, RunningDocument*& subreport);

protected:
    void reportEnding() override;
    // A subreport object has got another document: what hosts hold of the old one is stale.
    virtual void subreportReplaced(RDSubreportObject&) {}
    // False when the save is called off.
    bool checkSavedDataBeforeSave();

private:
    // Reports of version 4 and earlier. Without a path they are in the storage.
    ErrorNumber loadLegacyReport(TextView path, bool discardSavedData);
    ErrorNumber completeData(bool isIncomplete, bool& isWhole);
    ErrorNumber refreshPooledParameters(bool& allDone, bool& processed, bool really);
    ErrorNumber prepareDataSourcesForSave();
    void broadcastSaveState(bool complete);
    void rebindAfterSaveAs(TextView path);
    ErrorNumber checkDataSourcesAfterSave();
    // Data of older files that can't be read calls the save off.
    ErrorNumber keepOlderData();
    // This one, then its subreports.
    std::vector<DataDocument*> allDocuments();
    bool hasChangesOfOlderVersion() const;

    void reimportSubreports();
    ErrorNumber loadImportedSubreport(TextView path, RunningDocument*& subreport);
    ErrorNumber adoptImportedSubreport(RunningDocument& subreport);
    void forgetRunsOf(const RunningDocument& subreport);

    std::unique_ptr<ExportRequest> exportRequest_;
};

}  // namespace varnock
