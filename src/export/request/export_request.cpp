// The state of a request, and printing.
#include "export/request/export_request.h"

#include "export/export_errors.h"
#include "export/request/export_dialogs.h"
#include "export/request/failed_formula.h"
#include "export/request/row_walk.h"
#include "export/request/running_report.h"
#include "export/request/variant_arguments.h"
#include "fields/definitions/formula_field.h"
#include "format/jobs/paged_document.h"
#include "foundation/automation/com_errors.h"
#include "foundation/errors/error_description.h"
#include "foundation/text/message_texts.h"
#include "foundation/text/number_text.h"
#include "model/report/report_definition.h"
#include "platform/ui/host_windows.h"
#include "records/parameters/run_parameters.h"
#include "records/source/source_errors.h"
#include "rows/progress/status_sinks.h"

namespace varnock {

// Runs a host's jobs on the document one at a time, and turns their outcome into a status and an
// HRESULT. `run` is the frame: it marks the job as in progress, calls the work, and ends with
// `completed` or through `fail`. The work first sets up the view in `report_`, then creates a job
// context and registers it there as the active job. A cancel is only a request to the document,
// which the job's outcome reflects later.
ExportRequest::ExportRequest(PagedDocument& document)
    : document_(document), report_(std::make_unique<RunningReport>(document)) {}

// Defined here because the header only declares `RunningReport` and `RowWalk`, and `unique_ptr`
// needs the complete types to delete them.
ExportRequest::~ExportRequest() = default;

void ExportRequest::setStatus(PrintingProgress status) {
    // The exchange returns the old status in the same step, so `endJob` runs only when a job
    // really ends. A print dialog that is cancelled before any job has started sets the status
    // without it.
    const bool wasRunning = status_.exchange(status) == PrintingProgress::inProgress;
    // Prevents hosts from changing the main report even if a subreport runs alone, because both share pages,
    // parameters and the printer.
    if (status == PrintingProgress::inProgress) {
        document_.rootReport().suspendSections();
    } else if (wasRunning) {
        document_.endJob();
    }
}

HRESULT ExportRequest::run(const PageRequestContext* view, const IID& caller, const Work& work) {
    // Refuses the call, because a host's event handler must not replace the run of the job that called it.
    if (status_ == PrintingProgress::inProgress) return returnHResult(E_ACCESSDENIED);
    RDReportDefinition* const report = document_.reportDefinition();
    if (!report) return returnHResult(E_POINTER);
    // Declared outside the `if` so that it exists until `run` returns. It stays empty if the
    // viewer's selection has the same text as the report's own.
    std::optional<ViewerSelection::Question> viewers;
    if (view && !view->selection.empty() &&
        view->selection != report->getSpecialFormula(SpecialFormula::recordSelection)->text())
        viewers.emplace(*report, view->selection);
    const JobScope scope(document_.jobCancel());
    document_.followLogon();
    setStatus(PrintingProgress::inProgress);
    // `fail` judges the outcome by the current error chain, so errors of an earlier job must not
    // remain in it.
    clearCurrentError();
    if (ErrorNumber error = guarded(work)) {
        // Returns userCancelled for any error after a cancel, because the cancel may have caused the error.
        return fail(caller, isJobCancelled() ? setError(errors::userCancelled) : error);
    }
    setStatus(PrintingProgress::completed);
    return S_OK;
}

// Reads the records while setting up the view, unlike `print`, and starts `work` only if that
// succeeds.
HRESULT ExportRequest::runOnPages(const PageRequestContext* view, const IID& caller, const PageWork& work) {
    return requireAnswer(caller, run(view, caller, [&] {
                             const ErrorNumber error =
                                 report_->setUpView(view, enableParameterPrompting, true);
                             return error ? error : workOnPages(work);
                         }));
}

HRESULT ExportRequest::requireAnswer(const IID& caller, HRESULT result) const {
    // `run` returns S_OK both for success and for a cancel, so only the status tells them apart.
    // Failures pass unchanged, such as E_ACCESSDENIED for a nested call.
    if (failed(result) || status_ != PrintingProgress::cancelled) return result;
    return setComErrorFromEngineError(caller, setError(errors::userCancelled));
}

ErrorNumber ExportRequest::workOnPages(const PageWork& work) {
    ExportPageJobContext job(report_->source(), report_->parameters());
    // Declared after `job` and therefore destroyed before it, so the report doesn't keep a job
    // that no longer exists.
    const RunningReport::ActiveJob active(*report_, job);
    return work(job);
}

HRESULT ExportRequest::fail(const IID& caller, ErrorNumber error) {
    const CZErrorInfoPtr chain = ensureCurrentError(error);
    // Reports a missing parameter value as a failure if there is no user to ask. After a cancel, hosts get
    // S_OK, and would expect the exported file.
    const bool isCancel =
        chain && chain->hasCode(errors::userCancelled) && !chain->hasCode(errors::nobodyToAsk);
    setStatus(isCancel ? PrintingProgress::cancelled : PrintingProgress::failed);
    // Comes after `setStatus`, which may call `endJob`, so that the chain of this failure is the
    // current error whatever happened there.
    setCurrentError(chain).ignore();
    if (isCancel) return S_OK;
    if (chain && chain->hasCode(sourceErrors::firstPass)) report_->undoUnfinishedRefresh();
    // Without a chain, the formula is empty and the function returns below. The later `*chain`
    // relies on this.
    const CString formula = chain ? describeFailedFormula(*chain, document_.rootData()) : CString();
    // Doesn't name the formula for errors that hosts get as a standard result code, which has no text.
    if (formula.empty() || error == errors::memoryFull || error == errors::notImplemented)
        return setComErrorFromEngineError(caller, error);

    constexpr LONG detailsMessage = 4445;
    CString message, details;
    const ErrorNumber number = getErrorMessageText(chain, message);
    loadFormattedMessage(details, detailsMessage, formula);
    return raiseAutomationError(caller, number, describeError(*chain) + u"\n" + details);
}

// Unlike `fail`, doesn't look at the error chain, so the status is `failed` even if the chain
// contains a cancel.
HRESULT ExportRequest::failWithMessage(const IID& caller, ErrorNumber message) {
    setStatus(PrintingProgress::failed);
    return setComErrorFromMessage(caller, message);
}

// This and the next two functions each ask for the counts anew. While a job runs, their numbers
// needn't belong to the same moment.
LONG ExportRequest::getRecordsRead() {
    return static_cast<LONG>(report_->counts().read);
}

LONG ExportRequest::getRecordsSelected() {
    return static_cast<LONG>(report_->counts().selected);
}

LONG ExportRequest::getRecordsPrinted() {
    return static_cast<LONG>(report_->counts().printed);
}

// Returns without waiting for the job. The status changes only when the work returns, and work
// that still ends without an error counts as completed.
void ExportRequest::cancelPrinting() {
    document_.jobCancel().request();
}

HRESULT ExportRequest::setDialogParentWindow(const IID& caller, Handle window) {
    // 0 skips the check, because it stands for no parent. An invalid window leaves the previous
    // one in place.
    if (window && !isHostWindow(window)) {
        return setComErrorFromMessage(caller, errors::invalidParentWindow);
    }
    parentWindow_ = window;
    return S_OK;
}

HRESULT ExportRequest::printOut(const VARIANT& promptUser, const VARIANT& numberOfCopy,
                                const VARIANT& collated, const VARIANT& startPageN, const VARIANT& stopPageN,
                                const IID& caller, TextView printFileName) {
    constexpr LONG toTheEnd = -1;
    const std::optional<bool> prompts = flagArgument(promptUser, true);
    const std::optional<bool> collates = flagArgument(collated, true);
    const std::optional<LONG> copies = integerArgument(numberOfCopy, 1);
    const std::optional<LONG> start = integerArgument(startPageN, 1);
    const std::optional<LONG> stop = integerArgument(stopPageN, toTheEnd);
    if (!prompts || !collates || !copies || !start || !stop) return returnHResult(DISP_E_TYPEMISMATCH);
    // The upper limit keeps the number of copies within a WORD: 70000 would otherwise become 4464.
    // A last page of 0 is refused, while -1 passes.
    if (*start < 1 || (*stop < 1 && *stop != toTheEnd) || *copies < 1 || *copies > 0xFFFF) {
        // Called only to set the error information.
        raiseAutomationError(caller, errors::none,
                             u"Between 1 and 65535 copies are possible. Pages are numbered from 1, and -1 as "
                             u"the last page means all pages.");
        return returnHResult(E_INVALIDARG);
    }
    // As a DWORD, the last page -1 becomes 4294967295, so `print` needs no special case when it
    // compares the first page with the last.
    const PrintOptions options{static_cast<DWORD>(*start), static_cast<DWORD>(*stop), *collates,
                               static_cast<WORD>(*copies), printFileName};
    return print(nullptr, options, *prompts, caller);
}

HRESULT ExportRequest::printWithDialog(const PageRequestContext* view, const IID& caller) {
    return print(view, {}, true, caller);
}

HRESULT ExportRequest::print(const PageRequestContext* view, PrintOptions options, bool prompt,
                             const IID& caller) {
    if (!document_.reportDefinition()) return returnHResult(E_POINTER);
    // Without a printer, returns success before asking the user, and leaves the status as it was.
    if (!document_.reportDefinition()->page().printer()) return S_OK;
    ExportDialogs* dialogs = exportDialogs();
    // `options` is a copy, which the dialog may change. Without dialogs, a prompt counts as
    // cancelled.
    if (prompt && !(dialogs && dialogs->choosePrintOptions(document_, parentWindow_, options)))
        return fail(caller, setError(errors::userCancelled));
    // Checked only now, because the dialog may have changed the range. `printOut` lets a range
    // such as 5 to 3 through to this point.
    if (options.startPage > options.stopPage) {
        raiseAutomationError(caller, errors::none,
                             u"The first page to print is " + formatShortDecimal(options.startPage) +
                                 u", and the last only " + formatShortDecimal(options.stopPage) + u".");
        return returnHResult(E_INVALIDARG);
    }
    return run(view, caller, [&] {
        const Printer& printer = *document_.reportDefinition()->page().printer();
        // Checks the printer first, so that an unsuitable one ends the job before the view is set
        // up.
        if (ErrorNumber error = ExportPrintJobContext::checkPrinter(printer, options)) return error;
        // Doesn't read the records yet: the job reads them once it is certain that it can print.
        if (ErrorNumber error = report_->setUpView(view, enableParameterPrompting, false)) return error;
        ExportPrintJobContext job(report_->source(), report_->parameters());
        // The function lets the report ask the job for the number of printed records. It refers to
        // `job`, so `active` must be destroyed first, as the order of declaration ensures.
        const RunningReport::ActiveJob active(*report_, job, [&job] { return job.recordsPrinted(); });
        // The job holds the sink, which keeps the progress visible until the job lets go of it.
        // The sink may be null.
        if (dialogs && displayProgressDialog) job.progress = dialogs->showPrintProgress(job, parentWindow_);
        return job.print(options);
    });
}

}  // namespace varnock
