// The run that a request's jobs work on: its parameters, its data source, and the job that is under way.
#pragma once

#include <functional>
#include <mutex>

#include "format/jobs/job_context.h"
#include "records/parameters/parameter_handle.h"

namespace varnock {

class DSSyncStatusSink;

class RunningReport {
public:
    struct Counts {
        DWORD read = 0;
        DWORD selected = 0;
        DWORD printed = 0;
    };

    // Makes a job the one that is cancelled and asked, for as long as this lives.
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
        ActiveJob* former_;
    };

    explicit RunningReport(PagedDocument& document);
    ~RunningReport();

    // The values of the whole report become the run's. After a cancel the user isn't asked again until the
    // run is forgotten.
    ErrorNumber updateParameters(bool prompt);
    // Finds the view's parameters and its data source, and brings that in line with the report.
    ErrorNumber setUpView(const PageRequestContext* view, bool prompt, bool readsRecords);
    void forgetRun();

    // These two after a set-up that has succeeded.
    DSDataSourceBase& source() const noexcept { return *run_->boundDataSource(); }
    DSReportParameters* parameters() const noexcept { return run_.get() ? &run_->parameters() : nullptr; }

    ExportJobContext* activeJob() const noexcept { return active_ ? &active_->job_ : nullptr; }
    // From any thread.
    void cancel();
    const Counts& counts();
    void countRecordsOfSource();

private:
    ErrorNumber resolveView(const PageRequestContext* view, bool prompt);
    ErrorNumber findDrilledSubreport(const PageRequestContext& view, bool prompt);
    ErrorNumber prepareSource(bool prompt, bool readsRecords);
    ErrorNumber readRecords();
    void setRun(DSReportParametersRef& run) { run_ = ParametersUse(&run); }

    PagedDocument& document_;
    ParametersUse run_;
    bool isPromptPending_ = true;
    CountedPtr<DSSyncStatusSink> sink_;
    std::mutex cancelLock_;
    ActiveJob* active_ = nullptr;
    Counts counts_;
};

}  // namespace varnock
