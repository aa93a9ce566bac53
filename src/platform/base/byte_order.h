// Conversion of numbers between the machine's byte order and those of files.
#pragma once

#include <bit>
#include <cstring>
#include <type_traits>

#include "platform/base/types.h"

namespace varnock {

template <class T>
constexpr T swapBytes(T value) noexcept {
    static_assert(std::is_unsigned_v<T>);
    if constexpr (sizeof(T) == 1) {
        return value;
    } else if constexpr (sizeof(T) == 2) {
        return __builtin_bswap16(value);
    } else if constexpr (sizeof(T) == 4) {
        return __builtin_bswap32(value);
    } else {
        return __builtin_bswap64(value);
    }
}

template <class T>
constexpr T bigEndian(T value) noexcept {
    return std::endian::native == std::endian::big ? value : swapBytes(value);
}
template <class T>
constexpr T littleEndian(T value) noexcept {
    return std::endian::native == std::endian::little ? value : swapBytes(value);
}

template <class T>
T loadBig(const void* bytes) noexcept {
    T value;
    std::memcpy(&value, bytes, sizeof(T));
    return bigEndian(value);
}
template <class T>
T loadLittle(const void* bytes) noexcept {
    T value;
    std::memcpy(&value, bytes, sizeof(T));
    return littleEndian(value);
}
template <class T>
void storeBig(void* bytes, T value) noexcept {
    value = bigEndian(value);
    std::memcpy(bytes, &value, sizeof(T));
}
template <class T>
void storeLittle(void* bytes, T value) noexcept {
    value = littleEndian(value);
    std::memcpy(bytes, &value, sizeof(T));
}

}  // namespace varnock
