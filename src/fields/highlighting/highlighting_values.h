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

    // What rules begin with: 0, False, midnight, no date, an empty text.
    explicit HighlightingValue(ValueType type = ValueType::number);
    HighlightingValue(ValueType type, FLValue value, bool isCaseSensitive = false)
        : type_(type), isCaseSensitive_(isCaseSensitive), value_(std::move(value)) {}

    std::unique_ptr<HighlightingValue> clone() const { return std::make_unique<HighlightingValue>(*this); }
    // All whole numbers are of the type int32s.
    ValueType getValueType() const noexcept { return type_; }
    const FLValue& value() const noexcept { return value_; }
    bool isNumeric() const noexcept { return isNumericType(type_); }

    CString getDisplayText() const;
    CString getFormulaText() const;

    bool canConvertTo(ValueType type) const noexcept;
    // False, and no change, where it can't.
    bool convertTo(ValueType type);

    bool isEqual(const CZObject& other) const override;
    bool isLessThan(const CZSortableObject& other) const override;

    ErrorNumber save(TslvStream& stream) const override;
    // The next record that holds a value.
    static ErrorNumber load(TslvStream& stream, std::unique_ptr<HighlightingValue>& out);

private:
    void fields(RecordFields& record);

    ValueType type_;
    bool isCaseSensitive_ = false;
    FLValue value_;
};

// `value` has the type's stored layout; without one the default comes. None for pictures and memos.
std::unique_ptr<HighlightingValue> createHighlightingValue(ValueType type, const void* value = nullptr,
                                                           bool isCaseSensitive = false);

}  // namespace varnock
