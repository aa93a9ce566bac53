// Calls of interface members with arguments from variants. Only the generated tables use them.
#pragma once

#include <type_traits>
#include <utility>

#include "platform/com/interface_description.h"

namespace varnock {

// Picks the part of the variant that fits the parameter type. It doesn't look at the variant's own
// type, so the arguments must have been converted to the described types before.
template <class T>
T argumentValue(VARIANT& value) noexcept {
    if constexpr (std::is_same_v<T, VARIANT>) {
        return value;
    } else if constexpr (std::is_same_v<T, BSTR>) {
        // A BSTR is itself a pointer, so this case has to come before the general one for
        // pointers.
        return value.text;
    } else if constexpr (std::is_pointer_v<T>) {
        return static_cast<T>(value.reference);
    } else if constexpr (std::is_enum_v<T>) {
        return static_cast<T>(value.i4);
    } else {
        static_assert(sizeof(T) <= sizeof value.ui8 && std::is_trivially_copyable_v<T>);
        T result;
        std::memcpy(&result, &value.ui8, sizeof result);
        return result;
    }
}

template <auto Method>
struct MemberCall;

template <class Interface, class... Parameters, HRESULT (Interface::*Method)(Parameters...)>
struct MemberCall<Method> {
    static HRESULT call(IUnknown* self, VARIANT* arguments) {
        return [&]<std::size_t... Index>(std::index_sequence<Index...>) {
            // Both packs expand together: parameter 0 takes arguments[0], parameter 1
            // arguments[1]. The cast is unchecked, so `self` must really point to Interface.
            return (static_cast<Interface*>(self)->*Method)(argumentValue<Parameters>(arguments[Index])...);
        }
        (std::index_sequence_for<Parameters...>());
    }
};

}  // namespace varnock
