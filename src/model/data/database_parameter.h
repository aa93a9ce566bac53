// A parameter of a database command, which the database layer describes and fills with values.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

// A value, or the two ends of a range.
struct PhysDbParamValue {
    std::vector<BYTE> firstValue;
    std::vector<BYTE> secondValue;
    WORD valueSetting = 0;
    BYTE valueFlag = 0;
};

class PhysDbParam {
public:
    static constexpr std::array<WORD, 8> defaultLimits{0, 1, 0, 0, 0, 1, 0, 0};
    // The type of parameters whose database type has no counterpart.
    static constexpr ValueType unknownValueType = static_cast<ValueType>(250);

    PhysDbParam(std::int16_t sqlType, LONG paramSize, WORD paramSetting, std::optional<CString> name,
                ValueType valueType, bool valuesEnabled, bool valuesReset,
                const std::array<WORD, 8>& paramLimits = defaultLimits, LONG paramExtra = 0)
        : sqlType(sqlType),
          paramSize(paramSize),
          paramSetting(paramSetting),
          valueType(valueType),
          paramLimits(paramLimits),
          paramExtra(paramExtra),
          name_(std::move(name)),
          valuesEnabled_(valuesEnabled),
          valuesReset_(valuesReset) {}

    bool isNameMissing() const noexcept { return !name_; }
    CString paramName() const { return name_.value_or(CString()); }
    void setName(CString name) { name_ = std::move(name); }

    const std::vector<PhysDbParamValue>& paramValues() const noexcept { return values_; }
    void addValue(std::span<const BYTE> first, std::span<const BYTE> second, WORD setting, BYTE flag);
    // Deletes the values. Does nothing if values aren't enabled, unless `force` enables them.
    void resetValues(bool force);
    bool areValuesReset() const noexcept { return valuesEnabled_ && valuesReset_; }
    bool hasDefaultLimits() const noexcept;
    // Derives `valueType` from `sqlType`, which has the numbers of ODBC.
    void deriveValueType();

    std::int16_t sqlType;
    LONG paramSize;
    WORD paramSetting;
    ValueType valueType;
    std::array<WORD, 8> paramLimits;
    LONG paramExtra;

private:
    std::optional<CString> name_;
    bool valuesEnabled_;
    bool valuesReset_;
    std::vector<PhysDbParamValue> values_;
};

}  // namespace varnock
