// One value of a field apart from any record. Record processing keeps such values in several ways.
#pragma once

#include "fields/definitions/field_definition.h"
#include "platform/base/counted_ptr.h"

namespace varnock {

class DSFieldDataValue {
public:
    // The layout of the value (fields/value_types.h).
    virtual ValueType valueType() const = 0;
    // Valid as long as the object stands unchanged; null for a field without a value.
    virtual ErrorNumber getValue(const void*& value) = 0;

    virtual void addRef() = 0;
    virtual void release() = 0;

protected:
    virtual ~DSFieldDataValue() = default;
};

}  // namespace varnock
