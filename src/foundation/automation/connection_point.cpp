#include "foundation/automation/connection_point.h"

#include <algorithm>

#include "platform/com/connection_points.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CZConnectionPoint, CCmdTarget)

CZConnectionPoint::CZConnectionPoint(CCmdTarget& owner, const IID& eventInterface)
    : owner_(owner), eventInterface_(eventInterface) {
    owner_.connectionPoints().add(this, eventInterface);
}

CZConnectionPoint::~CZConnectionPoint() {
    owner_.connectionPoints().remove(this);
}

CountedPtr<IConnectionPointContainer> CZConnectionPoint::getContainer() const {
    IUnknown* const found = owner_.getInterface(IConnectionPointContainer::iid, true);
    return CountedPtr<IConnectionPointContainer>::adopt(static_cast<IConnectionPointContainer*>(found));
}

void CZConnectionPoint::onAdvise(bool) {}

CountedPtr<IUnknown> CZConnectionPoint::querySinkInterface(IUnknown& sink) const {
    void* found = nullptr;
    if (failed(sink.QueryInterface(eventInterface_, &found))) return {};
    return CountedPtr<IUnknown>::adopt(static_cast<IUnknown*>(found));
}

std::vector<CountedPtr<IUnknown>> CZConnectionPoint::sinks() const {
    std::vector<CountedPtr<IUnknown>> result;
    result.reserve(sinks_.size());
    for (const Connection& connection : sinks_) result.push_back(connection.sink);
    return result;
}

ULONG CZConnectionPoint::externalAddRef() {
    owner_.externalAddRef();
    return internalAddRef();
}

ULONG CZConnectionPoint::externalRelease() {
    const ULONG left = internalRelease();
    // Releases the owner last, because this may delete the owner and this connection point with it.
    owner_.externalRelease();
    return left;
}

HRESULT CZConnectionPoint::GetConnectionInterface(IID* out) {
    if (!out) return E_POINTER;
    *out = eventInterface_;
    return S_OK;
}

HRESULT CZConnectionPoint::GetConnectionPointContainer(IConnectionPointContainer** out) {
    if (!out) return E_POINTER;
    *out = getContainer().detach();
    return *out ? S_OK : E_FAIL;
}

HRESULT CZConnectionPoint::Advise(IUnknown* sink, DWORD* cookie) {
    if (!sink || !cookie) return E_POINTER;
    *cookie = 0;
    const LONG limit = getMaxConnections();
    if (limit != -1 && static_cast<LONG>(sinks_.size()) >= limit) return CONNECT_E_ADVISELIMIT;
    CountedPtr<IUnknown> kept = querySinkInterface(*sink);
    if (!kept) return E_NOINTERFACE;
    try {
        sinks_.push_back({lastCookie_ + 1, std::move(kept)});
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    }
    *cookie = ++lastCookie_;
    onAdvise(true);
    return S_OK;
}

HRESULT CZConnectionPoint::Unadvise(DWORD cookie) {
    const auto found = std::find_if(sinks_.begin(), sinks_.end(), [&](const Connection& connection) {
        return connection.cookie == cookie;
    });
    if (found == sinks_.end()) return CONNECT_E_NOCONNECTION;
    // Removes the sink from the list before releasing it, because its destructor may call this object again.
    const CountedPtr<IUnknown> leaving = std::move(found->sink);
    sinks_.erase(found);
    onAdvise(false);
    return S_OK;
}

CountedPtr<IUnknown> CZEventPoint::querySinkInterface(IUnknown& sink) const {
    CountedPtr<IUnknown> found = CZConnectionPoint::querySinkInterface(sink);
    return found ? found : CountedPtr<IUnknown>(queryInterface<IDispatch>(&sink));
}

void CZEventPoint::fire(DISPID event, std::initializer_list<Variant> arguments) const {
    if (!hasSinks()) return;
    std::vector<VARIANT> reversed(std::rbegin(arguments), std::rend(arguments));
    for (const CountedPtr<IUnknown>& sink : sinks()) {
        DISPPARAMS passed;
        passed.arguments = reversed.data();
        passed.count = static_cast<ULONG>(reversed.size());
        // The cast is safe, because the event interfaces of hosts are always an IDispatch.
        static_cast<IDispatch*>(sink.get())
            ->Invoke(event, IID(), userDefaultLocale, DISPATCH_METHOD, &passed, nullptr, nullptr, nullptr);
    }
}

}  // namespace varnock
