// Fires the event in which a host tells which new columns of a changed table replace missing ones.
#include "database/tables/field_mapping.h"

#include "automation/fields/field_mapping_faces.h"
#include "automation/fields/field_values.h"
#include "automation/frame/automation_objects.h"
#include "automation/frame/member_rows.h"
#include "automation/report/hosted_report.h"
#include "platform/com/safe_array.h"

namespace varnock {

namespace {

// A field as it was when the FieldMapping event was fired.
struct MappedField : OfReport {
    FieldMappingEvent::Field field;
};

struct FieldMappingMembers {
    static auto ValueType(MappedField& mapped) { return fieldValueTypeToAutomation(mapped.field.valueType); }
    static HRESULT ValueType(MappedField*, host::QVFieldValueType) { return E_NOTIMPL; }
    static CString TableName(MappedField& mapped) { return mapped.field.tableName; }
    static HRESULT TableName(MappedField*, TextView) { return E_NOTIMPL; }
    static CString FieldName(MappedField& mapped) { return mapped.field.name; }
    static HRESULT FieldName(MappedField*, TextView) { return E_NOTIMPL; }
    static LONG MappingToFieldIndex(MappedField& mapped) { return mapped.field.mappingToFieldIndex; }
    static void MappingToFieldIndex(MappedField& mapped, LONG index) {
        mapped.field.mappingToFieldIndex = index;
    }
};
using CMFieldMappingData = Wrapper<MappedField, IFieldMappingDataFace, FieldMappingMembers>;

Variant buildFieldMappingArray(RDReportDocument& document, std::span<const FieldMappingEvent::Field> fields) {
    Variant array = arrayToVariant(safeArrayCreateVector(VT_DISPATCH, 0, static_cast<ULONG>(fields.size())));
    auto* element = static_cast<IDispatch**>(array.array->data);
    for (const auto& field : fields)
        frame::store(element++, makeObject<CMFieldMappingData>(MappedField{document, field}));
    return array;
}

// Reads the host's answer, which may be a new array. Fields that it lacks are matched by their names.
void readFieldMappingIndexes(const Variant& answer, std::span<FieldMappingEvent::Field> fields) {
    if (answer.vt != (VT_ARRAY | VT_DISPATCH) || !answer.array) return;
    for (LONG position = 0; auto& field : fields) {
        CountedPtr<IDispatch> element;
        if (failed(safeArrayGetElement(answer.array, &position, element.out()))) return;
        std::int16_t index = 0;
        const auto data = queryInterface<IFieldMappingData>(element.get());
        if (data && succeeded(data->get_MappingToFieldIndex(&index))) field.mappingToFieldIndex = index;
        ++position;
    }
}

ErrorNumber fireFieldMappingEvent(RDReportDocument& document, FieldMappingEvent& event) {
    constexpr DISPID fieldMapping = 484;
    auto* const report = dynamic_cast<HostedReport*>(&document);
    if (!report || !report->reportDefinition() || !report->reportEvents().hasSinks()) return errors::none;
    try {
        Variant reportFields = buildFieldMappingArray(document, event.reportFields);
        VARIANT_BOOL useDefault = variantBool(false);
        report->reportEvents().fire(fieldMapping, {Variant::byReference(VT_VARIANT, &reportFields),
                                                   buildFieldMappingArray(document, event.databaseFields),
                                                   Variant::byReference(VT_BOOL, &useDefault)});
        event.useDefault = useDefault != 0;
        readFieldMappingIndexes(reportFields, event.reportFields);
        return errors::none;
    } catch (...) {
        return setError(errors::memoryFull);
    }
}

[[maybe_unused]] const bool firesFieldMapping = !fieldMappingEventHook().exchange(fireFieldMappingEvent);

}  // namespace

}  // namespace varnock
