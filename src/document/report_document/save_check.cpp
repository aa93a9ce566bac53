// Completes the data before a save. A file gets a report's data only if all of it is complete and up to date.
// If the data can't be updated, for instance without the database, the file gets the records that were read
// before.
#include "document/report_document/running_document.h"
#include "format/jobs/job_context.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/message_box.h"
#include "model/report/report_change.h"
#include "platform/threads/job_cancel.h"
#include "records/document/report_view.h"
#include "records/manager/data_source_manager.h"
#include "records/parameters/shared_object_pool.h"
#include "records/source/data_source_base.h"
#include "records/source/source_errors.h"

namespace varnock {

namespace {

constexpr LONG refreshCaption = 17127;
constexpr LONG refreshQuestion = 17182;

// Gives the data sources access to the formatted pages of one run.
class PooledRunView final : public ReportView {
public:
    explicit PooledRunView(DSReportParameters& parameters) : parameters_(parameters) {}

    DSReportParameters& parameters() const override { return parameters_; }
    ErrorNumber findFirstPage(DSDataSourceBase& source, ReadPosition& position) override {
        if (const auto pages = pagesOf(source)) position = pages->findPage(1)->start.position;
        return errors::none;
    }
    bool knowsLastPage(const DSDataSourceBase& source) const override {
        const auto pages = pagesOf(source);
        return pages && pages->isLastPageKnown();
    }
    ErrorNumber formatToEnd(DSDataSourceBase& source) override {
        // Formats the pages as a job, unless the save belongs to one. Otherwise, a subreport that is read
        // again would discard them, and the save would end without the remaining data.
        PagedDocument& document = PagedDocument::of(source);
        const bool isInJob = document.rootReport().isProcessing();
        if (!isInJob) document.rootReport().suspendSections();
        // Marks this thread as working for the job, so that refused calls of event handlers name the reason.
        const JobScope scope(jobStopToken());
        const ErrorNumber error = guarded([&]() -> ErrorNumber {
            ExportPageJobContext job(source, &parameters_);
            PFPageGenerator* generator = nullptr;
            if (ErrorNumber failed = job.getGenerator(generator)) return failed;
            return generator->formatPagesUntil();
        });
        if (!isInJob) document.endJob();
        return error;
    }

private:
    std::shared_ptr<FormattedPageCache> pagesOf(const DSDataSourceBase& source) const {
        return PagedDocument::of(source).findViewFormatInfo(source, &parameters_);
    }

    DSReportParameters& parameters_;
};

// Whether a run has failed because it shows a group that a viewer has opened, but that no longer exists. A
// file doesn't need it.
bool isForMissingGroup(ErrorNumber failure) {
    const CZErrorInfoPtr reason = ensureCurrentError(failure);
    return reason->hasCode(sourceErrors::noSuchLevel) || reason->hasCode(sourceErrors::findingGroup);
}

}  // namespace

void RunningDocument::broadcastSaveState(bool complete) {
    CZChangeData state(complete);
    notifyChange(nullptr, static_cast<DWORD>(ReportChange::saveState), &state);
}

ErrorNumber RunningDocument::prepareDataSourcesForSave() {
    // Prevents changes by hosts during the checks, which may add fields to the report.
    const Operation operation(*this);
    CZErrorInfoPtr first;
    for (DataDocument* document : allDocuments()) {
        const ErrorNumber error = document->dataSourceManager().checkForSavedDataChanges();
        if (error && !first) first = ensureCurrentError(error);
    }
    return first ? setCurrentError(first) : errors::none;
}

ErrorNumber RunningDocument::refreshPooledParameters(bool& allDone, bool& processed, bool really) {
    // Holds references to the runs, because running a report may add runs to the pool and delete unused ones.
    std::vector<ParametersUse> runs;
    for (const auto& handle : getSharedObjectPool().handles()) runs.emplace_back(handle.get());
    allDone = processed = !runs.empty();

    const ErrorNumber error = guarded([&]() -> ErrorNumber {
        for (const ParametersUse& run : runs) {
            if (!run || !run->getOwner()) continue;
            PooledRunView view(run->parameters());
            bool runProcessed = false;
            const ErrorNumber failure = run->getOwner()->dataSourceManager().prepareDataForParameters(
                view, allDone, runProcessed, processed, really);
            if (failure && run && run->isDrillDown() && isForMissingGroup(failure)) {
                clearCurrentError();
                continue;
            }
            if (failure) return failure;
            processed = processed && runProcessed;
            if (!allDone) break;
            // Makes the run hold its new data source, which would otherwise be released as unused below.
            DSDataSourceBase* source = nullptr;
            if (ErrorNumber unbound = run ? run->findDataSource(source) : errors::none) return unbound;
        }
        return errors::none;
    });
    if (error || !allDone || !processed) return error;

    dataSourceManager().releaseUnreachableDataSources();
    dataSourceManager().releaseUnusedDataSources();
    dataSourceManager().releaseIdleDataSources();
    dataSourceManager().markChanged(true);
    return errors::none;
}

ErrorNumber RunningDocument::prepareSavedData() {
    if (ErrorNumber error = prepareDataSourcesForSave()) return error;
    bool allDone = false;
    bool processed = false;
    return refreshPooledParameters(allDone, processed, true);
}

ErrorNumber RunningDocument::completeData(bool isIncomplete, bool& isWhole) {
    isWhole = false;
    // Returns no error, because a failed check must not cancel the save.
    if (prepareDataSourcesForSave() || dataSourceManager().dataSourceCount() == 0 ||
        getSharedObjectPool().empty())
        return errors::none;
    bool allDone = false;
    bool processed = false;
    // Asks the user whether to read missing data only if the report has changed since all its data was ready
    // for a save.
    if (!isIncomplete && anyModified() && !dataSourceManager().allChanged(true)) {
        if (refreshPooledParameters(allDone, processed, false)) return errors::none;
        isWhole = allDone && processed;
        if (isWhole) return errors::none;
        const MessageBoxButton answer = messageBoxFromIds(
            refreshCaption, refreshQuestion, messageBoxStyle::yesNoCancel | messageBoxStyle::question);
        if (answer == MessageBoxButton::cancel) return errors::userCancelled;
        if (answer != MessageBoxButton::yes) return errors::none;
    }
    if (ErrorNumber error = refreshPooledParameters(allDone, processed, true)) return error;
    isWhole = allDone && processed;
    return errors::none;
}

bool RunningDocument::checkSavedDataBeforeSave() {
    if (!getSaveDataWithReport()) return true;
    followLogon();
    const bool isIncomplete = hasIncompleteDataSource();
    if (isIncomplete) broadcastSaveState(false);
    bool isWhole = false;
    const ErrorNumber error = completeData(isIncomplete, isWhole);
    // Releases the columns that only former records needed. If they disappeared while the file is written,
    // its records would refer to other columns, because a file numbers them.
    for (DataDocument* document : allDocuments()) document->dataSourceManager().resetDataSetStates();
    if (isIncomplete) broadcastSaveState(true);
    leavesOutData_ = !isWhole && !dataSourceManager().hasRecords();
    return error != errors::userCancelled;
}

}  // namespace varnock
