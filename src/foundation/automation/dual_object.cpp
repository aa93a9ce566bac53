#include "foundation/automation/dual_object.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZDualObject, CZCOMObject)
VARNOCK_CLASS_RECORD(CZDualWrapperObject, CZDualObject)

HRESULT CZDualObject::InterfaceSupportsErrorInfo(const IID& id) {
    const IID* const own = getDualInterfaceId();
    return own && *own == id ? S_OK : S_FALSE;
}

const IID* CZDualObject::getDualInterfaceId() const {
    const InterfaceDescription* const interface = getDualInterface();
    return interface ? interface->id : nullptr;
}

CountedPtr<ITypeInfo> CZDualObject::getTypeInfo() const {
    const InterfaceDescription* const interface = getDualInterface();
    return interface ? createTypeInfo(*interface) : CountedPtr<ITypeInfo>();
}

CCmdTarget* getCZObjectFromUnknown(IUnknown* unknown) {
    const CountedPtr<IProgramObject> own = queryInterface<IProgramObject>(unknown);
    return own ? own->getObject() : nullptr;
}

}  // namespace varnock
