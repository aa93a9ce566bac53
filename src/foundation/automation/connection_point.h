// Where hosts connect their sinks for one kind of events.
#pragma once

#include <vector>

#include "platform/com/command_target.h"
#include "platform/com/interface_description.h"

namespace varnock {

// A member of the object that fires the events; its references count on that object.
class CZConnectionPoint : public Implements<CCmdTarget, IConnectionPoint> {
    VARNOCK_RUNTIME_CLASS(CZConnectionPoint)

    CZConnectionPoint(CCmdTarget& owner, const IID& eventInterface);
    ~CZConnectionPoint() override;

    const IID& getInterfaceId() const noexcept { return eventInterface_; }
    CountedPtr<IConnectionPointContainer> getContainer() const;
    virtual void onAdvise(bool connecting);
    // -1: no limit.
    virtual LONG getMaxConnections() const { return -1; }
    // The interface that the events go to; none refuses the sink.
    virtual CountedPtr<IUnknown> querySinkInterface(IUnknown& sink) const;

    // A copy, so that sinks may come and go while they are called.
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

// Events that reach their sinks by number. A sink without the event interface is called through IDispatch.
class CZEventPoint : public CZConnectionPoint {
public:
    CZEventPoint(CCmdTarget& owner, const InterfaceDescription& events)
        : CZConnectionPoint(owner, *events.id) {}

    CountedPtr<IUnknown> querySinkInterface(IUnknown& sink) const override;
    // Arguments in their order. A failing sink stops nothing.
    void fire(DISPID event, std::initializer_list<Variant> arguments = {}) const;
};

}  // namespace varnock
