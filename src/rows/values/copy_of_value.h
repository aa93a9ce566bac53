// Copies values, so that they outlive their record.
#pragma once

#include "fields/values/value_copy.h"

namespace varnock {

// Copies a memo as a plain text.
inline ValueCopy copyOfValue(ValueType type, const void* value) {
    return {isMemoType(type) ? ValueType::string : type, value};
}

}  // namespace varnock
