// A simple base class for objects with a single automation interface.
#pragma once

#include <atomic>

#include "platform/com/unknown.h"

namespace varnock {

// An object with the given interface. It has no references at first, and is deleted by the last Release.
template <class Interface>
class InterfaceObject : public Interface {
public:
    HRESULT QueryInterface(const IID& id, void** out) override {
        if (!out) return E_POINTER;
        *out = nullptr;
        if (!(id == IUnknown::iid) && !(id == Interface::iid)) return E_NOINTERFACE;
        *out = static_cast<Interface*>(this);
        AddRef();
        return S_OK;
    }
    ULONG AddRef() override { return uses_.fetch_add(1, std::memory_order_relaxed) + 1; }
    ULONG Release() override {
        const ULONG left = uses_.fetch_sub(1, std::memory_order_acq_rel) - 1;
        if (left == 0) delete this;
        return left;
    }

protected:
    InterfaceObject() = default;
    InterfaceObject(const InterfaceObject&) = delete;
    InterfaceObject& operator=(const InterfaceObject&) = delete;
    virtual ~InterfaceObject() = default;

private:
    std::atomic<ULONG> uses_ = 0;
};

}  // namespace varnock
