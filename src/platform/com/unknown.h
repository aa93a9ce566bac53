// The binary root of automation interfaces. Interfaces are pure classes without virtual destructors, with
// slots in the order of declaration, and their methods throw no exceptions.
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
