// Functions for creating, naming and linking subreports.
#pragma once

#include "platform/text/string.h"

namespace varnock {

class RDReportDocument;
class RDSubreportObject;

// Refuses with E_POINTER if the report's file lacks the subreport.
RDReportDocument& subreportOf(const RDSubreportObject& object);
// Returns null if no subreport has this name. Case matters.
RDReportDocument* findSubreportByName(const RDReportDocument& main, TextView name);
// Returns a number from 1 to 99 with two digits, such as "07", to be appended to a name that is already
// taken.
CString twoDigits(int number);

}  // namespace varnock
