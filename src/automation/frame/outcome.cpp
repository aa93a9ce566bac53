#include "automation/frame/outcome.h"

#include "automation/frame/explained_refusal.h"
#include "foundation/automation/com_errors.h"
#include "model/document/report_document.h"
#include "platform/threads/job_cancel.h"

namespace varnock {

HRESULT Outcome::report(const IID& calledInterface) const noexcept {
    if (!isFailure()) return number_;
    try {
        switch (kind_) {
            case Kind::engineError:
                return setComErrorFromEngineError(calledInterface, number_);
            case Kind::message:
                return setComErrorFromMessage(calledInterface, number_);
            case Kind::rootCause:
                return setComErrorFromRootCause(calledInterface, number_);
            case Kind::plain:
                return returnHResult(number_);
        }
    } catch (...) {
        // Reports only E_OUTOFMEMORY, because there was no memory for the error's text.
    }
    return returnHResult(E_OUTOFMEMORY);
}

void refuse(Outcome failure) {
    throw failure;
}

void requireNoOperation(const RDReportDocument& document) {
    require(!document.isInOperation(), E_ACCESSDENIED,
            u"The report is being changed or saved. Code that is notified of this may read the report, but "
            u"can change it only afterwards.");
}

void requireNoJob(const RDReportDocument& document) {
    if (document.isProcessing()) refuseDuringJob();
    requireNoOperation(document);
}

void refuseDuringJob() {
    // Chooses the advice: a call on a thread that works for a job comes from one of the job's events.
    refuse(E_ACCESSDENIED,
           isInJob()
               ? u"A job is running the report, and event handlers can't do this: do it before or after the "
                 u"job. Event handlers may set report variables, and a handler of a section's format event "
                 u"may change that section, its fields and its texts, but not add or delete any. To change "
                 u"lines and boxes from record to record, use their ConditionFormula."
               : u"Another thread is running the report: wait for the end of its job. Meanwhile, only "
                 u"CancelPrinting and the counts and progress of PrintingStatus may be called.");
}

}  // namespace varnock
