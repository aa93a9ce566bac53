#include "export/job/export_sink.h"

#include "export/export_errors.h"
#include "format/jobs/paged_document.h"
#include "model/report/report_definition.h"
#include "rows/progress/status_sinks.h"

namespace varnock {

ExportSink::ExportSink(ExportJob& job, DSDataSourceBase& source, void* context)
    : job_(job),
      source_(&source),
      module_(job.session().format().module()),
      entries_(module_.entries()),
      context_(context),
      cursor_(source),
      services_(job, PagedDocument::of(source), context) {}

ExportSink::~ExportSink() {
    if (!owesEndJob_) return;
    services_.setCursor(nullptr);
    module_.invoke(entries_.endJob, context_);
}

ErrorNumber ExportSink::exportStep(bool& done, const bool* pause) {
    done = false;
    if (!std::exchange(hasBegun_, true)) {
        if (job_.mode() != ExportMode::definition) {
            if (ErrorNumber error = readRecords()) return error;
        }
        if (ErrorNumber error = startFormatJob()) return error;
    } else if (!owesEndJob_) {
        return setError(errors::notSupported);
    }
    // Doesn't call `endJob` after a failure: the module is only told that the export ends.
    owesEndJob_ = false;
    bool isFed = false;
    if (ErrorNumber error = runRecords(isFed, pause)) {
        return error == errors::exportFailed || error == errors::noPagesExported
                   ? error
                   : setError(errors::exportFailed, error);
    }
    owesEndJob_ = !isFed;
    if (!isFed) return errors::none;
    if (isJobCancelled()) return setError(errors::exportFailed, setError(errors::userCancelled));
    if (ErrorNumber error = callModule(entries_.endJob)) return error;
    done = true;
    return errors::none;
}

ErrorNumber ExportSink::readRecords() {
    const bool isOfMainReport = source_.get() == job_.dataSource();
    DSStatusSink* progress = isOfMainReport ? job_.progress.get() : nullptr;
    if (isOfMainReport) job_.document().beginOutput();
    if (!source_->isFirstPassComplete()) {
        if (isOfMainReport) job_.document().resetFormattedPages(true);
        if (ErrorNumber error = source_->startBackgroundProcessing(progress)) return error;
        if (!source_.get() || isJobCancelled() || source_->isHalted()) return setError(errors::userCancelled);
    }
    totalRecords_ = source_->getSavedRecordCount();
    if (progress) progress->exportingRecords(totalRecords_);

    const ErrorNumber error = guarded([&] {
        if (ErrorNumber failure = cursor_.seekAndRestore({}, nullptr)) return failure;
        // A subreport on demand begins with the shared variables of its place, as on its pages.
        const FLFormulaVariableSet* const given = source_->parameters().formulaVariables();
        if (ErrorNumber failure = given ? cursor_.getVariableSet()->copyFrom(given) : errors::none)
            return failure;
        if (ErrorNumber failure = cursor_.startRunningTotals()) return failure;
        cursor_.setPageNumber(1);
        return cursor_.setPageCount({}, 1);
    });
    if (error) return setError(errors::exportCursorFailed, error);
    services_.setCursor(&cursor_);
    return errors::none;
}

ErrorNumber ExportSink::startFormatJob() {
    const Printer* printer = job_.document().reportDefinition()->page().printer();
    const DeviceContextPtr device = printer ? printer->createContext(PrinterUse::measure) : nullptr;
    measuringContext_.emplace(device ? device : createScreenContext());
    const bool forPages = job_.mode() == ExportMode::pages || job_.mode() == ExportMode::pagesInBlocks;
    callbacks_ = makeCallbackTable(*this, measuringContext_->get(), forPages);
    return callModule(entries_.startJob, &callbacks_);
}

}  // namespace varnock
