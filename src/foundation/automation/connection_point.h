// Connection points, at which hosts register their sinks for one event interface.
#pragma once

#include <vector>

#include "platform/com/command_target.h"
#include "platform/com/interface_description.h"

namespace varnock {

// A member of the object that fires the events. References to it keep that object alive.
class CZConnectionPoint : public Implements<CCmdTarget, IConnectionPoint> {
    VARNOCK_RUNTIME_CLASS(CZConnectionPoint)

    CZConnectionPoint(CCmdTarget& owner, const IID& eventInterface);
    ~CZConnectionPoint() override;

    const IID& getInterfaceId() const noexcept { return eventInterface_; }
    CountedPtr<IConnectionPointContainer> getContainer() const;
    virtual void onAdvise(bool connecting);
    // -1: no limit.
    virtual LONG getMaxConnections() const { return -1; }
    // Returns the interface of the sink that will receive the events; null refuses the sink.
    virtual CountedPtr<IUnknown> querySinkInterface(IUnknown& sink) const;

    // Returns a copy of the list, because sinks may be added or removed while they are called.
    std::vector<CountedPtr<IUnknown>> sinks() const;
    bool hasSinks() const noexcept { return !sinks_.empty(); }

    ULONG externalAddRef() override;
    ULONG externalRelease() override;

    HRESULT GetConnectionInterface(IID* out) override;
    HRESULT GetConnectionPointContainer(IConnectionPointContainer** out) override;
    HRESULT Advise(IUnknown* sink, DWORD* cookie) override;
    HRESULT Unadvise(DWORD cookie) override;

protected:
    void onFinalRelease() override {}

private:
    struct Connection {
        DWORD cookie;
        CountedPtr<IUnknown> sink;
    };
    CCmdTarget& owner_;
    IID eventInterface_;
    std::vector<Connection> sinks_;
    DWORD lastCookie_ = 0;
};

// Fires events by their dispatch ids. Also accepts sinks that have IDispatch, but not the event interface.
class CZEventPoint : public CZConnectionPoint {
public:
    CZEventPoint(CCmdTarget& owner, const InterfaceDescription& events)
        : CZConnectionPoint(owner, *events.id) {}

    CountedPtr<IUnknown> querySinkInterface(IUnknown& sink) const override;
    // Sends the event to all sinks, even if one fails. `arguments` are in the order of their declaration.
    void fire(DISPID event, std::initializer_list<Variant> arguments = {}) const;
};

}  // namespace varnock
