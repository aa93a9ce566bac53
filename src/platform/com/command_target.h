// The base class of all objects that hosts use through interfaces.
#pragma once

#include <atomic>
#include <memory>

#include "platform/com/dispatch.h"
#include "platform/objects/object.h"

namespace varnock {

class ConnectionPointContainer;
struct InterfaceDescription;

class CCmdTarget : public CObject {
    VARNOCK_RUNTIME_CLASS(CCmdTarget)

    CCmdTarget() noexcept;
    CCmdTarget(const CCmdTarget&) = delete;
    CCmdTarget& operator=(const CCmdTarget&) = delete;
    ~CCmdTarget() override;

    // Adds a reference. The count starts at 0, so the code that creates an object must add the first one.
    ULONG internalAddRef() noexcept { return ++count_; }
    // Removes a reference. Calls onFinalRelease after the last one, which usually deletes the object.
    ULONG internalRelease();
    ULONG referenceCount() const noexcept { return count_; }

    // These are called by AddRef, Release and QueryInterface of all interfaces of the object.
    virtual ULONG externalAddRef() { return internalAddRef(); }
    virtual ULONG externalRelease() { return internalRelease(); }
    virtual HRESULT externalQueryInterface(const IID& id, void** out);
    void addRef() { externalAddRef(); }
    void release() { externalRelease(); }

    // Returns the interface, or none if the object doesn't have it.
    virtual IUnknown* getInterface(const IID& id, bool addReference);
    virtual IDispatch* getIDispatch(bool addReference);

    // Describes the interface that hosts can call both directly and by name. None if the object has no such
    // interface.
    virtual const InterfaceDescription* getDualInterface() const { return nullptr; }

    // Returns the container through which hosts connect to the object's events. Connection points add
    // themselves to it.
    ConnectionPointContainer& connectionPoints();

protected:
    // Returns the interface without adding a reference. Derived classes check their own interfaces first; see
    // Implements.
    virtual IUnknown* findInterface(const IID& id);
    virtual void onFinalRelease() { delete this; }

private:
    std::atomic<ULONG> count_{0};
    std::unique_ptr<ConnectionPointContainer> connections_;
};

// Adds interfaces to a command target, whose reference count they share:
//   class Watcher : public Implements<CCmdTarget, IPropertyNotifySink> { ... };
template <class Base, class... Interfaces>
class Implements : public Base, public Interfaces... {
public:
    using Base::Base;

    HRESULT QueryInterface(const IID& id, void** out) override {
        return this->externalQueryInterface(id, out);
    }
    ULONG AddRef() override { return this->externalAddRef(); }
    ULONG Release() override { return this->externalRelease(); }

protected:
    IUnknown* findInterface(const IID& id) override {
        IUnknown* found = nullptr;
        // Finds the requested interface. A request for `IUnknown` returns the first interface in the list.
        const bool own =
            (((id == Interfaces::iid || id == IUnknown::iid) && (found = static_cast<Interfaces*>(this))) ||
             ...);
        return own ? found : Base::findInterface(id);
    }
};

}  // namespace varnock
