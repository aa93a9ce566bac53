#include "automation/fields/field_values.h"

#include "automation/frame/results.h"
#include "database/engine/value_conversions.h"
#include "fields/definitions/field_definition.h"
#include "format/jobs/paged_document.h"
#include "records/cursor/record_cursor.h"

namespace varnock {

namespace {

// The differences between the hosts' numbers for types and those of `ValueType`. Types of pictures have
// another difference, because only `ValueType` has a gap before them.
constexpr LONG plainTypeOffset = host::qvInt8sField - static_cast<LONG>(ValueType::int8s);
constexpr LONG pictureTypeOffset = host::qvBitmapField - static_cast<LONG>(ValueType::bitmap);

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
    return storedValueToVariant(type, value, dateTimeToVariant);
}

Variant valueOfField(const RDFieldDefinition& field, RecordPlace place) {
    const auto* const document = objectCast<PagedDocument>(static_cast<CZDoc*>(field.getDocument()));
    RecordCursor* const cursor = document ? document->currentFormattingInfo() : nullptr;
    const ValueType type = field.recordValueType();
    if (!cursor || field.useCount() == 0 || !cursor->hasField(field) || isMemoType(type) ||
        isBlobOrGraphicType(type)) {
        return {};
    }
    const void* value = nullptr;
    check(cursor->getValue(place, field, value));
    return valueToVariant(type, value);
}

}  // namespace varnock
