// The document that opens, runs and saves reports, with their subreports, parameters, data and pages. The
// class that hosts see derives from it and only adds interfaces and events.
#pragma once

#include <memory>

#include "format/jobs/paged_document.h"

namespace varnock {

class ExportRequest;
class RDSubreportObject;

// Reference-counted, like all documents. A derived class overrides `createSubdocumentObject` to create its
// own kind, and calls `deleteContents` in its destructor.
class RunningDocument : public PagedDocument {
    VARNOCK_RUNTIME_CLASS(RunningDocument)

    RunningDocument();
    RunningDocument(RunningDocument& parent, DWORD number);
    ~RunningDocument() override;

    // The cast is safe, because all documents of a report are of the same kind.
    RunningDocument& rootDocument() const noexcept { return static_cast<RunningDocument&>(rootReport()); }
    CZDoc* createSubdocumentObject(DWORD number) override;

    // --- Jobs.
    // Returns the export request, which is created on first use and deleted before the report.
    ExportRequest& exportRequest();
    // Deletes the requests of this document and its subreports.
    void deleteExportRequests();

    // --- Opening and closing.
    // Opens the report, and imports subreports again if their source files have changed.
    ErrorNumber openDocument(TextView path, AccessMode mode, bool useTemporaryCopy) override;
    void closeDocument() override;
    void deleteContents() override;

    // --- Saving.
    ErrorNumber prepareSavedData() override;
    // Saves the main report for a host; subreports can't be saved. `flags` is 4096 for an export, and
    // otherwise 0. Another path creates a copy. `withData` saves the data this once, even if the report's
    // setting leaves it out. After an error, an existing file is unchanged.
    ErrorNumber saveToFile(TextView path, bool withData, DWORD flags = 0) override;
    // Reads incomplete data to its end before saving it, or leaves it out.
    bool saveDocument(TextView path, DWORD flags) override;
    // Ask the user before a file of an earlier version is replaced.
    bool onFileSave() override;
    bool saveModifiedPrompt() override;
    // Passes failures to callers as errors, without showing a message.
    void reportLoadSaveFailure(TextView path, const CException& exception, bool saving,
                               LONG defaultPrompt) override;
    // Sets whether the file gets a picture of the first page.
    void setSavePreviewPicture(bool on);
    bool getSavePreviewPicture() const noexcept { return optionWord() != 0; }
    // Whether this document or a subreport hasn't read all its data.
    bool hasIncompleteDataSource() const;

    // --- Subreports that come from other files.
    struct Reimport {
        bool imported = false;
        // Whether a link to the imported subreport compares one of its fields.
        bool changedLinks = false;
    };
    bool needsReimport(bool force) const { return importSource.needsReimport(force); }
    // Imports the file of a subreport again. The object gets a new document; after an error, it keeps the old
    // one. Only for the main document.
    ErrorNumber reimportSubreport(RDSubreportObject& object, bool force, Reimport& outcome);
    // Imports a report file as a new subdocument, for which the caller then creates a subreport object. Only
    // for the main document.
    ErrorNumber importSubreport(TextView path, RunningDocument*& subreport);

protected:
    void reportEnding() override;
    // Called after a subreport object has got a new document, so that hosts look up its objects again.
    virtual void subreportReplaced(RDSubreportObject&) {}
    // Returns false if the save is cancelled.
    bool checkSavedDataBeforeSave();

private:
    // Loads a report of version 4 or earlier. Without a path, reads it from the document's storage.
    ErrorNumber loadLegacyReport(TextView path, bool discardSavedData);
    ErrorNumber completeData(bool isIncomplete, bool& isWhole);
    ErrorNumber refreshPooledParameters(bool& allDone, bool& processed, bool really);
    ErrorNumber prepareDataSourcesForSave();
    void broadcastSaveState(bool complete);
    void rebindAfterSaveAs(TextView path);
    ErrorNumber checkDataSourcesAfterSave();
    // Unpacks the data of older files before a save. If that fails, the save is cancelled, because it would
    // lose the data.
    ErrorNumber keepOlderData();
    // Returns this document, then its subreports.
    std::vector<DataDocument*> allDocuments();
    bool hasChangesOfOlderVersion() const;

    void reimportSubreports();
    ErrorNumber loadImportedSubreport(TextView path, RunningDocument*& subreport);
    ErrorNumber adoptImportedSubreport(RunningDocument& subreport);
    void forgetRunsOf(const RunningDocument& subreport);

    std::unique_ptr<ExportRequest> exportRequest_;
};

}  // namespace varnock
