// Dates and times as their formats write them.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class RDDateFieldFormatInstance;
class RDFieldFormatInstance;
class RDTimeFieldFormatInstance;

// Each leaves the text alone when there is no date or time, and after an error.
ErrorNumber formatDate(CString& text, LONG day, const RDDateFieldFormatInstance& format);
void formatTime(CString& text, LONG seconds, const RDTimeFieldFormatInstance& format);
ErrorNumber formatDateTime(CString& text, LONG day, LONG seconds, const RDFieldFormatInstance& format);
// The user's short date, with numbers for names and the whole year.
ErrorNumber formatNumericShortDate(CString& text, LONG day);

}  // namespace varnock
