// The connection points of an object, through which hosts connect to its events.
#pragma once

#include <vector>

#include "platform/com/command_target.h"

namespace varnock {

// The list of an object's connection points. It is a part of the object and shares its reference count.
class ConnectionPointContainer final : public IConnectionPointContainer {
public:
    explicit ConnectionPointContainer(CCmdTarget& owner) : owner_(owner) {}

    // Adds a point. A point that is deleted before the owner must call `remove` first.
    void add(IConnectionPoint* point, const IID& eventInterface);
    void remove(IConnectionPoint* point) noexcept;
    bool empty() const noexcept { return points_.empty(); }

    HRESULT QueryInterface(const IID& id, void** out) override {
        return owner_.externalQueryInterface(id, out);
    }
    ULONG AddRef() override { return owner_.externalAddRef(); }
    ULONG Release() override { return owner_.externalRelease(); }
    // Returns CONNECT_E_NOCONNECTION if memory is exhausted.
    HRESULT EnumConnectionPoints(IEnumConnectionPoints** out) override;
    // Returns E_NOINTERFACE if the object has no connection point for the interface.
    HRESULT FindConnectionPoint(const IID& id, IConnectionPoint** out) override;

private:
    struct Entry {
        IConnectionPoint* point;
        IID id;
    };
    CCmdTarget& owner_;
    std::vector<Entry> points_;
};

}  // namespace varnock
