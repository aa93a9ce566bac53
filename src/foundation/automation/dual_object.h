// Automation objects that hosts call through slots, by name or by number.
#pragma once

#include "foundation/automation/com_object.h"
#include "platform/com/interface_description.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wnon-virtual-dtor"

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

    // The interface that hosts know the object by; none in this class. Automates answers it.
    virtual const InterfaceDescription* getDualInterface() const { return nullptr; }
    const IID* getDualInterfaceId() const;
    // None when the object has no dual interface.
    CountedPtr<ITypeInfo> getTypeInfo(LCID locale) const;

    // IDispatch of the dual interface. Objects that answer to more names than their interface replace the
    // last two.
    HRESULT dispatchTypeInfo(ULONG index, LCID locale, ITypeInfo** out);
    virtual HRESULT dispatchNames(const char16_t* const* names, ULONG count, LCID locale, DISPID* ids);
    virtual HRESULT dispatchCall(DISPID id, LCID locale, WORD flags, DISPPARAMS* arguments, VARIANT* result,
                                 EXCEPINFO* exception, ULONG* argumentError);
};

// The object behind a host's interface, none when it is not one of this program's.
CCmdTarget* getCZObjectFromUnknown(IUnknown* unknown);

// Gives an automation class its dual interface; the class only writes the interface's own members:
//   class CMSections : public Automates<CZCollection, ISections> { ... };
template <class Base, class Interface>
class Automates : public Implements<Base, Interface> {
public:
    using Implements<Base, Interface>::Implements;

    const InterfaceDescription* getDualInterface() const override { return &Interface::description; }

    HRESULT GetTypeInfoCount(ULONG* count) override {
        *count = 1;
        return S_OK;
    }
    HRESULT GetTypeInfo(ULONG index, LCID locale, ITypeInfo** out) override {
        return this->dispatchTypeInfo(index, locale, out);
    }
    HRESULT GetIDsOfNames(const IID&, const char16_t* const* names, ULONG count, LCID locale,
                          DISPID* ids) override {
        return this->dispatchNames(names, count, locale, ids);
    }
    HRESULT Invoke(DISPID id, const IID&, LCID locale, WORD flags, DISPPARAMS* arguments, VARIANT* result,
                   EXCEPINFO* exception, ULONG* argumentError) override {
        return this->dispatchCall(id, locale, flags, arguments, result, exception, argumentError);
    }

protected:
    IUnknown* findInterface(const IID& id) override {
        if (id == IDispatch::iid) return static_cast<Interface*>(this);
        return Implements<Base, Interface>::findInterface(id);
    }
};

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

#pragma GCC diagnostic pop
