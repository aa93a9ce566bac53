// What a value counts as in formulas and formats, however it is stored.
#pragma once

#include "fields/value_types.h"

namespace varnock {

// All whole numbers are numbers, and memos are strings.
constexpr ValueType plainType(ValueType type) {
    if (type < ValueType::number) return ValueType::number;
    return isMemoType(type) ? ValueType::string : type;
}

}  // namespace varnock
