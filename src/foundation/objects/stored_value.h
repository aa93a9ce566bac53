// How a number from a file becomes a member of a class.
#pragma once

#include <type_traits>

namespace varnock {

// A narrow stored number keeps its sign in a wider signed member; any number but 0 makes a boolean true.
template <class T, class Stored>
constexpr T fromStored(Stored stored) noexcept {
    if constexpr (std::is_same_v<T, bool>) {
        return stored != 0;
    } else if constexpr (std::is_enum_v<T>) {
        return static_cast<T>(fromStored<std::underlying_type_t<T>>(stored));
    } else if constexpr (std::is_signed_v<T> && sizeof(T) > sizeof(Stored)) {
        return static_cast<T>(static_cast<std::make_signed_t<Stored>>(stored));
    } else {
        return static_cast<T>(stored);
    }
}

}  // namespace varnock
