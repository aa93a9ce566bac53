// An export of one view of a report through a format module and a destination module.
#pragma once

#include <chrono>

#include "export/job/export_session.h"
#include "export/job/output_files.h"
#include "format/jobs/job_context.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

class ExportSink;

// The kind of data that the format module gets.
enum class ExportMode { definition, records, pages, pagesInBlocks, reportFile };

// If a job is deleted before it is done, it leaves no file, and its modules are told of a failure.
class ExportJob final : public ExportPageJobContext {
public:
    ExportJob(DSDataSourceBase& source, const DSReportParameters* parameters, const BoundModules& modules);
    ~ExportJob() override;

    // Starts the modules and opens the files.
    ErrorNumber start(ExportHandle parentWindow);
    // Exports until everything is delivered, or pauses if `pause` is set; the next call then continues. After
    // a cancel, the returned error or one of its causes is userCancelled.
    ErrorNumber process(bool& done, const bool* pause = nullptr);
    ErrorNumber runToEnd();

    // Is notified of the export's progress, in addition to the data source's own sink. May be null.
    CountedPtr<DSStatusSink> progress;
    DWORD recordsExported() const noexcept { return recordsExported_; }

    // --- Called by sinks.
    ExportMode mode() const noexcept { return mode_; }
    ExportSession& session() noexcept { return session_; }
    void noteProgress(DWORD records, DWORD total);
    ExportStatus writeOutputFile(WORD file, DWORD count, DWORD* written, const void* bytes);
    ExportStatus seekOutputFile(WORD file, WORD origin, std::int64_t offset, std::uint64_t* position);
    // Stores why a service failed. The module only gets a status, and may then give up.
    void noteFailure(ErrorNumber error) { serviceFailure_ = ensureCurrentError(error); }
    // Converts the status that the format module has returned for this context to an error.
    ErrorNumber errorOfFormatModule(ExportStatus status, void* context);

private:
    ErrorNumber deliver();
    ErrorNumber writeReportFile();
    ExportStatus answer(ErrorNumber error);

    ExportSession session_;
    const ExportMode mode_;
    std::vector<std::unique_ptr<ExportOutputFile>> files_;
    std::unique_ptr<ExportSink> sink_;
    CZErrorInfoPtr serviceFailure_;
    // The error of a failed write. Output with a gap isn't delivered, whatever the module returns.
    CZErrorInfoPtr outputFailure_;
    DWORD recordsExported_ = 0;
    std::chrono::steady_clock::time_point lastProgress_ = std::chrono::steady_clock::now();
};

}  // namespace varnock
