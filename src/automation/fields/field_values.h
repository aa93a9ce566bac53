// The values of fields and their types, as hosts see them.
#pragma once

#include "automation/fields/field_enumerations_interfaces.h"
#include "fields/value_types.h"
#include "formula/environment/record_source.h"

namespace varnock {

class RDFieldDefinition;

host::QVFieldValueType fieldValueTypeToAutomation(ValueType type) noexcept;
// `none` for a number that stands for no type.
ValueType automationToFieldValueType(LONG type) noexcept;

// `value` has the type's stored layout. Empty for no value, and for memos and pictures.
Variant valueToVariant(ValueType type, const void* value);
// In the record of the event that runs; empty outside events, and for a field that the report doesn't use.
Variant valueOfField(const RDFieldDefinition& field, RecordPlace place);

}  // namespace varnock
