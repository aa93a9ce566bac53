#include "format/objects/field_value.h"

#include "fields/definitions/group_name_field.h"
#include "fields/definitions/special_variable_field.h"
#include "fields/formats/default_formats.h"
#include "fields/formats/field_format.h"
#include "fields/values/stored_parts.h"
#include "fields/values/value_marks.h"
#include "foundation/dates/date_periods.h"
#include "foundation/dates/day_numbers.h"
#include "model/report/report_definition.h"
#include "records/cursor/record_cursor.h"
#include "records/document/data_document.h"
#include "records/source/data_source_base.h"
#include "rows/buffers/record_value_cache.h"

namespace varnock {

namespace {

const RDNumericFieldFormatInstance* numberFormatOf(ValueType type, const RDFieldFormatInstance& format) {
    return type == ValueType::currency ? format.currency() : isNumericType(type) ? format.number() : nullptr;
}

bool isSuppressedZero(ValueType type, const void* value, const RDFieldFormatInstance& format) {
    const RDNumericFieldFormatInstance* number = numberFormatOf(type, format);
    if (!number || !number->suppressIfZero) return false;
    return isIntegerType(type) ? readStoredInteger(type, value).value == 0 : readStored<double>(value) == 0;
}

bool showsNothing(const RDFieldDefinition& field, const void* value, const RDFieldFormatInstance& format) {
    const ValueType type = field.recordValueType();
    switch (plainType(type)) {
        case ValueType::number:
        case ValueType::currency:
            return isSuppressedZero(type, value, format);
        case ValueType::string:
            return readStored<char16_t>(value) == 0;
        case ValueType::date:
            return readStored<LONG>(value) == noDay;
        case ValueType::time:
            return readStored<LONG>(value) == noTime;
        case ValueType::dateTime:
            return readStored<LONG>(value) == noDay && readStored<LONG>(value, 1) == noTime;
        case ValueType::boolean:
            return false;
        default:
            // Field objects show nothing for pictures, because pictures have objects of their own.
            return true;
    }
}

bool isUncountedPageCount(const RDFieldDefinition& field, const RecordCursor& cursor) {
    return cursor.pageFlags.lacksPageCount && field.getSpecialVarType() == QVSpecialVarType::totalPageCount;
}

}  // namespace

ValueType typeOfNames(const RDGroupOptions& group) {
    if (group.useGroupNameFormula() || group.specifiedGroups() || !group.conditionField())
        return ValueType::none;
    const ValueType type = group.conditionField()->valueType();
    const bool hasNoTime = group.condition() <= static_cast<LONG>(DatePeriod::year);
    return type == ValueType::dateTime && hasNoTime ? ValueType::date : type;
}

ValueType typeOfWholeNames(const RDFieldDefinition& field, const RDFieldFormatInstance& format,
                           const RDReportDefinition* report) {
    if (field.getKind() != FieldKind::groupName || !staysWhole(field.valueType(), format))
        return ValueType::none;
    const auto& name = static_cast<const RDGroupNameFieldDefinition&>(field);
    const RDGroupAreaPair* const group =
        report && name.isReportGroup() ? report->getGroupAreaPair(name.getGroupNumber()) : nullptr;
    return group ? typeOfNames(group->groupOptions()) : ValueType::none;
}

bool showsValuesInFull(const RecordCursor& cursor, const RDReportObject& object) noexcept {
    return !cursor.hasShown(object.getSection());
}

bool showsCurrencySymbol(RecordCursor& cursor, const void* source, ValueType type,
                         const RDFieldFormatInstance& format) {
    const RDNumericFieldFormatInstance* const number = numberFormatOf(type, format);
    return !number || !number->useOneSymbolPerPage || cursor.noteAmount(source);
}

ErrorNumber readFieldValue(const RDFieldDefinition& field, const RDFieldFormat& format, RecordCursor& cursor,
                           CString& name, const void*& value) {
    const ErrorNumber error = cursor.getValue(RecordPlace::current, field, value);
    if (error || !value || field.getKind() != FieldKind::groupName ||
        field.valueType() == field.recordValueType()) {
        return error;
    }
    const RDReportDefinition& report = *cursor.dataSource()->document().reportDefinition();
    const RDGroupAreaPair* const group =
        report.getGroupAreaPair(static_cast<const RDGroupNameFieldDefinition&>(field).getGroupNumber());
    if (!group) return errors::none;
    const auto write = [&](const RDFieldFormat& with) {
        const ErrorNumber written =
            cursor.currentRecord()->getGroupNameText(group->groupOptions(), name, &cursor, &with);
        value = name.c_str();
        return written;
    };
    if (ErrorNumber failed = write(format)) return failed;

    // Evaluates the format formulas, for which the name just written is the current value. If they change the
    // format, writes the name again.
    const ValueType type = plainType(field.valueType());
    DataValueView designed(field.recordValueType(), value);
    CountedPtr<const RDFieldFormatInstance> decided;
    if (ErrorNumber failed = format.evaluate(&cursor, {.currentFieldValue = &designed}, type, decided))
        return failed;
    if (decided == &format) return errors::none;
    RDFieldFormat own;
    own.common().copyOptions(*decided->common());
    RDDefaultFieldFormats::copyTypeOptions(*decided, own, type);
    return write(own);
}

ErrorNumber dropUnshownValue(const RDFieldDefinition& field, const RDFieldFormatInstance& format,
                             RecordCursor& cursor, const void*& value, const RDReportObject* ofRecord) {
    if (!value) return errors::none;
    bool isDropped = showsNothing(field, value, format) || isUncountedPageCount(field, cursor);
    if (!isDropped && format.common()->suppressIfDuplicated && ofRecord) {
        if (ErrorNumber error = cursor.isSameAsShown(field, ofRecord->getSection(), isDropped)) return error;
    }
    if (isDropped) value = nullptr;
    return errors::none;
}

}  // namespace varnock
