#include "fields/values/value_copy.h"

#include <cstring>

#include "foundation/archives/archive_fields.h"
#include "foundation/records/record_fields.h"

namespace varnock {

namespace {

std::size_t lengthInMemory(ValueType type, const void* value) {
    if (type != ValueType::string) return storedLength(type);
    return (TextView(static_cast<const char16_t*>(value)).size() + 1) * sizeof(char16_t);
}

// Reads or writes a value of fixed size, part by part. Returns false for types that files can't contain.
template <class Fields>
bool moveParts(Fields& fields, ValueType type, BYTE* value) {
    const auto move = [&]<class T>(T part, std::size_t offset, auto&& through) {
        std::memcpy(&part, value + offset, sizeof part);
        through(part);
        std::memcpy(value + offset, &part, sizeof part);
    };
    const auto in32 = [&](DWORD& part) { fields.int32(part); };
    switch (storedLength(type)) {
        case 1:
            move(BYTE(), 0, [&](BYTE& part) { fields.int8(part); });
            return true;
        case 2:
            move(WORD(), 0, [&](WORD& part) { fields.int16(part); });
            return true;
        case 4:
            move(DWORD(), 0, in32);
            return true;
        case 8:
            if (type == ValueType::dateTime) {
                move(DWORD(), 0, in32);
                move(DWORD(), sizeof(DWORD), in32);
            } else {
                move(double(), 0, [&](double& part) { fields.float64(part); });
            }
            return true;
        default:
            return false;
    }
}

}  // namespace

ValueCopy::ValueCopy(ValueType type, const void* value) {
    if (!value) return;
    const auto* bytes = static_cast<const BYTE*>(value);
    bytes_.assign(bytes, bytes + lengthInMemory(type, value));
}

void ValueCopy::fields(RecordFields& record, ValueType type, bool wideLength) {
    const bool isText = type == ValueType::string;
    DWORD length = static_cast<DWORD>(isText ? bytes_.size() / sizeof(char16_t) : bytes_.size());
    if (wideLength) {
        record.int32(length);
    } else {
        record.int16(length);
    }
    if (record.loading()) bytes_.clear();
    if (record.error() || length == 0) return;
    if (isText) {
        CString text(reinterpret_cast<const char16_t*>(bytes_.empty() ? nullptr : bytes_.data()));
        record.string(text);
        if (!record.error()) *this = ValueCopy(type, text.c_str());
    } else {
        bytes_.resize(storedLength(type));
        moveParts(record, type, bytes_.data());
    }
    if (record.error()) bytes_.clear();
}

ErrorNumber ValueCopy::loadArchive(CArchive& archive, ValueType type) {
    ArchiveFields fields(archive);
    bytes_.clear();
    WORD length = 0;
    fields.int16(length);
    if (fields.error() || length == 0) return fields.error();
    if (type == ValueType::string) {
        CString text;
        fields.string(text);
        if (!fields.error()) *this = ValueCopy(type, text.c_str());
    } else {
        bytes_.resize(storedLength(type));
        moveParts(fields, type, bytes_.data());
        if (fields.error()) bytes_.clear();
    }
    return fields.error();
}

}  // namespace varnock
