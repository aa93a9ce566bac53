// Reads stored values, whose bytes may be unaligned.
#pragma once

#include <cstring>

#include "fields/value_types.h"

namespace varnock {

template <class T>
T readStored(const void* stored, std::size_t index = 0) noexcept {
    T value;
    std::memcpy(&value, static_cast<const char*>(stored) + index * sizeof(T), sizeof(T));
    return value;
}

struct StoredInteger {
    std::int64_t value;
    bool isSigned;
};

// Reads a value of one of the six integer types.
inline StoredInteger readStoredInteger(ValueType type, const void* stored) noexcept {
    switch (type) {
        case ValueType::int8s:
            return {readStored<std::int8_t>(stored), true};
        case ValueType::int8u:
            return {readStored<std::uint8_t>(stored), false};
        case ValueType::int16s:
            return {readStored<std::int16_t>(stored), true};
        case ValueType::int16u:
            return {readStored<std::uint16_t>(stored), false};
        case ValueType::int32s:
            return {readStored<std::int32_t>(stored), true};
        default:
            return {readStored<std::uint32_t>(stored), false};
    }
}

}  // namespace varnock
