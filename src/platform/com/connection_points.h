// The connection points of one object, as hosts look them up.
#pragma once

#include <vector>

#include "platform/com/command_target.h"

namespace varnock {

// Part of its object: references to it are counted there.
class ConnectionPointContainer final : public IConnectionPointContainer {
public:
    explicit ConnectionPointContainer(CCmdTarget& owner) : owner_(owner) {}

    // A point that ends before its object calls `remove` first.
    void add(IConnectionPoint* point, const IID& eventInterface);
    void remove(IConnectionPoint* point) noexcept;
    bool empty() const noexcept { return points_.empty(); }

    HRESULT QueryInterface(const IID& id, void** out) override {
        return owner_.externalQueryInterface(id, out);
    }
    ULONG AddRef() override { return owner_.externalAddRef(); }
    ULONG Release() override { return owner_.externalRelease(); }
    // CONNECT_E_NOCONNECTION when memory is exhausted.
    HRESULT EnumConnectionPoints(IEnumConnectionPoints** out) override;
    // E_NOINTERFACE for an interface that nobody can connect to.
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
