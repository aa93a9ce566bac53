// Base classes for the automation objects of fields, with the members that all kinds of fields have.
#pragma once

#include "automation/fields/field_definitions_faces.h"
#include "automation/fields/field_values.h"
#include "automation/frame/automation_objects.h"
#include "automation/frame/changes.h"
#include "automation/frame/messages.h"

namespace varnock {

struct FieldMembers {
    static host::QVFieldKind Kind(RDFieldDefinition& field);
    static auto ValueType(RDFieldDefinition& field) { return fieldValueTypeToAutomation(field.valueType()); }
    static DWORD NumberOfBytes(RDFieldDefinition& field) {
        return std::min<DWORD>(field.usualLength(), INT16_MAX);
    }
    static CString Name(RDFieldDefinition& field) { return field.getFormulaForm(); }
    static RDReportDocument& Parent(RDFieldDefinition& field) { return documentOf(field); }
    static DWORD UseCount(RDFieldDefinition& field) { return field.useCount(); }

    static Variant Value(RDFieldDefinition& field) { return valueOfField(field, RecordPlace::current); }
    static Variant PreviousValue(RDFieldDefinition& field) {
        return valueOfField(field, RecordPlace::previous);
    }
    static Variant NextValue(RDFieldDefinition& field) { return valueOfField(field, RecordPlace::next); }
};

// A member that returns a field's name without braces and sign, such as "Total" for {@Total}.
struct StoredFieldName {
    const CString& operator()(RDFieldDefinition& field) const { return field.storedName(); }
};

class RDFieldDefinitionProxy
    : public Automates<CZProxy, IFieldDefinitionFace<RDFieldDefinitionProxy, FieldMembers>> {
public:
    explicit RDFieldDefinitionProxy(RDFieldDefinition& field) : Automates(field) {}
    RDFieldDefinition* subject() const noexcept { return static_cast<RDFieldDefinition*>(getModelObject()); }
};

extern template class IFieldDefinitionFace<RDFieldDefinitionProxy, FieldMembers>;

}  // namespace varnock
