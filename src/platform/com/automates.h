// A base class that implements the dual interface of an automation object.
#pragma once

#include "platform/com/command_target.h"
#include "platform/com/interface_description.h"

namespace varnock {

inline constexpr DISPID DISPID_NAME = -800;
// Some hosts pass this number instead of `DISPID_NAME`.
inline constexpr DISPID DISPID_HOST_NAME = static_cast<DISPID>(0x80010000);

// A base class that implements IDispatch with the description of `Interface`, so that the derived class
// implements only the members of that interface:
//   class CMSections : public Automates<CZCollection, ISections> { ... };
// A class with further members that hosts call by name overrides GetIDsOfNames and Invoke, and calls the
// functions of this class for the members of the interface.
template <class Base, class Interface>
class Automates : public Implements<Base, Interface> {
public:
    using Implements<Base, Interface>::Implements;

    const InterfaceDescription* getDualInterface() const override { return &Interface::description; }

    HRESULT GetTypeInfoCount(ULONG* count) override {
        *count = 1;
        return S_OK;
    }
    HRESULT GetTypeInfo(ULONG, LCID, ITypeInfo** out) override {
        *out = createTypeInfo(Interface::description).detach();
        return *out ? S_OK : E_OUTOFMEMORY;
    }
    HRESULT GetIDsOfNames(const IID&, const char16_t* const* names, ULONG count, LCID, DISPID* ids) override {
        return dispatchGetIDsOfNames(Interface::description, names, count, ids);
    }
    HRESULT Invoke(DISPID id, const IID&, LCID locale, WORD flags, DISPPARAMS* arguments, VARIANT* result,
                   EXCEPINFO* exception, ULONG* argumentError) override {
        if (!arguments) return E_POINTER;
        return dispatchInvoke(Interface::description, static_cast<Interface*>(this),
                              id == DISPID_HOST_NAME ? DISPID_NAME : id, locale, flags, *arguments, result,
                              exception, argumentError);
    }

protected:
    IUnknown* findInterface(const IID& id) override {
        if (id == IDispatch::iid) return static_cast<Interface*>(this);
        return Implements<Base, Interface>::findInterface(id);
    }
};

}  // namespace varnock
