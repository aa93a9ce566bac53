// A copy of a stored value, and how files store single values.
#pragma once

#include <vector>

#include "fields/value_types.h"
#include "foundation/errors/error_number.h"

namespace varnock {

class CArchive;
class RecordFields;

class ValueCopy {
public:
    ValueCopy() = default;
    // Copies a value in the type's stored layout. Null means no value. Memos and pictures aren't copied.
    ValueCopy(ValueType type, const void* value);

    // Returns null if there is no value.
    const void* get() const noexcept { return bytes_.empty() ? nullptr : bytes_.data(); }
    explicit operator bool() const noexcept { return !bytes_.empty(); }
    friend bool operator==(const ValueCopy&, const ValueCopy&) = default;

    // Saves or loads the length, then the value. Older records have 16-bit lengths.
    void fields(RecordFields& record, ValueType type, bool wideLength = true);
    ErrorNumber loadArchive(CArchive& archive, ValueType type);

private:
    std::vector<BYTE> bytes_;
};

}  // namespace varnock
