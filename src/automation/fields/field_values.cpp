#include "automation/fields/field_values.h"

#include <cstring>

#include "automation/frame/results.h"
#include "database/engine/value_conversions.h"
#include "fields/definitions/field_definition.h"
#include "format/jobs/paged_document.h"
#include "records/cursor/record_cursor.h"

namespace varnock {

namespace {

// Hosts count the types from 1, and without the gap before those of pictures.
constexpr LONG plainTypeOffset = host::qvInt8sField - static_cast<LONG>(ValueType::int8s);
constexpr LONG pictureTypeOffset = host::qvBitmapField - static_cast<LONG>(ValueType::bitmap);

template <class T>
T storedAt(const void* value, std::size_t index = 0) {
    T result;
    std::memcpy(&result, static_cast<const BYTE*>(value) + index * sizeof result, sizeof result);
    return result;
}

}  // namespace

host::QVFieldValueType fieldValueTypeToAutomation(ValueType type) noexcept {
    const bool isPlain = type <= ValueType::dateTime;
    if (!isPlain && !isBlobOrGraphicType(type)) return host::qvUnknownField;
    return static_cast<host::QVFieldValueType>(static_cast<LONG>(type) +
                                               (isPlain ? plainTypeOffset : pictureTypeOffset));
}

ValueType automationToFieldValueType(LONG type) noexcept {
    if (type < host::qvInt8sField || type > host::qvChartField) return ValueType::none;
    return static_cast<ValueType>(type - (type < host::qvBitmapField ? plainTypeOffset : pictureTypeOffset));
}

Variant valueToVariant(ValueType type, const void* value) {
    if (!value) return {};
    switch (type) {
        case ValueType::int8s:
        case ValueType::int8u: {
            Variant byte;
            byte.vt = VT_UI1;
            byte.ui1 = storedAt<BYTE>(value);
            return byte;
        }
        case ValueType::int16s:
        case ValueType::int16u:
            return Variant(storedAt<std::int16_t>(value));
        case ValueType::int32s:
        case ValueType::int32u:
            return Variant(storedAt<LONG>(value));
        case ValueType::number:
        case ValueType::currency:
            return Variant(fromEngineNumber(storedAt<double>(value)));
        case ValueType::boolean:
            return Variant(storedAt<WORD>(value) != 0);
        case ValueType::date:
            return dayNumberToVariant(storedAt<LONG>(value));
        case ValueType::time:
            return secondsToVariant(storedAt<LONG>(value));
        case ValueType::dateTime:
            return dateTimeToVariant(storedAt<LONG>(value), storedAt<LONG>(value, 1));
        case ValueType::string:
            return Variant(static_cast<const char16_t*>(value));
        default:
            return {};
    }
}

Variant valueOfField(const RDFieldDefinition& field, RecordPlace place) {
    const auto* const document = objectCast<PagedDocument>(static_cast<CZDoc*>(field.getDocument()));
    RecordCursor* const cursor = document ? document->currentFormattingInfo() : nullptr;
    const ValueType type = field.valueType();
    if (!cursor || field.useCount() == 0 || isMemoType(type) || isBlobOrGraphicType(type)) return {};
    const void* value = nullptr;
    check(cursor->getValue(place, field, value));
    return valueToVariant(type, value);
}

}  // namespace varnock
