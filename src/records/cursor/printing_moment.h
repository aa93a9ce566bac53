// The values on which a cross-tab depends in addition to the records: variables and special fields, as they
// are when it is printed.
#pragma once

#include <optional>
#include <vector>

#include "foundation/errors/error_number.h"

namespace varnock {

class RDCrossTabObject;
class RecordCursor;

// Sets `moment` to numbers that identify these values; they aren't negative. `moment` is empty if the
// cross-tab uses no such values, and unset if they can't be identified, because they depend on pages, on
// function libraries, or on variables at earlier records.
ErrorNumber describePrintingMoment(const RDCrossTabObject& crossTab, RecordCursor& cursor,
                                   std::optional<std::vector<LONG>>& moment);

}  // namespace varnock
