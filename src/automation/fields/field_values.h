// The values of fields and their types, as hosts see them.
#pragma once

#include "automation/fields/field_enumerations_interfaces.h"
#include "fields/value_types.h"
#include "formula/environment/record_source.h"

namespace varnock {

class RDFieldDefinition;

host::QVFieldValueType fieldValueTypeToAutomation(ValueType type) noexcept;
// Returns `none` for a number that isn't a type.
ValueType automationToFieldValueType(LONG type) noexcept;

// Converts a value in the type's stored layout. Returns an empty variant for null, memos and pictures.
Variant valueToVariant(ValueType type, const void* value);
// Returns the field's value in the record that a job is laying out or, depending on `place`, in the previous
// or next record. Empty outside the job's events, for memos and pictures, and for fields that the report
// doesn't use.
Variant valueOfField(const RDFieldDefinition& field, RecordPlace place);

}  // namespace varnock
