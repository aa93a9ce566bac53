#include "automation/frame/explained_refusal.h"

#include "automation/frame/messages.h"
#include "foundation/automation/com_errors.h"

namespace varnock {

HRESULT ExplainedRefusal::report(const IID& calledInterface) const noexcept {
    setErrorInfo(nullptr);
    const HRESULT result = outcome.report(calledInterface);
    const ErrorNumber noMemory = guarded([&] {
        Bstr own;
        if (const CountedPtr<IErrorInfo> info = getErrorInfo()) info->GetDescription(own.out());
        // Called only to set the error information: the result is that of `outcome`.
        raiseAutomationError(calledInterface, errors::none,
                             own.view().empty() ? advice : own.string() + u'\n' + advice);
    });
    return noMemory ? E_OUTOFMEMORY : result;
}

namespace {

constexpr TextView plainNames = u"Give names without braces and signs: \"Amount\" is the name of {@Amount}.";

}  // namespace

void refuse(Outcome failure, TextView advice) {
    throw ExplainedRefusal{failure, advice};
}

void refuseUnknownName(TextView name, bool caseCounts) {
    CString advice =
        u"Nothing here is called \"" + CString(name) + (caseCounts ? u"\"; case counts." : u"\".");
    if (!name.empty() && TextView(u"{@?#%").find(name.front()) != name.npos)
        advice += u"\n" + CString(plainNames);
    refuse(refusal::invalidName, advice);
}

void requireNewName(TextView name, bool isTaken) {
    require(!name.empty(), E_INVALIDARG, u"Give it a name.");
    require(!isTaken, refusal::invalidName, u"There is already a \"" + CString(name) + u"\" here.");
}

}  // namespace varnock
