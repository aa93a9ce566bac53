// The base of the collections that hosts count, index and enumerate.
#pragma once

#include "foundation/automation/dual_object.h"

namespace varnock {

// Its enumerator reads the model at every step, so it sees what joins or leaves meanwhile.
class CZCollection : public Implements<CZDualWrapperObject, IEnumVARIANT> {
    VARNOCK_RUNTIME_CLASS(CZCollection)

    using Implements::Implements;

    // A new collection of the same content, none when memory is exhausted.
    virtual CountedPtr<CZCollection> createCopy() const = 0;
    // Below 0 when what the collection stands for is gone.
    virtual LONG getCount() const = 0;
    // From 1; none when the item can't be given.
    virtual CountedPtr<IDispatch> getItem(LONG index) = 0;

    // The answer to a collection's _NewEnum.
    HRESULT newEnumerator(IUnknown** out) const;

    HRESULT Next(ULONG count, VARIANT* out, ULONG* fetched) override;
    HRESULT Skip(ULONG count) override;
    HRESULT Reset() override;
    HRESULT Clone(IEnumVARIANT** out) override;

private:
    LONG position_ = 0;
};

}  // namespace varnock
