// The values on which a cross-tab depends in addition to the records: variables and special fields, as they
// are when it is printed.
#pragma once

#include <optional>
#include <vector>

#include "foundation/errors/error_number.h"

namespace varnock {

class RDCrossTabObject;
class RecordCursor;

// Sets `moment` to non-negative numbers that identify the current values of the variables and special fields
// that the cross-tab uses. The list is empty if it uses none, and unset if they depend on pages, on function
// libraries, or on variables at earlier records.
ErrorNumber describePrintingMoment(const RDCrossTabObject& crossTab, RecordCursor& cursor,
                                   std::optional<std::vector<LONG>>& moment);

}  // namespace varnock
