// Gives the format module the data of one report or subreport, and receives the module's calls.
#pragma once

#include "export/job/export_services.h"
#include "records/source/data_source_base.h"

namespace varnock {

// Exports one report or subreport. A sink that is deleted during the module's job ends that job, unless the
// module has failed.
class ExportSink {
public:
    // `context` is the module's context for this report.
    ExportSink(ExportJob& job, DSDataSourceBase& source, void* context);
    virtual ~ExportSink();
    ExportSink(const ExportSink&) = delete;
    ExportSink& operator=(const ExportSink&) = delete;

    // The first call reads the records and starts the module's job. The call that sets `done` has ended the
    // job.
    ErrorNumber exportStep(bool& done, const bool* pause);

    // --- Called by the module through its table of functions (callback_table.cpp).
    ExportJob& job() const noexcept { return job_; }
    ExportServices& services() noexcept { return services_; }
    virtual ExportStatus getRecordPosition(ExportRecordPosition* position) = 0;
    virtual ExportStatus exportSubreport(const ExportSubreportRecord*, void* /*context*/) {
        return exportFailed;
    }
    virtual ExportStatus printPage(ExportHandle /*deviceContext*/) { return exportFailed; }

protected:
    // Passes the data to the module until all is exported, which sets `done`, or until `*pause` is set.
    virtual ErrorNumber runRecords(bool& done, const bool* pause) = 0;

    // Calls an entry point with the module's context.
    template <class Entry, class... Arguments>
    ErrorNumber callModule(const Entry& entry, Arguments... arguments) {
        return job_.errorOfFormatModule(module_.invoke(entry, context_, arguments...), context_);
    }

    ExportJob& job_;
    const DataSourceUse source_;
    ExportFormatModule& module_;
    const ExportFormatModule::Entries& entries_;
    void* const context_;
    RecordCursor cursor_;
    DWORD totalRecords_ = 0;

private:
    ErrorNumber readRecords();
    ErrorNumber startFormatJob();

    ExportServices services_;
    std::optional<ScopedHandle> measuringContext_;
    ExportCallbacks callbacks_{};
    bool hasBegun_ = false;
    bool owesEndJob_ = false;
};

// Creates the functions that the module can call. With `forPages`, most services return a failure.
ExportCallbacks makeCallbackTable(ExportSink& sink, ExportHandle measuringContext, bool forPages);

}  // namespace varnock
