// Field values that outlive their record: for parameters, grids, formatted objects and hosts. Code that reads
// record after record uses plain pointers from the record buffer instead.
#pragma once

#include "fields/definitions/field_reference.h"
#include "fields/values/data_value.h"
#include "fields/values/value_copy.h"
#include "rows/values/field_values.h"
#include "rows/values/memo_blob_value.h"

namespace varnock {

// A field value that outlives its record. Reference-counted, but only one thread at a time may use it.
class DSDataValue : public DSFieldDataValue {
public:
    DSDataValue(const DSDataValue&) = delete;
    DSDataValue& operator=(const DSDataValue&) = delete;

    // Null if the field has been deleted; the value keeps its type.
    RDFieldDefinition* getFieldDefinition() const noexcept { return field_.get(); }
    ValueType valueType() const final { return type_; }
    // Returns the bytes of a blob; null for other values and after a failure.
    virtual GlobalBlockPtr getGlobalHandle() { return nullptr; }

    // Compares in the order of the field's report. If a value can't be read, reports the error to the
    // report's document and treats the values as equal.
    int compareValue(DSFieldDataValue& other);
    bool isEqualValue(DSFieldDataValue& other);
    bool isLessThan(DSFieldDataValue& other) { return compareValue(other) < 0; }
    bool isGreaterThan(DSFieldDataValue& other) { return compareValue(other) > 0; }

    void addRef() final { ++refCount_; }
    void release() final {
        if (--refCount_ == 0) delete this;
    }

protected:
    DSDataValue(const RDFieldDefinition* field, ValueType type);
    ~DSDataValue() override = default;
    void setField(RDFieldDefinition* field, ValueType type);

private:
    FieldReference field_{FieldClaim::observe};
    ValueType type_;
    DWORD refCount_ = 0;
};

using DataValuePtr = CountedPtr<DSDataValue>;

// Holds a copy of the value.
class DSCachedDataValue final : public DSDataValue {
public:
    static CountedPtr<DSCachedDataValue> create(const RDFieldDefinition& field, const void* value);
    // For a value that isn't of its field's type, or has no field.
    static CountedPtr<DSCachedDataValue> create(const RDFieldDefinition* field, ValueType type,
                                                const void* value);

    const void* get() const noexcept { return value_.get(); }
    ErrorNumber getValue(const void*& value) override {
        value = get();
        return errors::none;
    }
    void setValue(const void* value);

    // Reads the value from the oldest files.
    ErrorNumber loadArchive(CArchive& archive);

private:
    using DSDataValue::DSDataValue;

    ValueCopy value_;
};

// A memo, blob or long text that is read on first use.
class DSSpilledDataValue final : public DSDataValue {
public:
    static CountedPtr<DSSpilledDataValue> create(const RDFieldDefinition& field, DSMemoBlobValue value);

    // The size in bytes.
    DWORD size() const noexcept { return value_.size(); }
    ErrorNumber getValue(const void*& value) override;
    GlobalBlockPtr getGlobalHandle() override;

private:
    using DSDataValue::DSDataValue;

    DSMemoBlobValue value_;
};

}  // namespace varnock
