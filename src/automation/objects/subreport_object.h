// What those who make, name and link subreports share.
#pragma once

#include "platform/text/string.h"

namespace varnock {

class RDReportDocument;
class RDSubreportObject;

// E_POINTER when the report's file doesn't hold it.
RDReportDocument& subreportOf(const RDSubreportObject& object);
// Case counts.
RDReportDocument* findSubreportByName(const RDReportDocument& main, TextView name);
// What tells names apart that would be the same: 01 to 99.
CString twoDigits(int number);

}  // namespace varnock
