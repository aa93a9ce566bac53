#include "model/report/named_object.h"

#include "foundation/automation/owner_document.h"
#include "platform/com/command_target.h"
#include "platform/locale/locale_settings.h"

namespace varnock {

VARNOCK_CLASS_RECORD(RDNamedObjectWithProxy, CZNamedObjectWithProxy)

bool RDNamedObjectWithProxy::setName(TextView name) {
    auto* const document = dynamic_cast<CCmdTarget*>(getDocument());
    IDispatch* const members = document ? document->getIDispatch(false) : nullptr;
    if (!members) return CZNamedObjectWithProxy::setName(name);
    const CString wanted = name;
    const char16_t* const names[] = {wanted.c_str()};
    DISPID member = 0;
    const HRESULT result = members->GetIDsOfNames(IID(), names, 1, systemDefaultLocale, &member);
    if (result == DISP_E_UNKNOWNNAME) return CZNamedObjectWithProxy::setName(name);
    return !failed(result) && member == index();
}

}  // namespace varnock
