// How a record's value outlives its record.
#pragma once

#include "fields/values/value_copy.h"

namespace varnock {

// Copies of memos are plain texts.
inline ValueCopy copyOfValue(ValueType type, const void* value) {
    return {isMemoType(type) ? ValueType::string : type, value};
}

}  // namespace varnock
