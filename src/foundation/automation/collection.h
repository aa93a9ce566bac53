// The base of the collections that hosts count, index and enumerate.
#pragma once

#include "foundation/automation/dual_object.h"

namespace varnock {

// Enumerating reads the model at every step, so it sees items that are added or removed meanwhile.
class CZCollection : public Implements<CZDualWrapperObject, IEnumVARIANT> {
    VARNOCK_RUNTIME_CLASS(CZCollection)

    using Implements::Implements;

    // Returns a new collection with the same content, or null if memory is exhausted.
    virtual CountedPtr<CZCollection> createCopy() const = 0;
    // Returns the number of items, or a negative number if the collection's model no longer exists.
    virtual LONG getCount() const = 0;
    // Returns the item at `index`, which counts from 1; null if it isn't available.
    virtual CountedPtr<IDispatch> getItem(LONG index) = 0;

    // Implements the `_NewEnum` member of collections.
    HRESULT newEnumerator(IUnknown** out) const;

    HRESULT Next(ULONG count, VARIANT* out, ULONG* fetched) override;
    HRESULT Skip(ULONG count) override;
    HRESULT Reset() override;
    HRESULT Clone(IEnumVARIANT** out) override;

private:
    LONG position_ = 0;
};

}  // namespace varnock
