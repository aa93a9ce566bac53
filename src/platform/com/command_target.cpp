/*
 * Counts an object's references and answers requests for its interfaces. A query goes through
 * getInterface to the virtual findInterface, which derived classes override to offer their own
 * interfaces. The container for connection points is created on first use, and hosts can get it
 * only while it has at least one point.
 */
#include "platform/com/command_target.h"

#include "platform/com/connection_points.h"

namespace varnock {

VARNOCK_CLASS_RECORD(CCmdTarget, CObject)

CCmdTarget::CCmdTarget() noexcept = default;
// Defined here because the container's unique_ptr needs the complete type to delete it.
CCmdTarget::~CCmdTarget() = default;

ULONG CCmdTarget::internalRelease() {
    // Kept in a local variable, since onFinalRelease may delete the object before the return.
    const ULONG left = --count_;
    if (left == 0) onFinalRelease();
    return left;
}

HRESULT CCmdTarget::externalQueryInterface(const IID& id, void** out) {
    if (!out) return E_POINTER;
    *out = getInterface(id, true);
    return *out ? S_OK : E_NOINTERFACE;
}

IUnknown* CCmdTarget::getInterface(const IID& id, bool addReference) {
    IUnknown* found = findInterface(id);
    if (found && addReference) found->AddRef();
    return found;
}

IDispatch* CCmdTarget::getIDispatch(bool addReference) {
    return static_cast<IDispatch*>(getInterface(IDispatch::iid, addReference));
}

IUnknown* CCmdTarget::findInterface(const IID& id) {
    const bool isContainer = id == IConnectionPointContainer::iid || id == IUnknown::iid;
    return isContainer && connections_ && !connections_->empty() ? connections_.get() : nullptr;
}

ConnectionPointContainer& CCmdTarget::connectionPoints() {
    if (!connections_) connections_ = std::make_unique<ConnectionPointContainer>(*this);
    return *connections_;
}

}  // namespace varnock
