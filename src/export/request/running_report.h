// The run that a request's jobs use: its parameters, its data source, and the current job.
#pragma once

#include <cassert>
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

    // Makes `job` the current job within a scope, so that `counts` returns the numbers of its records.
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

    // Updates the parameter values for the whole report and uses them for the run. If the user cancels the
    // prompt, doesn't prompt again until `forgetRun` is called.
    ErrorNumber updateParameters(bool prompt);
    // Finds the view's parameters and data source, and updates the data source after changes of the report.
    ErrorNumber setUpView(const PageRequestContext* view, bool prompt, bool readsRecords);
    // `searchView` sets up the view with all columns that `formula` uses, and passes the formula to `search`
    // as a condition. It clears the condition afterwards, because later runs must not read its columns.
    using Search = std::function<ErrorNumber(RDFormulaFieldDefinition& condition)>;
    ErrorNumber searchView(const PageRequestContext* view, bool prompt, TextView formula,
                           const Search& search);
    // Forgets the run. The next run asks for parameter values again, and copies the current rows of objects
    // that a host supplies.
    void forgetRun();

    // The unused runs from before a refresh and their records, which are kept while the database is read
    // again. They are deleted with this struct, unless `undoRefresh` restores them.
    struct Refresh {
        SharedObjectPool::Handles runs;
        ObservedPtr<DSReportParametersRef> wholeRun;
        bool wasPromptPending = true;
    };
    // With `prompt`, the user is asked for parameter values again.
    Refresh beginRefresh(bool prompt);
    ErrorNumber reopenCubes();
    void undoRefresh(Refresh refresh);
    // Restores the records of the report and of all subreports after reading has failed, even if it failed
    // only in a subreport.
    void undoUnfinishedRefresh();

    // Call these only after a successful `setUpView`.
    DSDataSourceBase& source() const noexcept {
        assert(run_.get() && run_->boundDataSource());
        return *run_->boundDataSource();
    }
    DSReportParameters* parameters() const noexcept { return run_.get() ? &run_->parameters() : nullptr; }

    // Thread-safe. Only the job's own thread reads the current counts; other threads get the last stored
    // ones.
    Counts counts();
    void countRecordsOfSource();

private:
    ErrorNumber resolveView(const PageRequestContext* view, bool prompt);
    ErrorNumber findDrilledSubreport(const PageRequestContext& view, bool prompt);
    // Reads the report's own records first, because a viewer's formula selects among them.
    ErrorNumber readForViewer(bool prompt);
    ErrorNumber prepareSource(bool prompt, bool readsRecords);
    ErrorNumber readRecords();
    void restoreRecords();
    // Called on the job's thread when the job has made progress.
    void poll();
    void setRun(DSReportParametersRef& run) { run_ = ParametersUse(&run); }

    PagedDocument& document_;
    // `wholeRun_` has the parameter values from hosts. It exists even while views use their own runs.
    ParametersUse wholeRun_;
    ParametersUse run_;
    bool isPromptPending_ = true;
    // Gives the sink access to this object. Data sources may keep the sink longer than this object exists.
    const std::shared_ptr<RunningReport*> self_ = std::make_shared<RunningReport*>(this);
    CountedPtr<DSSyncStatusSink> sink_;
    // Protects `active_` and `counts_`.
    std::mutex lock_;
    ActiveJob* active_ = nullptr;
    Counts counts_;
};

}  // namespace varnock
