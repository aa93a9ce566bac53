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
    require(
        !document.isInOperation(), E_ACCESSDENIED,
        u"The report is in the middle of a change or a save. Whoever hears of that may look at the report, "
        u"and change it afterwards.");
}

void requireNoJob(const RDReportDocument& document) {
    if (document.isProcessing()) refuseDuringJob();
    requireNoOperation(document);
}

void refuseDuringJob() {
    // Chooses the advice: a call on a thread that works for a job comes from one of the job's events.
    refuse(E_ACCESSDENIED,
           isInJob()
               ? u"A job runs the report, and its events can't do this: do it before the job or after it. "
                 u"Events may set report variables, and the format event of a section may change that "
                 u"section, its fields and its texts, but not add or delete any. What changes lines and "
                 u"boxes from record to record is their ConditionFormula."
               : u"Another thread runs the report: wait for the end of its job. Meanwhile, only "
                 u"CancelPrinting and the counts and progress of PrintingStatus may be called.");
}

}  // namespace varnock
