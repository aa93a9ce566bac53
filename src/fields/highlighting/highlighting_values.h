// The values that highlighting rules compare with.
#pragma once

#include <memory>

#include "fields/value_types.h"
#include "formula/value.h"
#include "foundation/objects/object_root.h"

namespace varnock {

class RecordFields;
class TslvStream;

class HighlightingValue : public CZSortableObject {
    VARNOCK_RUNTIME_CLASS(HighlightingValue)

    // Creates the default value of the type: 0, False, midnight, no date, or an empty text.
    explicit HighlightingValue(ValueType type = ValueType::number);
    HighlightingValue(ValueType type, FLValue value, bool isCaseSensitive = false)
        : type_(type), isCaseSensitive_(isCaseSensitive), value_(std::move(value)) {}

    std::unique_ptr<HighlightingValue> clone() const { return std::make_unique<HighlightingValue>(*this); }
    // Returns `int32s` for all integer types.
    ValueType getValueType() const noexcept { return type_; }
    const FLValue& value() const noexcept { return value_; }
    bool isNumeric() const noexcept { return isNumericType(type_); }

    CString getDisplayText() const;
    CString getFormulaText() const;

    bool canConvertTo(ValueType type) const noexcept;
    // Returns false and changes nothing if the value can't be converted.
    bool convertTo(ValueType type);

    bool isEqual(const CZObject& other) const override;
    bool isLessThan(const CZSortableObject& other) const override;

    ErrorNumber save(TslvStream& stream) const override;
    // Reads the next value from the stream.
    static ErrorNumber load(TslvStream& stream, std::unique_ptr<HighlightingValue>& out);

private:
    void fields(RecordFields& record);

    ValueType type_;
    bool isCaseSensitive_ = false;
    FLValue value_;
};

// Creates a value from `value`, which has the type's stored layout, or the default value if that is null.
// Returns null for memos, blobs and pictures.
std::unique_ptr<HighlightingValue> createHighlightingValue(ValueType type, const void* value = nullptr,
                                                           bool isCaseSensitive = false);

}  // namespace varnock
