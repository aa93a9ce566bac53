// The interface of a single field value, independent of any record. Record processing implements it in
// several ways.
#pragma once

#include "fields/value_types.h"
#include "foundation/errors/error_number.h"
#include "platform/base/counted_ptr.h"

namespace varnock {

class DSFieldDataValue {
public:
    // Returns the type, which determines the value's layout (fields/value_types.h).
    virtual ValueType valueType() const = 0;
    // Gets a pointer to the value, or null if the field has none. The pointer is valid until this object
    // changes.
    virtual ErrorNumber getValue(const void*& value) = 0;

    virtual void addRef() = 0;
    virtual void release() = 0;

protected:
    virtual ~DSFieldDataValue() = default;
};

// A view of a value in the caller's memory. It must not be used after the call that it is passed to.
class DataValueView final : public DSFieldDataValue {
public:
    DataValueView(ValueType type, const void* value) : type_(type), value_(value) {}
    ValueType valueType() const override { return type_; }
    ErrorNumber getValue(const void*& value) override {
        value = value_;
        return errors::none;
    }
    void addRef() override {}
    void release() override {}

private:
    ValueType type_;
    const void* value_;
};

}  // namespace varnock
