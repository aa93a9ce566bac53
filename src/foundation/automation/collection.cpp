#include "foundation/automation/collection.h"

#include <algorithm>

namespace varnock {

VARNOCK_CLASS_RECORD(CZCollection, CZDualWrapperObject)

HRESULT CZCollection::newEnumerator(IUnknown** out) const {
    return giveInterface<IUnknown>(createCopy(), out);
}

HRESULT CZCollection::Next(ULONG count, VARIANT* out, ULONG* fetched) {
    if (!fetched && count > 1) return E_INVALIDARG;
    if (fetched) *fetched = 0;
    std::for_each_n(out, count, variantInit);
    const LONG all = getCount();
    if (all < 0) return E_UNEXPECTED;
    ULONG done = 0;
    for (; done < count && position_ < all; ++done) {
        CountedPtr<IDispatch> item = getItem(++position_);
        if (!item) return E_UNEXPECTED;
        out[done].vt = VT_DISPATCH;
        out[done].dispatch = item.detach();
        if (fetched) *fetched = done + 1;
    }
    return done == count ? S_OK : S_FALSE;
}

HRESULT CZCollection::Skip(ULONG count) {
    const LONG left = std::max(getCount() - position_, 0);
    const ULONG step = std::min(count, static_cast<ULONG>(left));
    position_ += static_cast<LONG>(step);
    return step == count ? S_OK : S_FALSE;
}

HRESULT CZCollection::Reset() {
    position_ = 0;
    return S_OK;
}

HRESULT CZCollection::Clone(IEnumVARIANT** out) {
    const CountedPtr<CZCollection> copy = createCopy();
    if (copy) copy->position_ = position_;
    return giveInterface<IEnumVARIANT>(copy, out);
}

}  // namespace varnock
