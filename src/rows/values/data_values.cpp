#include "rows/values/data_values.h"

#include "fields/definitions/field_definition.h"
#include "fields/manager/field_manager_base.h"
#include "rows/values/archived_fields.h"
#include "rows/values/copy_of_value.h"

namespace varnock {

namespace {

constexpr ErrorNumber spilledValueUnreadable{29953};

}  // namespace

DSDataValue::DSDataValue(const RDFieldDefinition* field, ValueType type) : type_(type) {
    // The const_cast is safe, because an observing reference doesn't change the field.
    field_.set(const_cast<RDFieldDefinition*>(field));
}

void DSDataValue::setField(RDFieldDefinition* field, ValueType type) {
    field_.set(field);
    type_ = type;
}

int DSDataValue::compareValue(DSFieldDataValue& other) {
    ReportInterface* report = field_ && field_->owner() ? field_->owner()->getReport() : nullptr;
    const void* own = nullptr;
    const void* others = nullptr;
    ErrorNumber error = getValue(own);
    if (!error) error = other.getValue(others);
    if (error) {
        if (report) report->setDocumentError(error);
        return 0;
    }
    const ValueType otherType = other.valueType();
    const bool isSameLayout =
        otherType == type_ || (isStringOrMemoValueType(type_) && isStringOrMemoValueType(otherType));
    if (own && others && !isSameLayout) {
        if (!isNumericType(type_) || !isNumericType(otherType)) return type_ < otherType ? -1 : 1;
        const double numbers[] = {fieldValueToDouble(type_, own), fieldValueToDouble(otherType, others)};
        return compareFieldValues(&numbers[0], &numbers[1], ValueType::number, TextOrder());
    }
    return compareFieldValues(own, others, type_, report ? TextOrder(*report) : TextOrder());
}

bool DSDataValue::isEqualValue(DSFieldDataValue& other) {
    return !isBlobType(type_) && compareValue(other) == 0;
}

CountedPtr<DSCachedDataValue> DSCachedDataValue::create(const RDFieldDefinition& field, const void* value) {
    return create(&field, field.recordValueType(), value);
}

CountedPtr<DSCachedDataValue> DSCachedDataValue::create(const RDFieldDefinition* field, ValueType type,
                                                        const void* value) {
    CountedPtr<DSCachedDataValue> made = new DSCachedDataValue(field, type);
    made->setValue(value);
    return made;
}

void DSCachedDataValue::setValue(const void* value) {
    value_ = copyOfValue(valueType(), value);
}

ErrorNumber DSCachedDataValue::loadArchive(CArchive& archive) {
    ArchiveFields fields(archive);
    // Skips the versions of three base classes, which the oldest files store separately.
    for (int base = 0; base < 3; ++base) fields.version();
    RDFieldDefinition* field = readArchivedField(fields);
    fields.version();
    fields.skip32();  // the length
    fields.skip16();
    ValueType type = ValueType::none;
    fields.int16(type);
    ValueCopy value;
    ValueCopy unused;
    for (ValueCopy* each : {&value, &unused}) {
        fields.custom([&](CArchive& from) { return each->loadArchive(from, type); });
    }
    if (fields.error()) return fields.error();
    setField(field, type);
    value_ = std::move(value);
    return errors::none;
}

CountedPtr<DSSpilledDataValue> DSSpilledDataValue::create(const RDFieldDefinition& field,
                                                          DSMemoBlobValue value) {
    CountedPtr<DSSpilledDataValue> made = new DSSpilledDataValue(&field, value.valueType());
    made->value_ = std::move(value);
    return made;
}

ErrorNumber DSSpilledDataValue::getValue(const void*& value) {
    value = nullptr;
    if (ErrorNumber error = value_.load()) return setError(spilledValueUnreadable, error);
    value = value_.bytes().data();
    return errors::none;
}

GlobalBlockPtr DSSpilledDataValue::getGlobalHandle() {
    const void* loaded = nullptr;
    return getValue(loaded) ? nullptr : value_.getBlobData();
}

}  // namespace varnock
