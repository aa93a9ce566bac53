// What a cross-tab's values depend on beside the data: variables and special fields, as they stand when it is
// printed.
#pragma once

#include <optional>
#include <vector>

#include "foundation/errors/error_number.h"

namespace varnock {

class RDCrossTabObject;
class RecordCursor;

// Numbers from 0 on that differ when those values do; empty for a cross-tab that uses none. No answer when it
// depends on what can't be told at this place: the pages, the states of function libraries, or what variables
// were on earlier records.
ErrorNumber describePrintingMoment(const RDCrossTabObject& crossTab, RecordCursor& cursor,
                                   std::optional<std::vector<LONG>>& moment);

}  // namespace varnock
