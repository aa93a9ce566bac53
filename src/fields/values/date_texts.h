// Converts dates and times to text in their formats.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class RDDateFieldFormatInstance;
class RDFieldFormatInstance;
class RDTimeFieldFormatInstance;

// Leave the text unchanged if there is no date or time, or after an error.
ErrorNumber formatDate(CString& text, LONG day, const RDDateFieldFormatInstance& format);
void formatTime(CString& text, LONG seconds, const RDTimeFieldFormatInstance& format);
ErrorNumber formatDateTime(CString& text, LONG day, LONG seconds, const RDFieldFormatInstance& format);
// Finds the date in a text that `formatDateTime` has written. Returns an empty text if it doesn't contain the
// date.
TextView findDate(TextView dateTime, LONG day, const RDFieldFormatInstance& format);
// Converts the date as the user's short date format does, but with numbers instead of names and with the full
// year.
ErrorNumber formatNumericShortDate(CString& text, LONG day);

}  // namespace varnock
