// The base of every object that hosts hold through interfaces.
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

    // The object's own count. It starts at 0; whoever makes the object takes the first reference.
    ULONG internalAddRef() noexcept { return ++count_; }
    // The release that reaches 0 calls onFinalRelease; the object may be gone afterwards.
    ULONG internalRelease();
    ULONG referenceCount() const noexcept { return count_; }

    // What a host's AddRef, Release and QueryInterface on any interface of the object come to.
    virtual ULONG externalAddRef() { return internalAddRef(); }
    virtual ULONG externalRelease() { return internalRelease(); }
    virtual HRESULT externalQueryInterface(const IID& id, void** out);
    void addRef() { externalAddRef(); }
    void release() { externalRelease(); }

    // None when the object has no such interface.
    virtual IUnknown* getInterface(const IID& id, bool addReference);
    virtual IDispatch* getIDispatch(bool addReference);

    // What hosts call the object by, through slots, names or numbers; none when it has no such interface.
    virtual const InterfaceDescription* getDualInterface() const { return nullptr; }

    // Where hosts connect to the object's events; connection points enter themselves here.
    ConnectionPointContainer& connectionPoints();

protected:
    // The interface without a reference; derived classes look at their own first. See Implements.
    virtual IUnknown* findInterface(const IID& id);
    virtual void onFinalRelease() { delete this; }

private:
    std::atomic<ULONG> count_{0};
    std::unique_ptr<ConnectionPointContainer> connections_;
};

// Adds interfaces to a command target and joins their IUnknown with the object's counts:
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
        // The first interface also serves as the object's `IUnknown`.
        const bool own =
            (((id == Interfaces::iid || id == IUnknown::iid) && (found = static_cast<Interfaces*>(this))) ||
             ...);
        return own ? found : Base::findInterface(id);
    }
};

}  // namespace varnock
