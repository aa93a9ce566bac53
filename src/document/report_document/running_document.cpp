#include "document/report_document/running_document.h"

#include "document/legacy_reader/legacy_report_file.h"
#include "export/request/export_request.h"
#include "foundation/errors/error_chain.h"
#include "model/document/load_place.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source_base.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RunningDocument, PagedDocument)

namespace {

constexpr ErrorNumber reportOfChunkedFormat{29825};

// A scope in which a report is marked as closing, so that its data sources don't delete their streams in the
// file.
class ClosingReport {
public:
    explicit ClosingReport(RDReportDocument& document)
        : document_(document), setsFlag_(!document.isSubreport() && !document.isClosing()) {
        if (setsFlag_) document_.setClosing(true);
    }
    ~ClosingReport() {
        if (setsFlag_) document_.setClosing(false);
    }
    ClosingReport(const ClosingReport&) = delete;
    ClosingReport& operator=(const ClosingReport&) = delete;

private:
    RDReportDocument& document_;
    bool setsFlag_;
};

}  // namespace

RunningDocument::RunningDocument() = default;

RunningDocument::RunningDocument(RunningDocument& parent, DWORD number) : PagedDocument(parent, number) {}

RunningDocument::~RunningDocument() {
    RunningDocument::deleteContents();
}

CZDoc* RunningDocument::createSubdocumentObject(DWORD number) {
    return new RunningDocument(*this, number);
}

std::vector<DataDocument*> RunningDocument::allDocuments() {
    std::vector<DataDocument*> documents = subreportDocuments();
    documents.insert(documents.begin(), this);
    return documents;
}

// --- Jobs

ExportRequest& RunningDocument::exportRequest() {
    if (!exportRequest_) exportRequest_ = std::make_unique<ExportRequest>(*this);
    return *exportRequest_;
}

void RunningDocument::deleteExportRequests() {
    exportRequest_.reset();
    for (CZDoc* subreport : subdocuments()) static_cast<RunningDocument*>(subreport)->deleteExportRequests();
}

bool RunningDocument::hasIncompleteDataSource() const {
    const auto isIncomplete = [](const DSDataSourceBase* source) { return !source->isFirstPassComplete(); };
    const auto hasIncomplete = [](const CZDoc* subreport) {
        return static_cast<const RunningDocument*>(subreport)->hasIncompleteDataSource();
    };
    return std::ranges::any_of(dataSourceManager().dataSources(), isIncomplete) ||
           std::ranges::any_of(subdocuments(), hasIncomplete);
}

// --- Opening and closing

ErrorNumber RunningDocument::openDocument(TextView path, AccessMode mode, bool useTemporaryCopy) {
    if (ErrorNumber error = PagedDocument::openDocument(path, mode, useTemporaryCopy)) {
        // Also tries to read a plain file as an older report after `oleFailed`, because `CZDoc` returns this
        // error for all plain files that aren't opened for editing.
        const bool isPlainFile =
            error == errors::oleFailed && !path.empty() && StgIsStorageFile(path) == S_FALSE;
        if (error != reportOfChunkedFormat && !isPlainFile) return error;
        error = loadLegacyReport(path, mode == AccessMode::withoutSavedData);
        reportError(error);
        if (error) return error;
    }
    if (!path.empty() && !isSubreport()) reimportSubreports();
    return errors::none;
}

// Loads a report of version 4 or earlier into a temporary storage, so that the old file doesn't change until
// a save replaces it. Without a path, reads a copy of the document's own storage.
ErrorNumber RunningDocument::loadLegacyReport(TextView path, bool discardSavedData) {
    const TimingScope timing(timingStatistics(), TimingCategory::load);
    const LoadPlace place;
    clearCurrentError();
    const ErrorNumber error = guarded([&] {
        CountedPtr<IStorage> temporary;
        const DWORD mode = stgm::create | stgm::transacted | stgm::readWrite | stgm::shareExclusive;
        COleException::throwIfFailed(StgCreateDocfile({}, mode, temporary.out()));
        if (path.empty()) {
            COleException::throwIfFailed(rootStorage()->CopyTo(temporary.get()));
            return loadLegacyReportStorage(*this, *temporary, discardSavedData);
        }
        setRootStorage(std::move(temporary));
        SetPathName(path);
        return loadLegacyReportFile(*this, path, discardSavedData);
    });
    if (!error) {
        SetTitle(title());
        return errors::none;
    }
    deleteContents();
    if (!path.empty()) {
        setRootStorage(nullptr);
        SetPathName({});
    }
    return error;
}

void RunningDocument::closeDocument() {
    const ClosingReport closing(*this);
    PagedDocument::closeDocument();
}

void RunningDocument::deleteContents() {
    const ClosingReport closing(*this);
    PagedDocument::deleteContents();
}

void RunningDocument::reportEnding() {
    deleteExportRequests();
    PagedDocument::reportEnding();
}

void RunningDocument::reportLoadSaveFailure(TextView, const CException& exception, bool, LONG) {
    // Records the cause of the error that callers get, because some failures are reported only here.
    errorCodeFromException(exception).ignore();
}

void RunningDocument::setSavePreviewPicture(bool on) {
    setOptionWord(on);
    if (on) {
        makePreviewPicture();
    } else if (summaryInfo()) {
        summaryInfo()->setThumbnail({});
    }
}

}  // namespace varnock
