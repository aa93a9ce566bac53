#include "automation/frame/outcome.h"

#include "foundation/automation/com_errors.h"
#include "model/document/report_document.h"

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
        // No memory for the text.
    }
    return returnHResult(E_OUTOFMEMORY);
}

void refuse(Outcome failure) {
    throw failure;
}

void requireNoJob(const RDReportDocument& document) {
    require(!document.isProcessing(), E_ACCESSDENIED);
}

}  // namespace varnock
