// The base of all automation interfaces. An interface is a class with only pure virtual functions, in the
// order of their slots, and without a virtual destructor. Its functions throw no exceptions.
#pragma once

#include "platform/base/counted_ptr.h"
#include "platform/base/results.h"

namespace varnock {

class IUnknown {
public:
    static constexpr IID iid{0x00000000, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

    virtual HRESULT QueryInterface(const IID& id, void** out) = 0;
    virtual ULONG AddRef() = 0;
    virtual ULONG Release() = 0;
};

// Returns the object's interface `T`, or none.
template <class T>
CountedPtr<T> queryInterface(IUnknown* object) {
    void* found = nullptr;
    if (!object || failed(object->QueryInterface(T::iid, &found))) return {};
    return CountedPtr<T>::adopt(static_cast<T*>(found));
}

}  // namespace varnock
