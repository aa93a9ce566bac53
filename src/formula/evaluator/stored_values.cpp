#include "formula/evaluator/stored_values.h"

#include <cstring>

#include "formula/errors/evaluation_errors.h"

namespace varnock {

namespace {

template <class T>
T at(const void* stored, std::size_t index = 0) noexcept {
    T value;
    std::memcpy(&value, static_cast<const char*>(stored) + index * sizeof(T), sizeof(T));
    return value;
}

}  // namespace

ErrorNumber readStoredValue(ValueType type, const void* stored, FLValue& value) {
    switch (type) {
        case ValueType::number: value = FLValue::number(at<double>(stored)); break;
        case ValueType::currency: value = FLValue::currency(at<double>(stored)); break;
        case ValueType::int8s: value = FLValue::number(at<std::int8_t>(stored) * 100.0); break;
        case ValueType::int8u: value = FLValue::number(at<std::uint8_t>(stored) * 100.0); break;
        case ValueType::int16s: value = FLValue::number(at<std::int16_t>(stored) * 100.0); break;
        case ValueType::int16u: value = FLValue::number(at<std::uint16_t>(stored) * 100.0); break;
        case ValueType::int32s: value = FLValue::number(at<std::int32_t>(stored) * 100.0); break;
        case ValueType::int32u: value = FLValue::number(at<std::uint32_t>(stored) * 100.0); break;
        case ValueType::boolean: value = FLValue::boolean(at<std::uint16_t>(stored) != 0); break;
        case ValueType::date: value = FLValue::date(at<LONG>(stored)); break;
        case ValueType::time: value = FLValue::time(at<LONG>(stored)); break;
        case ValueType::dateTime: value = FLValue::dateTime(at<LONG>(stored), at<LONG>(stored, 1)); break;
        case ValueType::string:
        case ValueType::transientMemo:
        case ValueType::persistentMemo:
            value = FLValue::string(CString(static_cast<const char16_t*>(stored)));
            break;
        default: return evaluationErrors::badCode;
    }
    return errors::none;
}

}  // namespace varnock
