// Lets the user pair the fields of a report with those of a table that has changed.
#pragma once

#include "database/tables/field_mapping.h"

namespace varnock {

// The mapping comes with the pairs that were found by name, and changes only when the user wants that.
MapFieldsAnswer runMapFieldsDialog(FieldMapping& mapping);

}  // namespace varnock
