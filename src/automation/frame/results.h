// Converts the results of members and stores them in the host's variables.
#pragma once

#include <cassert>
#include <span>
#include <type_traits>

#include "automation/frame/outcome.h"
#include "foundation/automation/object_proxy.h"

namespace varnock {

// Return an empty variant for a missing date or time. Years from 0 to 99 become 1900 to 1999.
Variant dayNumberToVariant(LONG day);
Variant dateTimeToVariant(LONG day, LONG seconds);
Variant secondsToVariant(LONG seconds);
// Returns an array that begins at index 0, or an empty variant if there are no values.
Variant longArrayToVariant(std::span<const LONG> values);
// Takes ownership of a new array. Null means that there was no memory for it.
Variant arrayToVariant(SAFEARRAY* array);

namespace frame {

// The result of a member that always refuses.
struct NoResult {};

// Return the object's interface with a new reference. For a model object, return its proxy's interface.
void* interfaceOf(CZObjectWithProxy& model, const IID& id);
void* interfaceOf(CCmdTarget& object, const IID& id);
void* interfaceOf(IUnknown& object, const IID& id);

void storeText(BSTR* out, TextView text);

template <class Interface, class Object>
void storeObject(Interface** out, Object& object) {
    if constexpr (std::is_base_of_v<CCmdTarget, Object>) {
        *out = static_cast<Interface*>(interfaceOf(static_cast<CCmdTarget&>(object), Interface::iid));
    } else if constexpr (requires { *object; }) {
        if (object) storeObject(out, *object);
    } else {
        *out = static_cast<Interface*>(interfaceOf(object, Interface::iid));
    }
}

// Stores a result in `out`, which is already cleared. Objects may be references or any kind of pointer; null
// pointers stay null.
template <class Target, class Value>
HRESULT store(Target* out, Value&& value) {
    using Plain = std::remove_cvref_t<Value>;
    if constexpr (std::is_same_v<Plain, NoResult>) {
        return E_UNEXPECTED;
    } else if constexpr (requires { Qualified{value.value, value.result}; }) {
        store(out, std::move(value.value));
        return value.result;
    } else if constexpr (std::is_same_v<Target, BSTR>) {
        storeText(out, value);
    } else if constexpr (std::is_same_v<Target, VARIANT>) {
        *out = Variant(std::forward<Value>(value)).detach();
    } else if constexpr (std::is_pointer_v<Target>) {
        storeObject(out, value);
    } else if constexpr (std::is_same_v<Target, VARIANT_BOOL> && std::is_same_v<Plain, bool>) {
        *out = variantBool(value);
    } else {
        *out = static_cast<Target>(value);
    }
    return S_OK;
}

template <class Value>
HRESULT storeFlag(VARIANT_BOOL* out, Value&& value) {
    if constexpr (std::is_arithmetic_v<std::remove_cvref_t<Value>>) {
        return store(out, value != 0);
    } else {
        return store(out, std::forward<Value>(value));
    }
}

}  // namespace frame

// An `out` parameter of a member. `set` converts a value like a member's result, and may be called only once.
template <class T>
class Out {
public:
    explicit Out(T& place) noexcept : place_(&place) {}
    template <class Value>
    void set(Value&& value) const {
        if constexpr (std::is_pointer_v<T>) assert(!*place_);
        frame::store(place_, std::forward<Value>(value));
    }

private:
    T* place_;
};

}  // namespace varnock
