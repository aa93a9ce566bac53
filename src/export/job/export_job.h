// One run of one view of a report through a format module and a destination module.
#pragma once

#include <chrono>

#include "export/job/export_session.h"
#include "export/job/output_files.h"
#include "format/jobs/job_context.h"
#include "foundation/errors/error_chain.h"

namespace varnock {

class ExportSink;

// What the format module is fed with.
enum class ExportMode { definition, records, pages, pagesInBlocks, reportFile };

// A job that ends before it is done leaves no file, and tells its modules of a failure.
class ExportJob final : public ExportPageJobContext {
public:
    ExportJob(DSDataSourceBase& source, const DSReportParameters* parameters, const BoundModules& modules);
    ~ExportJob() override;

    // Starts the modules and opens the files.
    ErrorNumber start(ExportHandle parentWindow);
    // Until all is delivered, or until `pause` is set: a later call then goes on. A cancel is userCancelled.
    ErrorNumber process(bool& done, const bool* pause = nullptr);
    ErrorNumber runToEnd();

    // Hears how far the export has come, beside the data source's own sink; may be none.
    CountedPtr<DSStatusSink> progress;
    DWORD recordsExported() const noexcept { return recordsExported_; }

    // --- For sinks.
    ExportMode mode() const noexcept { return mode_; }
    ExportSession& session() noexcept { return session_; }
    void noteProgress(DWORD records, DWORD total);
    ExportStatus writeOutputFile(WORD file, DWORD count, DWORD* written, const void* bytes);
    ExportStatus seekOutputFile(WORD file, WORD origin, std::int64_t offset, std::uint64_t* position);
    // Why a service failed. The module learns only a status, and may then give up.
    void noteFailure(ErrorNumber error) { serviceFailure_ = ensureCurrentError(error); }
    // The error for what the format module has answered to a call with that context.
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
    // A write that has failed: output with a gap isn't delivered, whatever the module answers.
    CZErrorInfoPtr outputFailure_;
    DWORD recordsExported_ = 0;
    std::chrono::steady_clock::time_point lastProgress_ = std::chrono::steady_clock::now();
};

}  // namespace varnock
