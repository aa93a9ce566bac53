// Automation objects that hosts call through slots, by name or by number.
#pragma once

#include "foundation/automation/com_object.h"
#include "platform/com/automates.h"

namespace varnock {

// Leads from an interface that a host hands in to the object of this program behind it.
class IProgramObject : public IUnknown {
public:
    static constexpr IID iid{0xB74E9903, 0x4005, 0x11D1, {0x9B, 0xF0, 0x00, 0xA0, 0xC9, 0x32, 0xF7, 0xF4}};

    virtual CCmdTarget* getObject() = 0;
};

class CZDualObject : public Implements<CZCOMObject, IProgramObject, ISupportErrorInfo> {
    VARNOCK_RUNTIME_CLASS(CZDualObject)

    CCmdTarget* getObject() override { return this; }
    // S_OK for the dual interface, S_FALSE for all others.
    HRESULT InterfaceSupportsErrorInfo(const IID& id) override;

    // None without a dual interface.
    const IID* getDualInterfaceId() const;
    CountedPtr<ITypeInfo> getTypeInfo() const;
};

// The object behind a host's interface, none when it is not one of this program's.
CCmdTarget* getCZObjectFromUnknown(IUnknown* unknown);

// An automation object made for a host: it lives by references alone and belongs to a document or none.
class CZDualWrapperObject : public CZDualObject {
    VARNOCK_RUNTIME_CLASS(CZDualWrapperObject)

    explicit CZDualWrapperObject(OwnerDocument* document) : document_(document) {}

    bool deleteOnFinalRelease() const override { return true; }
    OwnerDocument* getOwnerDocument() const override { return document_; }

private:
    OwnerDocument* document_;
};

// Hands a host a new object's interface; an object that lacks the interface is gone again.
template <class Interface>
HRESULT giveInterface(CountedPtr<CCmdTarget> object, Interface** out) {
    *out = nullptr;
    if (!object) return E_OUTOFMEMORY;
    void* found = nullptr;
    const HRESULT result = object->externalQueryInterface(Interface::iid, &found);
    *out = static_cast<Interface*>(found);
    return result;
}

}  // namespace varnock
