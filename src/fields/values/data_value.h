// One value of a field apart from any record. Record processing keeps such values in several ways.
#pragma once

#include "fields/value_types.h"
#include "foundation/errors/error_number.h"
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

// A value that stands elsewhere, for a call that ends before it does.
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
