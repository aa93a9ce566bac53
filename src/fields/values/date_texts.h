// Dates and times as their formats write them.
#pragma once

#include "fields/value_types.h"
#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class RDDateFieldFormatInstance;
class RDFieldFormat;
class RDFieldFormatInstance;
class RDTimeFieldFormatInstance;

// Each leaves the text alone when there is no date or time, and after an error.
ErrorNumber formatDate(CString& text, LONG day, const RDDateFieldFormatInstance& format);
void formatTime(CString& text, LONG seconds, const RDTimeFieldFormatInstance& format);
ErrorNumber formatDateTime(CString& text, LONG day, LONG seconds, const RDFieldFormatInstance& format);
// The user's short date, with numbers for names and the whole year.
ErrorNumber formatNumericShortDate(CString& text, LONG day);

// The first or last moment of the period that holds the value, in the type's stored layout; `period` is a
// code of foundation/dates/date_periods.h. The format, where given, is told to leave out what the period
// makes meaningless. False for other types and codes.
bool groupValueByPeriod(const void* value, ValueType type, LONG period, bool wantsLast, LONG (&grouped)[2],
                        RDFieldFormat* format = nullptr);

// "yyyy-MM-dd" and its like: what users are told to type. Quoted separators make it a picture that programs
// read.
CString buildDatePictureHint(bool quoteSeparators, bool localizedLetters);
CString buildTimePictureHint(bool quoteSeparators, bool localizedLetters, bool ofDateTime);

}  // namespace varnock
