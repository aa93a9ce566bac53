// A stored value with memory of its own, and the forms in which files hold single values.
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
    // `value` has the type's stored layout; none stands for no value. Memos and pictures aren't copied.
    ValueCopy(ValueType type, const void* value);

    // None when there is no value.
    const void* get() const noexcept { return bytes_.empty() ? nullptr : bytes_.data(); }
    explicit operator bool() const noexcept { return !bytes_.empty(); }
    friend bool operator==(const ValueCopy&, const ValueCopy&) = default;

    // The length, then the value. Older records have lengths of 16 bits.
    void fields(RecordFields& record, ValueType type, bool wideLength = true);
    ErrorNumber loadArchive(CArchive& archive, ValueType type);

private:
    std::vector<BYTE> bytes_;
};

}  // namespace varnock
