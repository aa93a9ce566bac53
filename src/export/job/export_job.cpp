#include "export/job/export_job.h"

#include "export/export_errors.h"
#include "export/job/page_sink.h"
#include "export/job/record_sink.h"
#include "format/jobs/paged_document.h"
#include "foundation/errors/error_description.h"
#include "foundation/files/temp_file.h"
#include "foundation/logs/diagnostics_log.h"
#include "foundation/text/message_texts.h"
#include "model/report/report_definition.h"
#include "records/source/data_source_base.h"
#include "rows/progress/status_sinks.h"

namespace varnock {

namespace {

ExportMode exportModeOf(const BoundModules& modules) {
    if (modules.formatModule->getVersion() < ExportFormatModule::versionWithKinds) {
        const CString name = modules.format->index == 0 ? modules.formatModule->knownName() : CString();
        return name == u"x7fqv"     ? ExportMode::reportFile
               : name == u"x7frdef" ? ExportMode::definition
                                    : ExportMode::records;
    }
    switch (modules.format->kind) {
        case exportKindDefinition:
            return ExportMode::definition;
        case exportKindPages:
            return ExportMode::pages;
        case exportKindPagesInBlocks:
            return ExportMode::pagesInBlocks;
        case exportKindReportFile:
            return ExportMode::reportFile;
        default:
            return ExportMode::records;
    }
}

ErrorNumber copyIntoOutput(TextView path, ExportOutputFile& output) {
    CZFile file;
    if (ErrorNumber error = file.open(path, CFile::modeRead | CFile::shareDenyNone)) return error;
    std::vector<BYTE> part(1 << 16);
    for (std::uint32_t left = file.getLength(), count = 0; left > 0; left -= count) {
        const auto wanted = static_cast<std::uint32_t>(std::min<std::size_t>(left, part.size()));
        if (ErrorNumber error = file.read(part.data(), wanted, count)) return error;
        if (ErrorNumber error = output.write(part.data(), count)) return error;
    }
    return errors::none;
}

}  // namespace

ExportJob::ExportJob(DSDataSourceBase& source, const DSReportParameters* parameters,
                     const BoundModules& modules)
    : ExportPageJobContext(source, parameters),
      session_(modules, source.getDrillDownLevel()),
      mode_(exportModeOf(modules)) {}

ExportJob::~ExportJob() = default;

ErrorNumber ExportJob::start(ExportHandle parentWindow) {
    if (ErrorNumber error = session_.start(*document().reportDefinition(), parentWindow)) return error;
    for (const ExportFileEntry* entry : session_.format().files()) {
        std::unique_ptr<ExportOutputFile> file;
        if (ErrorNumber error = ExportOutputFile::open(*entry, static_cast<WORD>(files_.size()),
                                                       session_.destination(), file))
            return error;
        files_.push_back(std::move(file));
    }
    return errors::none;
}

ErrorNumber ExportJob::process(bool& done, const bool* pause) {
    const DiagnosticsEvent event(u"Exporting Report");
    done = false;
    return guarded([&]() -> ErrorNumber {
        if (!dataSource()) return setError(errors::notSupported);
        void* const context = session_.format().context();
        if (!sink_ && (mode_ == ExportMode::pages || mode_ == ExportMode::pagesInBlocks)) {
            sink_ = std::make_unique<PageExportSink>(*this, *dataSource(), context);
        } else if (!sink_) {
            sink_ = std::make_unique<RecordExportSink>(*this, *dataSource(), context);
        }
        bool isWritten = false;
        if (ErrorNumber error = sink_->exportStep(isWritten, pause)) return error;
        if (!isWritten) return errors::none;
        if (ErrorNumber error = deliver()) return error;
        done = true;
        return errors::none;
    });
}

ErrorNumber ExportJob::runToEnd() {
    bool done = false;
    return process(done);
}

ErrorNumber ExportJob::deliver() {
    if (outputFailure_) return setErrorWithCause(errors::exportFailed, outputFailure_);
    if (mode_ == ExportMode::reportFile) {
        if (ErrorNumber error = writeReportFile()) return error;
    }
    std::vector<CString> paths;
    bool namedAFile = false;
    for (const auto& file : files_) {
        if (ErrorNumber error = file->close()) return error;
        paths.push_back(file->path());
        namedAFile |= !file->path().empty() && !file->isModuleOwned();
    }
    if (ErrorNumber error = session_.destination().exportToDestination(paths, namedAFile)) return error;
    session_.markSucceeded();
    if (progress) progress->exportEnded();
    return errors::none;
}

ErrorNumber ExportJob::writeReportFile() {
    constexpr DWORD asExport = 0x1000;
    if (files_.empty()) return setError(errors::notSupported);
    // Prepares the data, which an exported report file contains for readers who can't reach the database.
    if (ErrorNumber error = document().prepareSavedData()) return error;
    bool& verifies = document().reportDefinition()->databaseSettings.verifyOnEveryPrint;
    const auto save = [&](TextView path) {
        const bool former = std::exchange(verifies, false);
        const ErrorNumber error = guarded([&] { return document().saveToFile(path, true, asExport); });
        verifies = former;
        return error;
    };
    ExportOutputFile& output = *files_.front();
    if (output.isModuleOwned()) return save(output.path());
    // Saves to a temporary file first, because reports can only be saved under a path.
    CZTempFile copy;
    if (ErrorNumber error = copy.createTempFile({}, CFile::modeReadWrite | CFile::shareDenyNone))
        return error;
    if (ErrorNumber error = copy.close()) return error;
    if (ErrorNumber error = save(copy.name())) return error;
    return copyIntoOutput(copy.name(), output);
}

void ExportJob::noteProgress(DWORD records, DWORD total) {
    using namespace std::chrono;
    recordsExported_ = records;
    if (!progress) return;
    const steady_clock::time_point now = steady_clock::now();
    if (now - lastProgress_ < 1s && records < total) return;
    lastProgress_ = now;
    progress->recordProgress(std::min(records, total), total);
}

ExportStatus ExportJob::answer(ErrorNumber error) {
    if (error) serviceFailure_ = outputFailure_ = ensureCurrentError(error);
    return exportStatusOf(error);
}

ExportStatus ExportJob::writeOutputFile(WORD file, DWORD count, DWORD* written, const void* bytes) {
    if (written) *written = 0;
    if (file >= files_.size() || files_[file]->isModuleOwned()) return exportInvalid;
    // Checks for a cancel here as well, because a module may do most of its work after the last record.
    if (isJobCancelled()) return exportCancelled;
    const ExportStatus status = answer(files_[file]->write(bytes, count));
    if (written && status == exportDone) *written = count;
    return status;
}

ExportStatus ExportJob::seekOutputFile(WORD file, WORD origin, std::int64_t offset, std::uint64_t* position) {
    if (file >= files_.size() || files_[file]->isModuleOwned() || origin > exportFromEnd)
        return exportInvalid;
    std::uint64_t reached = 0;
    const ExportStatus status = answer(files_[file]->seek(origin, offset, reached));
    if (position) *position = reached;
    return status;
}

ErrorNumber ExportJob::errorOfFormatModule(ExportStatus status, void* context) {
    if (status == exportDone) {
        serviceFailure_.reset();  // the module has succeeded without the failed service
        return errors::none;
    }
    if (status == exportCancelled) return setError(errors::exportFailed, setError(errors::userCancelled));
    CString text = session_.format().errorText(context);
    // Uses the error of the failed service, such as a full disk, if the module has no text.
    if (text.empty() && serviceFailure_) {
        text = serviceFailure_->detail();
        if (text.empty()) text = describeError(*serviceFailure_);
    }
    if (text.empty() && status == exportOutOfMemory) text = messageText(errors::memoryFull.value());
    return setErrorWithCause(errors::exportFailed, serviceFailure_, text);
}

}  // namespace varnock
