// Reads optional arguments of hosts. Returns the default for a missing argument, and an empty optional for
// one of a wrong type.
#pragma once

#include <optional>

#include "platform/com/variant.h"

namespace varnock {

inline bool isLeftOut(const VARIANT& argument) {
    return argument.vt == VT_EMPTY || argument.vt == VT_ERROR;
}

// Copies the value of a reference, because scripts pass their variables by reference.
inline Variant argumentValue(const VARIANT& argument) {
    Variant value;
    return succeeded(variantCopyIndirect(value, argument)) ? value : Variant(u"");
}

inline std::optional<bool> flagArgument(const VARIANT& argument, bool defaultValue) {
    const Variant value = argumentValue(argument);
    if (isLeftOut(value)) return defaultValue;
    return value.vt == VT_BOOL ? std::optional(value.boolean != VARIANT_FALSE) : std::nullopt;
}

inline std::optional<LONG> integerArgument(const VARIANT& argument, LONG defaultValue) {
    const Variant value = argumentValue(argument);
    if (isLeftOut(value)) return defaultValue;
    if (value.vt == VT_I2) return value.i2;
    return value.vt == VT_I4 ? std::optional(value.i4) : std::nullopt;
}

}  // namespace varnock
