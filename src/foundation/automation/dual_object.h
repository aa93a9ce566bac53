// Automation objects that hosts call through a function table, by name or by number.
#pragma once

#include "foundation/automation/com_object.h"
#include "platform/com/automates.h"

namespace varnock {

// An interface that only this library's objects have, to find the C++ object behind a host's interface
// pointer.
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

    // These return null if the object has no dual interface.
    const IID* getDualInterfaceId() const;
    CountedPtr<ITypeInfo> getTypeInfo() const;
};

// Returns the object behind a host's interface, or null if it isn't an object of this library.
CCmdTarget* getCZObjectFromUnknown(IUnknown* unknown);

// An automation object that is created for a host and deleted with its last reference.
class CZDualWrapperObject : public CZDualObject {
    VARNOCK_RUNTIME_CLASS(CZDualWrapperObject)

    explicit CZDualWrapperObject(OwnerDocument* document) : document_(document) {}

    bool deleteOnFinalRelease() const override { return true; }
    OwnerDocument* getOwnerDocument() const override { return document_; }

private:
    OwnerDocument* document_;
};

// Gives a host an interface of a new object. If the object lacks the interface, it is deleted.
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
