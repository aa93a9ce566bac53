// The run that a request's jobs work on: its parameters, its data source, and the job that is under way.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <thread>

#include "format/jobs/job_context.h"
#include "records/parameters/parameter_handle.h"
#include "records/parameters/shared_object_pool.h"

namespace varnock {

class DSSyncStatusSink;

class RunningReport {
public:
    struct Counts {
        DWORD read = 0;
        DWORD selected = 0;
        DWORD printed = 0;
    };

    // Makes a job the one that is asked, for as long as this lives.
    class ActiveJob {
    public:
        ActiveJob(RunningReport& report, ExportJobContext& job, std::function<DWORD()> recordsPrinted = {});
        ~ActiveJob();
        ActiveJob(const ActiveJob&) = delete;
        ActiveJob& operator=(const ActiveJob&) = delete;

    private:
        friend class RunningReport;

        RunningReport& report_;
        ExportJobContext& job_;
        const std::function<DWORD()> recordsPrinted_;
        const std::thread::id thread_ = std::this_thread::get_id();
        ActiveJob* former_;
    };

    explicit RunningReport(PagedDocument& document);
    ~RunningReport();

    // The values of the whole report become the run's. After a cancel the user isn't asked again until the
    // run is forgotten.
    ErrorNumber updateParameters(bool prompt);
    // Finds the view's parameters and its data source, and brings that in line with the report.
    ErrorNumber setUpView(const PageRequestContext* view, bool prompt, bool readsRecords);
    // Sets the view up with all that the formula asks about. The report has the condition only while `search`
    // runs: later runs mustn't ask for its columns.
    using Search = std::function<ErrorNumber(RDFormulaFieldDefinition& condition)>;
    ErrorNumber searchView(const PageRequestContext* view, bool prompt, TextView formula,
                           const Search& search);
    // The next one asks its questions anew, and copies what the objects with a host's rows have by then.
    void forgetRun();

    // While the database is read anew, the runs that nobody uses wait with the records that were read for
    // them. They end with the result, unless `undoRefresh` takes it back.
    struct Refresh {
        SharedObjectPool::Handles runs;
        ObservedPtr<DSReportParametersRef> wholeRun;
        bool wasPromptPending = true;
    };
    // The values of parameters are asked for anew when `prompt` is set.
    Refresh beginRefresh(bool prompt);
    ErrorNumber reopenCubes();
    void undoRefresh(Refresh refresh);
    // Reading has failed, perhaps in a subreport. The report and its subreports go back together.
    void undoUnfinishedRefresh();

    // These two are for use after a `setUpView` that has succeeded.
    DSDataSourceBase& source() const noexcept { return *run_->boundDataSource(); }
    DSReportParameters* parameters() const noexcept { return run_.get() ? &run_->parameters() : nullptr; }

    // From any thread. Only the job's own thread looks into the job: others get what it noted last.
    Counts counts();
    void countRecordsOfSource();

private:
    ErrorNumber resolveView(const PageRequestContext* view, bool prompt);
    ErrorNumber findDrilledSubreport(const PageRequestContext& view, bool prompt);
    // A viewer's formula selects among the records that the report has by itself, so these are read first.
    ErrorNumber readForViewer(bool prompt);
    ErrorNumber prepareSource(bool prompt, bool readsRecords);
    ErrorNumber readRecords();
    void takeRecordsBack();
    // On the job's thread, whenever it has got further.
    void poll();
    void setRun(DSReportParametersRef& run) { run_ = ParametersUse(&run); }

    PagedDocument& document_;
    // That of the whole report has the values that hosts give. It stays while views have runs of their own.
    ParametersUse wholeRun_;
    ParametersUse run_;
    bool isPromptPending_ = true;
    // Data sources may keep the sink for longer than this lives: it finds it only through `self_`.
    const std::shared_ptr<RunningReport*> self_ = std::make_shared<RunningReport*>(this);
    CountedPtr<DSSyncStatusSink> sink_;
    // For `active_` and `counts_`.
    std::mutex lock_;
    ActiveJob* active_ = nullptr;
    Counts counts_;
};

}  // namespace varnock
