#include "automation/frame/explained_refusal.h"

#include "foundation/automation/com_errors.h"

namespace varnock {

HRESULT ExplainedRefusal::report(const IID& calledInterface) const noexcept {
    setErrorInfo(nullptr);
    const HRESULT result = outcome.report(calledInterface);
    const ErrorNumber noMemory = guarded([&] {
        Bstr own;
        if (const CountedPtr<IErrorInfo> info = getErrorInfo()) info->GetDescription(own.out());
        // Only its error information is wanted: the result is the outcome's.
        raiseAutomationError(calledInterface, errors::none,
                             own.view().empty() ? advice : own.string() + u'\n' + advice);
    });
    return noMemory ? E_OUTOFMEMORY : result;
}

void refuse(Outcome failure, TextView advice) {
    throw ExplainedRefusal{failure, advice};
}

}  // namespace varnock
