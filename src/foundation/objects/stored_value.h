// Conversion of numbers in files to members of classes.
#pragma once

#include <type_traits>

namespace varnock {

// Converts a stored number. It keeps its sign in a wider signed type, and any number but 0 makes a boolean
// true.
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
