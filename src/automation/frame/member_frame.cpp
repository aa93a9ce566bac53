#include "automation/frame/member_frame.h"

#include "automation/frame/explained_refusal.h"
#include "foundation/automation/com_errors.h"
#include "foundation/threads/thread_context.h"

namespace varnock::frame {

Call::Call(CCmdTarget& object, const IID& calledInterface) noexcept
    : object_(object), interface_(calledInterface) {
    if (CZThreadContext* context = getAppThreadContext()) {
        context->exchangeLastError(outerError_);
    } else {
        initPerThread();
    }
    // Clears the error information of earlier calls, which hosts could take for that of this call. Doesn't
    // wait until the member fails, because a failed job has already set error information by then.
    setErrorInfo(nullptr);
    object_.externalAddRef();
}

Call::~Call() {
    object_.externalRelease();
    if (CZThreadContext* context = getAppThreadContext()) context->exchangeLastError(outerError_);
}

HRESULT Call::failure() const noexcept {
    try {
        throw;
    } catch (const Outcome& refusal) {
        return report(refusal);
    } catch (const ExplainedRefusal& refusal) {
        return refusal.report(interface_);
    } catch (...) {
        return report(errorCodeFromCurrentException());
    }
}

HRESULT Call::report(Outcome outcome) const noexcept {
    return outcome.report(interface_);
}

HRESULT missingPointer() noexcept {
    setErrorInfo(nullptr);
    return returnHResult(E_POINTER);
}

}  // namespace varnock::frame
