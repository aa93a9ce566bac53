// The dialog in which the user pairs the fields of a report with those of a changed table.
#pragma once

#include "database/tables/field_mapping.h"

namespace varnock {

// Shows the mapping with the pairs that were found by name. Changes it only if the user presses OK.
MapFieldsAnswer runMapFieldsDialog(FieldMapping& mapping);

}  // namespace varnock
